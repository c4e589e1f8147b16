// Reads the input of a tool call. A model has written it, so any member may be missing or have the wrong type.
import { isRecord } from "@velmora/shared/utils/is-record.ts";

export type ToolInput = Readonly<Record<string, unknown>>;

/** Tools that are shown in the same way as another tool. */
const SHOWN_AS = new Map([
  ["MultiEdit", "Edit"],
  ["PowerShell", "Bash"],
  ["LS", "Glob"],
]);

export function shownToolName(toolName: string): string {
  return SHOWN_AS.get(toolName) ?? toolName;
}

/**
 * Reads the first of these members that exists. Returns undefined if it isn't a text, even if a later member is one.
 */
export function readText(input: ToolInput, ...keys: string[]): string | undefined {
  const value = firstPresent(input, keys);
  return typeof value === "string" && value !== "" ? value : undefined;
}

export function readNumber(input: ToolInput, ...keys: string[]): number | undefined {
  const value = firstPresent(input, keys);
  return typeof value === "number" && Number.isFinite(value) ? value : undefined;
}

export function firstPresent(input: ToolInput, keys: readonly string[]): unknown {
  const key = keys.find((candidate) => Object.hasOwn(input, candidate) && input[candidate] != null);
  return key === undefined ? undefined : input[key];
}

/** The file that the call reads or changes. */
export function getToolInputPath(input: ToolInput): string | undefined {
  return readText(input, "file_path", "filePath", "path", "notebook_path");
}

/** If the path is a skill's SKILL.md, returns the name of the skill's folder. */
export function getSkillNameFromPath(path: string): string | undefined {
  return /(?:^|\/)skills\/([^/]+)\/SKILL\.md$/i.exec(path.replaceAll("\\", "/"))?.[1];
}

export interface TextEdit {
  oldText: string;
  newText: string;
}

/** The replacements of an edit. */
export function readEdits(input: ToolInput): TextEdit[] {
  const entries = Array.isArray(input.edits) ? input.edits.filter(isRecord) : [];
  const edits = (entries.length > 1 ? entries : [input]).flatMap((entry): TextEdit[] => {
    const { old_string: oldText, new_string: newText } = entry as ToolInput;
    return typeof oldText === "string" && typeof newText === "string" ? [{ oldText, newText }] : [];
  });
  return edits;
}
