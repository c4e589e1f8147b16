// An Office file that was saved as a single XML file, in which the parts follow each other. Other programs call it ".doc".
import { strToU8, type Zippable, zipSync } from "fflate";

export const isFlatPackage = (start: string) => /<pkg:package\b/.test(start);

const PART = /<pkg:part\b[^>]*\bpkg:name="\/([^">]+)"/;
const CONTENT = /<pkg:(xml|binary)Data\b[^>]*>/;

/** Returns the same file as a ZIP archive, which all readers know. */
export function packFlat(bytes: Uint8Array): Uint8Array {
  const parts: Zippable = {};
  for (const part of Buffer.from(bytes).toString().split("</pkg:part>")) {
    const [, name] = PART.exec(part) ?? [];
    const start = CONTENT.exec(part);
    if (!name || !start) continue;
    const content = part.slice(start.index + start[0].length, part.lastIndexOf("</pkg:"));
    parts[name] = start[1] === "binary" ? Buffer.from(content, "base64") : strToU8(content);
  }
  return zipSync(parts, { level: 0 });
}
