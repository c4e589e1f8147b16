// Changes a Word file in tests as an agent does, and reads it as one.
import { openDocument } from "@velmora/documents/word/document.ts";
import { expectWhole } from "../shared/test-office-file.ts";
import { changeDocument, type WordOperation } from "./edit.ts";
import { readDocument } from "./read.ts";

export const read = (bytes: Uint8Array) => readDocument(openDocument(bytes), "a.docx");

export function change(bytes: Uint8Array, ...operations: WordOperation[]): Uint8Array {
  const document = openDocument(bytes);
  changeDocument(document, operations);
  const saved = document.file.save();
  expectWhole(saved);
  return saved;
}
