// Reads and writes the "SKILL.md" of library skills. Only name and description are changed. All other lines of the
// front matter stay.
import { splitSkillFile } from "@velmora/shared/utils/capabilities/skill-front-matter.ts";

const OURS = /^(?:name|description):/;

export interface SkillTexts {
  name: string;
  description: string;
  instructions: string;
}

/** With `current`, the other lines of its front matter are kept. */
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

/** Returns the lines without name and description. There is at least one line, which may be empty. */
function keptLines(current: string): string[] {
  const { frontMatter = "" } = splitSkillFile(current);
  const kept: string[] = [];
  let isInOurs = false;
  for (const line of frontMatter.split(/\r?\n/)) {
    isInOurs = OURS.test(line) || (isInOurs && /^(?:\s|$)/.test(line));
    if (!isInOurs) kept.push(line);
  }
  return kept.length > 0 ? kept : [""];
}

/** The text after the front matter. */
export function librarySkillBody(skillFile: string): string {
  return splitSkillFile(skillFile).body.replace(/^\r?\n/, "");
}
