import { uiCopy } from "../../rules/ui-copy.ts";
import { FileLinkChip } from "../chips/file-link-chip.tsx";
import { TextDiff } from "./code-viewer.tsx";
import { ErrorBlock, type ToolResultProps } from "./result-blocks.tsx";
import { readText } from "./tool-input.ts";

/** The written text as a diff with the previous one. For a new file, all lines are added. */
export function WriteResultView({ input, result, isError, textBefore = "" }: ToolResultProps) {
  const [path, content] = [readText(input, "file_path"), readText(input, "content")];
  if (isError) return <ErrorBlock text={result} />;
  if (content) return <TextDiff path={path ?? "new-file"} oldText={textBefore} newText={content} />;
  return (
    <p className="text-ink-soft text-xs">
      已写入 {path ? <FileLinkChip filePath={path} /> : <span className="font-mono">{uiCopy.dataFile}</span>}
    </p>
  );
}
