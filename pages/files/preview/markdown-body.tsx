// A Markdown file as a set page, which is also where it is edited.
import { useAtomValue } from "jotai";
import { useMemo } from "react";
import { type EditorSelection, MarkdownRichEditor } from "../../rendering/editor/markdown-rich-editor.tsx";
import { parentDirectory } from "../../rules/paths.ts";
import { resolvedThemeAtom } from "../../shell/theme/theme.ts";
import { mergeCandidateBasePaths } from "../preview-paths.ts";
import type { PreviewedFile } from "./load-preview.ts";
import type { PreviewEditing } from "./use-preview-editing.ts";

interface MarkdownBodyProps {
  file: PreviewedFile;
  /** Where the file was found: its pictures are looked for beside it. */
  path: string;
  text: string;
  editing?: PreviewEditing;
  onExit(): void;
}

export default function MarkdownBody({ file, path, text, editing, onExit }: MarkdownBodyProps) {
  const theme = useAtomValue(resolvedThemeAtom);
  const editor = editing?.editing ? editing.editor : undefined;
  const entered = useMemo(() => editor?.state, [editor]);
  const fileAccess = useMemo(() => {
    const candidateBasePaths = mergeCandidateBasePaths(
      [parentDirectory(path), file.dirPath],
      ...(file.basePaths ?? []),
    );
    return { sessionId: file.sessionId, candidateBasePaths };
  }, [file, path]);
  return (
    <MarkdownRichEditor
      key={editor ? "editing" : "reading"}
      value={text}
      editing={editor !== undefined}
      disabled={editing?.saving}
      fileAccess={fileAccess}
      codeTheme={theme === "dark" ? "github-dark" : "github-light"}
      initialScrollPosition={entered?.richScroll}
      initialSelection={(entered?.richSelection as EditorSelection | null) ?? undefined}
      onChange={(draft) => editor?.changeDraft(draft)}
      onScrollPositionChange={(richScroll) => editor?.remember({ richScroll })}
      onSelectionChange={(richSelection) => editor?.remember({ richSelection })}
      onSave={() => editing?.saveNow()}
      onCancel={onExit}
    />
  );
}
