// Excerpts of files and diffs of texts. The viewer behind them is large: it is loaded with the first one that is
// opened, and the plain text stands in its place until then.
import { lazy, type ReactNode, Suspense } from "react";
import type { NumberedText } from "./numbered-lines.ts";
import { PlainBlock } from "./result-blocks.tsx";
import type { TextEdit } from "./tool-input.ts";

export interface CodeExcerptProps extends NumberedText {
  /** Its extension chooses the colours. */
  path: string;
}

export interface TextDiffProps extends TextEdit {
  path: string;
  /** Where the text stands in its file. */
  startLine?: number;
}

const LoadedExcerpt = lazy(async () => ({ default: (await import("./loaded-code-viewer.tsx")).LoadedExcerpt }));
const LoadedDiff = lazy(async () => ({ default: (await import("./loaded-code-viewer.tsx")).LoadedDiff }));

export function CodeExcerpt(props: CodeExcerptProps) {
  return (
    <Loading text={props.contents}>
      <LoadedExcerpt {...props} />
    </Loading>
  );
}

export function TextDiff(props: TextDiffProps) {
  return (
    <Loading text={props.newText}>
      <LoadedDiff {...props} />
    </Loading>
  );
}

function Loading({ text, children }: { text: string; children: ReactNode }) {
  return <Suspense fallback={<PlainBlock className="code-viewer p-2">{text}</PlainBlock>}>{children}</Suspense>;
}
