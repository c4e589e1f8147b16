// What office programs demand of a file before they open it without a word about repairs.
import { posix } from "node:path";
import { OfficeFile } from "@velmora/documents/office-file.ts";
import { cellName, readArea } from "@velmora/documents/workbook/addresses.ts";
import { decodeEscapes } from "@velmora/documents/workbook/texts.ts";
import {
  attribute,
  child,
  childElements,
  descendants,
  type Element,
  isElement,
  NAMESPACES,
  parseXml,
} from "@velmora/documents/xml.ts";
import { strFromU8, unzipSync } from "fflate";
import { expect } from "vitest";
import { ORDER } from "./test-office-order.ts";

/**
 * All XML is well formed, with its elements in their order, every part has a type, and every relation that a part names
 * is there and leads somewhere. The tables of a workbook are named like the cells above their columns.
 */
export const expectWhole = (bytes: Uint8Array) => expect(listProblems(bytes)).toEqual([]);

export function listProblems(bytes: Uint8Array): string[] {
  const parts = unzipSync(bytes);
  const names = Object.keys(parts).filter((name) => !name.endsWith("/"));
  const text = (name: string) => strFromU8(parts[name]!);
  const types = text("[Content_Types].xml");
  const problems: string[] = [];
  for (const name of names) {
    const [, extension = ""] = /\.(\w+)$/.exec(name) ?? [];
    if (/^(xml|rels|vml)$/.test(extension))
      problems.push(
        ...orderProblems(parseXml(text(name), name).documentElement!).map((problem) => `${name}: ${problem}`),
      );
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
  if (names.includes("xl/workbook.xml")) problems.push(...tableProblems(new OfficeFile(bytes, "xlsx")));
  return problems;
}

const PREFIXES = new Map(Object.entries(NAMESPACES).map(([prefix, namespace]) => [namespace as string, prefix]));

function orderProblems(root: Element): string[] {
  return [root, ...Array.from(root.getElementsByTagName("*"))].flatMap((element) => {
    const name = `${PREFIXES.get(element.namespaceURI ?? "")}:${element.localName}`;
    if (isElement(element, "mc:AlternateContent"))
      return childElements(element, "mc:Choice").length > 0 ? [] : ["an empty mc:AlternateContent"];
    const places = ORDER[name]?.split(" ").map((place) => place.replace("!", "").split("|"));
    if (!places) return [];
    const found = childElements(element)
      .filter(({ namespaceURI }) => namespaceURI === element.namespaceURI || PREFIXES.get(namespaceURI ?? "") === "a")
      .map(({ localName }) => localName!);
    const order = found.map((child) => places.findIndex((names) => names.includes(child))).filter((at) => at >= 0);
    const wrong = order.findIndex((at, index) => at < (order[index - 1] ?? 0));
    const missing = Array.from(ORDER[name]!.matchAll(/(\w+)!/g), ([, child]) => child!).filter(
      (child) => !found.includes(child),
    );
    return [
      ...(wrong < 0 ? [] : [`${name} has its elements in the order ${found.join(" ")}`]),
      ...missing.map((child) => `${name} lacks its ${child}`),
    ];
  });
}

/** Excel throws away a table whose columns have other names than the cells above them, or the same name twice. */
function tableProblems(file: OfficeFile): string[] {
  const strings = file.has("xl/sharedStrings.xml") ? descendants(file.xml("xl/sharedStrings.xml"), "x:si") : [];
  return file.list(/^xl\/worksheets\/[^/]+\.xml$/).flatMap((sheet) => {
    const tables = file.relations(sheet).filter(({ kind }) => kind === "table");
    const cells = tables.length > 0 ? descendants(file.xml(sheet), "x:c") : [];
    return tables.flatMap(({ target }) => {
      const table = file.xml(target).documentElement!;
      const { top, left, right } = readArea(attribute(table, "ref") ?? "", 1);
      const columns = descendants(table, "x:tableColumn").map((column) => attribute(column, "name") ?? "");
      const heads = Array.from({ length: right - left + 1 }, (_, index) => {
        const cell = cells.find((entry) => attribute(entry, "r") === cellName(top, left + index));
        const value = child(cell, "x:v")?.textContent ?? cell?.textContent ?? "";
        // A number is no name, though it may look like one.
        const kind = attribute(cell, "t") ?? "n";
        if (kind === "s") return strings[Number(value)]?.textContent ?? "";
        return kind === "n" ? `the number ${value}` : value;
      });
      const isNamed =
        attribute(table, "headerRowCount") === "0" ||
        decodeEscapes(columns.join("|")) === decodeEscapes(heads.join("|"));
      const isUnique = new Set(columns.map((name) => name.toLowerCase())).size === columns.length;
      return isNamed && isUnique ? [] : [`${target} has the columns ${columns} below the cells ${heads}`];
    });
  });
}
