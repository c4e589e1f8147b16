// Keeps an editor and the draft that its host holds the same. The host hands back every text that the editor has
// reported; such an echo must not touch the editor, or the caret would jump.
import type { Editor } from "@tiptap/core";
import { plainTextToParagraphHtml } from "../message-html.ts";
import { writeDraft } from "./write-draft.ts";

export interface Draft {
  value: string;
  onChange(text: string): void;
  /** The text as HTML, with its chips. */
  htmlValue?: string;
  onHtmlChange?: (html: string) => void;
  /** The session or chat that the draft belongs to. */
  draftScopeKey?: string;
  /** Grows whenever someone else has changed the draft. */
  draftSyncVersion?: number;
}

const EMPTY = "<p></p>";

export interface DraftLink {
  /** Hands the editor's content to the host. */
  report(host: Pick<Draft, "onChange" | "onHtmlChange">): void;
  /** Called when the editor is removed: hands over what it has not reported yet. */
  reportRest(host: Pick<Draft, "onChange" | "onHtmlChange">): void;
  /** Shows the host's text, unless it is only an echo of what the editor has reported. */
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
      // Undoing must not bring back a message that was sent, nor empty a draft that was there before.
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
      // A draft that was written as formatted text reads differently in a plain field, and the other way round.
      if (value && htmlValue && shown.text !== value) link.report(draft);
    },
  };
  return link;
}
