import { CodeExcerpt } from "./code-viewer.tsx";
import { CollapsibleOutput } from "./collapsible-output.tsx";
import { buildReadViewContent, getReadStartLine } from "./numbered-lines.ts";
import { ErrorBlock, type ToolResultProps } from "./result-blocks.tsx";
import { readText } from "./tool-input.ts";

/** What the tool says about the rest of the file is no line of it. */
const REMARK = /\n\n\[(?:Showing lines|\d+ more lines) [^\]]*\]$/;

/** A piece of a file, with its own line numbers. */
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
