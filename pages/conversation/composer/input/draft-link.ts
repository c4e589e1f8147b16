// Synchronises an editor with the draft that its host stores. The host passes every reported text back to the editor,
// which must ignore it, because the caret would move otherwise.
import type { Editor } from "@tiptap/core";
import { plainTextToParagraphHtml } from "../message-html.ts";
import { writeDraft } from "./write-draft.ts";

export interface Draft {
  value: string;
  onChange(text: string): void;
  /** The text as HTML, which includes the chips. */
  htmlValue?: string;
  onHtmlChange?: (html: string) => void;
  /** The session or chat that the draft belongs to. */
  draftScopeKey?: string;
  /** Increased whenever the draft was changed outside of the editor. */
  draftSyncVersion?: number;
}

const EMPTY = "<p></p>";

export interface DraftLink {
  /** Passes the editor's content to the host. */
  report(host: Pick<Draft, "onChange" | "onHtmlChange">): void;
  /** Called when the editor is removed. Passes its content to the host if it wasn't reported yet. */
  reportRest(host: Pick<Draft, "onChange" | "onHtmlChange">): void;
  /** Shows the host's text, unless it is one that the editor itself has reported. */
  show(draft: Draft): void;
}

export function linkDraft(editor: Editor, isFormatted: boolean): DraftLink {
  let echoes: string[] = [];
  let last = { html: EMPTY, text: "" };
  let source: unknown[] | undefined;

  const link: DraftLink = {
    report({ onChange, onHtmlChange }) {
      last = writeDraft(editor, isFormatted);
      echoes.push(last.text);
      onChange(last.text);
      onHtmlChange?.(last.html === EMPTY ? "" : last.html);
    },
    reportRest(host) {
      if (!editor.isDestroyed && writeDraft(editor, isFormatted).html !== last.html) link.report(host);
    },
    show(draft) {
      const { value, htmlValue, draftScopeKey, draftSyncVersion = 0 } = draft;
      const isSameSource = source?.[0] === draftScopeKey && source?.[1] === draftSyncVersion;
      if (isSameSource) {
        const echo = echoes.indexOf(value);
        echoes.splice(0, echo + 1);
        if (echo >= 0 || echoes.length > 0 || value === last.text) return;
      }
      source = [draftScopeKey, draftSyncVersion];
      echoes = [];
      // Not added to the history: undo must not restore a sent message, or remove a draft that was there before.
      editor
        .chain()
        .setMeta("addToHistory", false)
        .setContent(value && (htmlValue || plainTextToParagraphHtml(value)), {
          emitUpdate: false,
          parseOptions: { preserveWhitespace: true },
        })
        .run();
      const shown = writeDraft(editor, isFormatted);
      last = { html: shown.html, text: value };
      // The text changes if a formatted draft is shown in a plain field, or the other way round.
      if (value && htmlValue && shown.text !== value) link.report(draft);
    },
  };
  return link;
}
