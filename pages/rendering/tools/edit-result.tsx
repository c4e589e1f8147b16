import { useAtomValue } from "jotai";
import { useEffect, useState } from "react";
import { currentAgentSessionIdAtom } from "../../state/sessions.ts";
import { TextDiff } from "./code-viewer.tsx";
import { locateEditLine } from "./edit-diff.ts";
import { getEditStartLine } from "./numbered-lines.ts";
import { ErrorBlock, type ToolResultProps } from "./result-blocks.tsx";
import { readEdits, readText, type TextEdit } from "./tool-input.ts";

/** The changes of an edit, with the file's line numbers. Each replacement has its own diff. */
export function EditResultView({ input, result, isError, basePath }: ToolResultProps) {
  const path = readText(input, "file_path", "filePath", "path") ?? "file";
  const edits = readEdits(input);
  const hasEdits = edits.some(({ oldText, newText }) => oldText !== newText);
  const lines = useEditLines(hasEdits && !isError ? edits : [], path, getEditStartLine(input), basePath);
  if (isError) return <ErrorBlock text={result} />;
  if (!hasEdits) return <p className="select-text text-ink-soft text-xs">{result || "编辑成功"}</p>;
  return (
    <div className="flex flex-col gap-2">
      {edits.map((edit, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: an edit is identified by its index in the call
        <TextDiff key={index} path={path} {...edit} startLine={lines[index]} />
      ))}
    </div>
  );
}

/**
 * Returns the line at which each edit begins, from the call or else by searching the file. If it isn't found, the
 * diff's numbers start at 1.
 */
function useEditLines(
  edits: readonly TextEdit[],
  path: string,
  givenLine: number | undefined,
  basePath: string | undefined,
): readonly (number | undefined)[] {
  const sessionId = useAtomValue(currentAgentSessionIdAtom) ?? undefined;
  const [found, setFound] = useState<{ key: string; lines: (number | undefined)[] }>();
  const key = JSON.stringify([path, sessionId, basePath, edits]);
  const isAsked = givenLine === undefined && edits.length > 0;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key contains everything that is used
  useEffect(() => {
    if (!isAsked) return;
    let isWanted = true;
    pageBridge
      .resolveAndReadFile(path, {
        sessionId,
        ...(basePath && { candidateBasePaths: [basePath] }),
        unasked: true,
      })
      .then((file) => {
        if (!file || !isWanted) return;
        setFound({ key, lines: edits.map(({ oldText, newText }) => locateEditLine(file.content, oldText, newText)) });
      })
      // If the file can't be read, the diffs have no line numbers of the file.
      .catch(() => {});
    return () => {
      isWanted = false;
    };
  }, [key, isAsked]);
  if (givenLine !== undefined) return [givenLine];
  return found?.key === key ? found.lines : [];
}
