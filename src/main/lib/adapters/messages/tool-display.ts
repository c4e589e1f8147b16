// How the agent loop's own tools appear outside of it: under which name they are shown and approved, which members
// their input then carries, and how an approved input becomes the tool's own again.
import { isRecord } from "@velmora/shared/utils/is-record.ts";

type ToolInput = Record<string, unknown>;

const DISPLAY_NAMES: Record<string, string> = {
  read: "Read",
  write: "Write",
  edit: "Edit",
  bash: "Bash",
  powershell: "PowerShell",
  grep: "Grep",
  find: "Glob",
  ls: "LS",
};

export function displayToolName(toolName: string, input?: unknown): string {
  if (isMultiEditInput(toolName, input)) return "MultiEdit";
  return Object.hasOwn(DISPLAY_NAMES, toolName) ? DISPLAY_NAMES[toolName]! : toolName;
}

/** The edits of an input, without entries that are none. */
export function getPiEditItems(input: unknown): ToolInput[] {
  const edits = isRecord(input) ? input.edits : undefined;
  return Array.isArray(edits) ? edits.filter((item) => typeof item === "object" && item !== null) : [];
}

export function isMultiEditInput(toolName: string, input: unknown): boolean {
  return toolName === "edit" && getPiEditItems(input).length > 1;
}

/** The input as the conversation shows it. Several edits are joined into one old and one new text. */
export function normalizeToolUseInput(toolName: string, input: ToolInput): ToolInput {
  const path = input.file_path ?? input.path;
  switch (toolName) {
    case "read":
    case "write":
      return { ...input, file_path: path };
    case "edit": {
      const edits = normalizeEdits(input);
      return {
        ...input,
        file_path: path,
        edits,
        old_string: input.old_string ?? joinEdits(edits, "old_string"),
        new_string: input.new_string ?? joinEdits(edits, "new_string"),
      };
    }
    case "ls":
      return { ...input, file_path: path ?? "." };
    default:
      return input;
  }
}

/** The input as it is put up for approval: the tool's real path, and of several edits the first. */
export function normalizePermissionInput(toolName: string, input: ToolInput): ToolInput {
  switch (toolName) {
    case "read":
    case "write":
      return { ...input, file_path: input.path };
    case "edit": {
      const edits = normalizeEdits(input);
      return {
        ...input,
        file_path: input.path,
        edits,
        old_string: edits[0]?.old_string,
        new_string: edits[0]?.new_string,
      };
    }
    case "ls":
      return { ...input, file_path: input.path ?? "." };
    default:
      return input;
  }
}

/** The input for the tool itself, under the tool's own names, after an approval that may have changed it. */
export function restorePiInput(toolName: string, input: ToolInput, approved?: ToolInput): ToolInput {
  if (!approved) return input;
  const merged: ToolInput = { ...input, ...approved };
  if (toolName !== "read" && toolName !== "write" && toolName !== "edit") return merged;
  merged.path = approved.file_path ?? approved.path ?? input.path;
  if (toolName === "edit" && Array.isArray(approved.edits)) {
    merged.edits = getPiEditItems(approved).map((item) => ({
      oldText: item.old_string ?? item.oldText,
      newText: item.new_string ?? item.newText,
    }));
  }
  return merged;
}

function normalizeEdits(input: ToolInput): ToolInput[] {
  return getPiEditItems(input).map((item) => ({
    ...item,
    old_string: item.old_string ?? item.oldText,
    new_string: item.new_string ?? item.newText,
  }));
}

function joinEdits(edits: ToolInput[], member: "old_string" | "new_string"): unknown {
  if (edits.length < 2) return edits[0]?.[member];
  return edits.map((edit, index) => `--- Edit ${index + 1} ---\n${edit[member] ?? ""}`).join("\n");
}
