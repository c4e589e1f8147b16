// Reads the block at the top of a "SKILL.md". People write it by hand and copy it from elsewhere, so this is a small lenient
// grammar of its own, not YAML: what it doesn't know it skips.
import type { SkillMeta } from "../../types/skill.ts";

/** It ends at the next line that begins with dashes, or consists of three points. */
const FRONT_MATTER = /^---[^\S\n]*\n(?:([\s\S]*?)\r?\n)??(?:---[^\n]*|\.\.\.[^\S\n]*)(?:\n|$)/;
const FIELDS = ["name", "description", "group", "icon", "version"] as const;

type Field = (typeof FIELDS)[number];

/** Returns the text without a byte-order mark. `frontMatter` is undefined if there is none. */
export function splitSkillFile(skillFile: string): { frontMatter?: string; body: string } {
  const text = skillFile.replace(/^\uFEFF/, "");
  const found = FRONT_MATTER.exec(text);
  return found ? { frontMatter: found[1] ?? "", body: text.slice(found[0].length) } : { body: text };
}

export function parseSkillFrontmatter(skillFile: string, slug: string, enabled: boolean): SkillMeta {
  const meta: SkillMeta = { slug, name: slug, enabled };
  for (const [field, value] of readFields(splitSkillFile(skillFile).frontMatter ?? "")) {
    if (value.trim()) meta[field] = value.trim();
  }
  return meta;
}

function readFields(block: string): Map<Field, string> {
  const values = new Map<Field, string>();
  /**
   * The field that indented lines belong to, and what joins them. `isBlock` if its whole value stands in such lines;
   * `margin` is the indentation of the first one.
   */
  let open: { field: Field; joint: " " | "\n"; isBlock: boolean; margin?: number } | undefined;

  for (const line of block.split("\n")) {
    // A line of blanks continues a value, an empty one only that of a block.
    if (/^\s/.test(line) || (line === "" && open?.isBlock)) {
      if (!open) continue;
      const indent = line.length - line.trimStart().length;
      if (open.isBlock && open.joint === "\n" && line.trim()) open.margin ??= indent;
      const text = line.slice(Math.min(open.margin ?? indent, indent)).trimEnd();
      values.set(open.field, continueValue(values.get(open.field)!, text, open.joint));
      continue;
    }
    open = undefined;
    const [, key, rest] = /^([^:]*):(.*)$/.exec(line.trimEnd()) ?? [];
    const field = FIELDS.find((known) => known === key?.trim());
    if (!field) continue;
    const value = rest!.trim();
    const isBlock = /^[|>][+-]?$/.test(value);
    values.set(field, isBlock ? "" : unquote(value));
    open = { field, joint: isBlock && value.startsWith(">") ? " " : "\n", isBlock };
  }
  return values;
}

/** Removes the quotes around a whole value. Those within it are often written without a backslash. */
function unquote(value: string): string {
  const [, quote, whole, unclosed] = /^(["'])(?:(.*)["']|([^"']*))$/.exec(value) ?? [];
  const text = whole ?? unclosed ?? value;
  if (!quote) return text;
  return quote === "'" ? text.replaceAll("''", "'") : text.replace(/\\(["\\])/g, "$1");
}

function continueValue(value: string, text: string, joint: string): string {
  if (value === "") return text;
  if (text === "") return `${value}\n`;
  return joint === " " && value.endsWith("\n") ? value + text : value + joint + text;
}
