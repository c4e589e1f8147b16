// Writes and takes apart the "SKILL.md" of library skills. Only name and description are ours to change; every other line of
// the front matter belongs to the skill.

const FRONT_MATTER = /^---[ \t]*\r?\n(?<lines>(?:.*\r?\n)*?)---[ \t]*(?:\r?\n|$)/;
const OURS = /^(?:name|description):/;

export interface SkillTexts {
  name: string;
  description: string;
  instructions: string;
}

/** A new file, or the one that takes the place of `current`. */
export function composeSkillFile({ name, description, instructions }: SkillTexts, current?: string): string {
  return [
    "---",
    ...blockValue("name", name),
    ...blockValue("description", description),
    ...(current === undefined ? [] : keptLines(current)),
    "---",
    "",
    instructions,
    "",
  ].join("\n");
}

function blockValue(key: string, value: string): string[] {
  return [`${key}: |-`, ...value.split("\n").map((line) => `  ${line}`)];
}

/** Without name and description and the lines that continue them. At least one line, if need be an empty one. */
function keptLines(current: string): string[] {
  const old = FRONT_MATTER.exec(withoutMark(current))?.groups?.lines ?? "";
  const kept: string[] = [];
  let isInOurs = false;
  for (const line of old.replace(/\r?\n$/, "").split(/\r?\n/)) {
    isInOurs = OURS.test(line) || (isInOurs && /^(?:\s|$)/.test(line));
    if (!isInOurs) kept.push(line);
  }
  return kept.length > 0 ? kept : [""];
}

/** The text below the front matter. */
export function librarySkillBody(skillFile: string): string {
  return withoutMark(skillFile)
    .replace(FRONT_MATTER, "")
    .replace(/^\r?\n/, "");
}

function withoutMark(text: string): string {
  return text.replace(/^\uFEFF/, "");
}
