// The host names of the program's own pages. Every Chromium treats them as this computer. A browser that the host
// controls maps them to the server's port, so that a page's origin and its stored data stay the same.

export const APP_HOST = "velmora-app.localhost";
/** Without a dot in front: cookies are shared by all names that end with the same two parts. */
export const FILE_HOST_ENDING = "-velmora-file.localhost";

/** "localhost:1234" becomes "localhost" and ":1234". Without a port, the second part is empty. */
export function splitHost(host: string): [name: string, port: string] {
  const colon = host.lastIndexOf(":");
  return colon < 0 ? [host, ""] : [host.slice(0, colon), host.slice(colon)];
}
