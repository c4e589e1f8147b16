// Returns the first lines of a file for a card, without formatting characters.
import { getPathExtension } from "../rules/paths.ts";

const LINES = 6;

const cellsOf = (separator: string) => (line: string) =>
  line
    .split(separator)
    .map((cell) => cell.replace(/^"|"$/g, "").trim())
    .join(" | ");

const withoutMarks = (line: string) => line.replace(/^(?:#{1,6}\s+|[-*+]\s+|> ?)/, "").replace(/\*\*|__|`/g, "");

const CLEANERS = new Map([
  ["csv", cellsOf(",")],
  ["tsv", cellsOf("\t")],
  ["md", withoutMarks],
  ["markdown", withoutMarks],
]);

export function buildResultExcerpt(path: string, text: string): string {
  const lines = text
    .replaceAll("\r", "")
    .split("\n")
    .map((line) => line.trim());
  return lines
    .filter(Boolean)
    .slice(0, LINES)
    .map(CLEANERS.get(getPathExtension(path)) ?? String)
    .join("\n");
}
