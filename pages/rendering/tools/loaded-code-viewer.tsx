// The viewer for excerpts and diffs, set up for the page's looks. Only what is in sight is drawn, and long texts are coloured in
// workers, so that a file of thousands of lines opens at once.
import { type FileDiffMetadata, parseDiffFromFile } from "@pierre/diffs";
import { File, FileDiff, Virtualizer, WorkerPoolContextProvider } from "@pierre/diffs/react";
import { useAtomValue } from "jotai";
import { type ReactNode, useMemo } from "react";
import { resolvedThemeAtom } from "../../shell/theme/theme.ts";
import type { CodeExcerptProps, TextDiffProps } from "./code-viewer.tsx";
import { hashText, shiftDiffLines } from "./edit-diff.ts";

const THEME = { light: "one-light", dark: "one-dark-pro" } as const;

const WORKERS = {
  poolSize: 2,
  /** Shorter texts are coloured faster without a worker. */
  mainThreadMaxCharacters: 8000,
  workerFactory: () => new Worker(new URL("@pierre/diffs/worker/worker.js", import.meta.url), { type: "module" }),
};

function ViewerFrame({ children }: { children: ReactNode }) {
  return (
    <WorkerPoolContextProvider poolOptions={WORKERS} highlighterOptions={{ theme: THEME }}>
      <Virtualizer className="code-viewer">{children}</Virtualizer>
    </WorkerPoolContextProvider>
  );
}

/** The viewer itself always counts from 1. */
const countFrom = (line: number, digits: number) => `
  [data-column-number] { min-width: ${digits + 2}ch; }
  [data-gutter] { counter-reset: line ${line - 1}; }
`;

export function LoadedExcerpt({ path, contents, lineNumberStart, maxLineNumber }: CodeExcerptProps) {
  const themeType = useAtomValue(resolvedThemeAtom);
  const digits = Math.max(3, String(maxLineNumber).length);
  return (
    <ViewerFrame>
      <File
        file={{ name: path, contents, cacheKey: `read:${path}:${lineNumberStart}:${hashText(contents)}` }}
        options={{
          theme: THEME,
          themeType,
          disableFileHeader: true,
          overflow: "scroll",
          unsafeCSS: countFrom(lineNumberStart, digits),
        }}
      />
    </ViewerFrame>
  );
}

export function LoadedDiff({ path, oldText, newText, startLine = 1 }: TextDiffProps) {
  const themeType = useAtomValue(resolvedThemeAtom);
  const diff = useMemo(() => makeDiff(path, oldText, newText), [path, oldText, newText]);
  const placed = useMemo(() => shiftDiffLines(diff, startLine), [diff, startLine]);
  return (
    <ViewerFrame>
      <FileDiff
        fileDiff={placed}
        options={{
          theme: THEME,
          themeType,
          diffStyle: "unified",
          diffIndicators: "bars",
          hunkSeparators: "line-info",
          lineDiffType: "none",
          disableFileHeader: true,
          overflow: "scroll",
        }}
      />
    </ViewerFrame>
  );
}

function makeDiff(path: string, oldText: string, newText: string): FileDiffMetadata {
  const side = (version: string, contents: string) => ({
    name: path,
    contents,
    cacheKey: `${version}:${path}:${hashText(contents)}`,
  });
  return parseDiffFromFile(side("old", oldText), side("new", newText));
}
