// Reads from a Word document the numbers that its paragraphs have.

import { createNumberReader, type NumberReader } from "@velmora/shared/utils/word-numbers.ts";
import type { OfficeFile } from "../office-file.ts";
import { attribute, childElements, type Element } from "../xml.ts";

/** The reader must see every paragraph once, in order: it counts. */
export function readNumbers(
  file: OfficeFile,
  styles: (id: string | undefined) => Element | undefined,
): NumberReader<Element> {
  const part = file.relations(file.main).find(({ kind }) => kind === "numbering")?.target;
  if (!part || !file.has(part)) return () => undefined;
  return createNumberReader({ attribute, childElements }, file.xml(part).documentElement ?? undefined, styles);
}
