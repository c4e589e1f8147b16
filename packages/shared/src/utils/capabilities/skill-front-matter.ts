// Reads the block at the top of a "SKILL.md". People write it by hand and copy it from elsewhere, so this is a small lenient
// grammar of its own, not YAML: what it doesn't know it skips.
import type { SkillMeta } from "../../types/skill.ts";

const BLOCK = /^---[^\S\n]*\n([\s\S]*?)\n---/;
const FIELDS = ["name", "description", "group", "icon", "version"] as const;

type Field = (typeof FIELDS)[number];

export function parseSkillFrontmatter(skillFile: string, slug: string, enabled: boolean): SkillMeta {
  const meta: SkillMeta = { slug, name: slug, enabled };
  const block = BLOCK.exec(skillFile.replace(/^\uFEFF/, ""))?.[1];
  for (const [field, value] of readFields(block ?? "")) {
    if (value.trim()) meta[field] = value.trim();
  }
  return meta;
}

function readFields(block: string): Map<Field, string> {
  const values = new Map<Field, string>();
  /** The field that indented lines belong to, and what joins them. */
  let open: { field: Field; joint: " " | "\n" } | undefined;

  for (const line of block.split("\n")) {
    // A line of blanks continues a value, an empty one ends it.
    if (/^\s/.test(line)) {
      if (open) values.set(open.field, continueValue(values.get(open.field)!, line.trim(), open.joint));
      continue;
    }
    open = undefined;
    const [, key, rest] = /^([^:]*):(.*)$/.exec(line.trimEnd()) ?? [];
    const field = FIELDS.find((known) => known === key?.trim());
    if (!field) continue;
    const value = rest!.trim();
    const startsBlock = value === "|" || value === "|-" || value === ">";
    values.set(field, startsBlock ? "" : value.replace(/^["']/, "").replace(/["']$/, ""));
    open = { field, joint: value === ">" ? " " : "\n" };
  }
  return values;
}

function continueValue(value: string, text: string, joint: string): string {
  if (value === "") return text;
  return text === "" ? `${value}\n` : value + joint + text;
}
