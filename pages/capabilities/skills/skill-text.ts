// Parses and writes "SKILL.md" files. Metadata that can't be edited on the page is kept unchanged.
import { parseSkillFrontmatter, splitSkillFile } from "@velmora/shared/utils/capabilities/skill-front-matter.ts";

export interface SkillTextChanges {
  name?: string;
  description?: string;
  body?: string;
}

export function stripSkillFrontmatter(text: string): string {
  return split(text).body;
}

/** A value that the file already has stays as it is written there, with its lines and quotes. */
export function updateSkillFrontmatter(text: string, { name, description, body }: SkillTextChanges): string {
  const old = split(text);
  if (!old.lines && name === undefined && description === undefined) return body ?? old.body;
  let lines = old.lines ?? [];
  const { name: oldName, description: oldDescription = "" } = parseSkillFrontmatter(text, "", true);
  if (name !== undefined && name !== oldName) lines = withKey(lines, "name", name, 0);
  if (description !== undefined && description !== oldDescription) {
    lines = withKey(lines, "description", description, lines.length);
  }
  return ["---", ...lines, "---", body ?? old.body].join("\n");
}

export function collapseToSingleLine(text: string): string {
  return text.replace(/\s*[\r\n]\s*/g, " ").trim();
}

/** The empty lines after the metadata belong to neither. */
function split(text: string): { lines?: string[]; body: string } {
  const { frontMatter, body } = splitSkillFile(text);
  if (frontMatter === undefined) return { body };
  return { lines: frontMatter ? frontMatter.split(/\r?\n/) : [], body: body.replace(/^(?:[^\S\n]*\n)+/, "") };
}

/** Removes the old value together with the indented lines that belong to it, and the empty lines between them. */
function withKey(lines: string[], key: string, value: string, placeIfNew: number): string[] {
  const text = collapseToSingleLine(value);
  // Quotes at the beginning would be taken for those around the value.
  const line = `${key}: ${/^["']/.test(text) ? JSON.stringify(text) : text}`;
  const start = lines.findIndex((old) => old.startsWith(`${key}:`));
  if (start < 0) return lines.toSpliced(placeIfNew, 0, line);
  let end = start + 1;
  while (end < lines.length && !/^\S/.test(lines[end]!)) end++;
  while (lines[end - 1] === "") end--;
  return lines.toSpliced(start, end - start, line);
}
