// Reading the input of a tool call. It comes from a model: any member may be missing, or hold something else than it
// should.
import { isRecord } from "@velmora/shared/utils/is-record.ts";

export type ToolInput = Readonly<Record<string, unknown>>;

/** Tools that are shown as others are. */
const SHOWN_AS = new Map([
  ["MultiEdit", "Edit"],
  ["PowerShell", "Bash"],
  ["LS", "Glob"],
]);

export function shownToolName(toolName: string): string {
  return SHOWN_AS.get(toolName) ?? toolName;
}

/** The first of the members that is there at all; one that holds no text hides those behind it. */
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

/** Longer texts end in an ellipsis. */
export function cutText(text: string, length: number): string {
  return text.length > length ? `${text.slice(0, length)}…` : text;
}

/** The file that the call works on. */
export function getToolInputPath(input: ToolInput): string | undefined {
  return readText(input, "file_path", "filePath", "path", "notebook_path");
}

/** The folder of a skill whose description the path leads to. */
export function getSkillNameFromPath(path: string): string | undefined {
  return /(?:^|\/)skills\/([^/]+)\/SKILL\.md$/i.exec(path.replaceAll("\\", "/"))?.[1];
}

export interface TextEdit {
  oldText: string;
  newText: string;
}

/** What an edit replaces: one text, or several in turn. */
export function readEdits(input: ToolInput): TextEdit[] {
  const entries = Array.isArray(input.edits) ? input.edits.filter(isRecord) : [];
  const edits = (entries.length > 1 ? entries : [input]).flatMap((entry): TextEdit[] => {
    const { old_string: oldText, new_string: newText } = entry as ToolInput;
    return typeof oldText === "string" && typeof newText === "string" ? [{ oldText, newText }] : [];
  });
  return edits;
}
