import { useAtomValue } from "jotai";
import { useEffect, useState } from "react";
import { currentAgentSessionIdAtom } from "../../state/sessions.ts";
import { TextDiff } from "./code-viewer.tsx";
import { locateEditLine } from "./edit-diff.ts";
import { getEditStartLine } from "./numbered-lines.ts";
import { ErrorBlock, type ToolResultProps } from "./result-blocks.tsx";
import { readEdits, readText, type TextEdit } from "./tool-input.ts";

/** What an edit changed, at the lines where it stands in the file. Several replacements make several diffs. */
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
        // biome-ignore lint/suspicious/noArrayIndexKey: an edit is known by its place in the call
        <TextDiff key={index} path={path} {...edit} startLine={lines[index]} />
      ))}
    </div>
  );
}

/**
 * Looks into the file for the edits' places, unless the call names its line. Without an answer a diff counts from 1.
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
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key stands for all that is read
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
      // An unreadable file only leaves the diffs without their place.
      .catch(() => {});
    return () => {
      isWanted = false;
    };
  }, [key, isAsked]);
  if (givenLine !== undefined) return [givenLine];
  return found?.key === key ? found.lines : [];
}
