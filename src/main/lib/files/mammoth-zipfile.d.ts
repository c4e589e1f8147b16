// Types for a part of the library "mammoth" that its own leave out.
declare module "mammoth/lib/zipfile.js" {
  const zipfile: {
    openArrayBuffer(bytes: Uint8Array): Promise<{
      exists(part: string): boolean;
      read(part: string, encoding?: string): Promise<string | Uint8Array>;
    }>;
  };
  export default zipfile;
}
