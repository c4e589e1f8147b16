// Excerpts of files, and diffs of texts. The component that shows them is large, so it is loaded when it is first
// needed. Until then, the plain text is shown.
import { lazy, type ReactNode, Suspense } from "react";
import type { NumberedText } from "./numbered-lines.ts";
import { PlainBlock } from "./result-blocks.tsx";
import type { TextEdit } from "./tool-input.ts";

export interface CodeExcerptProps extends NumberedText {
  /** Its extension determines the language for the colours. */
  path: string;
}

export interface TextDiffProps extends TextEdit {
  path: string;
  /** The line of the file at which the text begins. */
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
