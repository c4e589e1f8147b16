// What office programs demand of a file before they open it without a word about repairs.
import { posix } from "node:path";
import { parseXml } from "@velmora/documents/xml.ts";
import { strFromU8, unzipSync } from "fflate";
import { expect } from "vitest";

/** All XML is well formed, every part has a type, and every relation that a part names is there and leads somewhere. */
export function expectWhole(bytes: Uint8Array): void {
  const parts = unzipSync(bytes);
  const names = Object.keys(parts).filter((name) => !name.endsWith("/"));
  const text = (name: string) => strFromU8(parts[name]!);
  const types = text("[Content_Types].xml");
  const problems: string[] = [];
  for (const name of names) {
    const [, extension = ""] = /\.(\w+)$/.exec(name) ?? [];
    if (/^(xml|rels|vml)$/.test(extension)) parseXml(text(name), name);
    const isKnown = types.includes(`PartName="/${name}"`) || new RegExp(`Extension="${extension}"`, "i").test(types);
    if (!isKnown && name !== "[Content_Types].xml") problems.push(`${name} has no type`);
    if (extension !== "xml") continue;

    const relations = posix.join(posix.dirname(name), "_rels", `${posix.basename(name)}.rels`);
    const known = new Set<string>();
    for (const [relation] of names.includes(relations) ? text(relations).matchAll(/<Relationship\b[^>]*>/g) : []) {
      const [, id = ""] = /\bId="([^"]*)"/.exec(relation) ?? [];
      const [, target = ""] = /\bTarget="([^"]*)"/.exec(relation) ?? [];
      if (known.has(id)) problems.push(`${relations} has ${id} twice`);
      known.add(id);
      const place = target.startsWith("/") ? target.slice(1) : posix.join(posix.dirname(name), target);
      if (!relation.includes('TargetMode="External"') && !names.includes(place))
        problems.push(`${relations}: no ${place}`);
    }
    for (const [, id = ""] of text(name).matchAll(/\br:(?:id|embed|link)="([^"]+)"/g)) {
      if (!known.has(id)) problems.push(`${name} names ${id}, which is missing`);
    }
  }
  expect(problems).toEqual([]);
}
