// An Office file that was saved as a single XML file, in which the parts follow each other. Other programs call it ".doc".
import { strToU8, type Zippable, zipSync } from "fflate";

export const isFlatPackage = (start: string) => /<pkg:package\b/.test(start);

const PART = /<pkg:part\b[^>]*?\bpkg:name="\/([^"]+)"[^>]*>(.*?)<\/pkg:part>/gs;
const CONTENT = /<pkg:(xml|binary)Data\b[^>]*>(.*)<\/pkg:\1Data>/s;

/** Returns the same file as a ZIP archive, which all readers know. */
export function packFlat(bytes: Uint8Array): Uint8Array {
  const parts: Zippable = {};
  for (const [, name = "", part = ""] of Buffer.from(bytes).toString().matchAll(PART)) {
    const [, kind, content = ""] = CONTENT.exec(part) ?? [];
    parts[name] = kind === "binary" ? Buffer.from(content, "base64") : strToU8(content);
  }
  return zipSync(parts, { level: 0 });
}
