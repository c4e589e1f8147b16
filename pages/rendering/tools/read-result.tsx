import { CodeExcerpt } from "./code-viewer.tsx";
import { CollapsibleOutput } from "./collapsible-output.tsx";
import { buildReadViewContent, getReadStartLine } from "./numbered-lines.ts";
import { ErrorBlock, type ToolResultProps } from "./result-blocks.tsx";
import { readText } from "./tool-input.ts";

/** A remark about the rest of the file that the tool adds at the end. */
const REMARK = /\n\n\[(?:Showing lines|\d+ more lines) [^\]]*\]$/;

/** A part of a file, with the file's line numbers. */
export function ReadResultView({ input, result, isError }: ToolResultProps) {
  const path = readText(input, "file_path", "filePath") ?? "file";
  const startLine = getReadStartLine(input);
  return (
    <CollapsibleOutput
      content={result}
      render={(shown) =>
        isError ? (
          <ErrorBlock text={shown} />
        ) : (
          <CodeExcerpt path={path} {...buildReadViewContent(shown.replace(REMARK, ""), startLine)} />
        )
      }
    />
  );
}
