import type { Editor } from "@tiptap/core";
import { useEffect, useEffectEvent, useId } from "react";
import { getVoiceInsertTarget, setVoiceInsertTarget } from "../../files/voice-insert-target.ts";
import { needsBlank } from "../../rules/join-words.ts";

export const DICTATED_TEXT_EVENT = "velmora:insert-voice-dictation-text";

/** The text fields that receive dictated text by themselves. */
const receivers = new WeakMap<Element, string>();
let latest: Element | null = null;
/** The one that had the focus last. */
export const latestReceiver = (): Element | null => latest;

/**
 * Lets a text field receive dictated text if it was the last one with the focus. Returns a function that the field has
 * to call when it gets the focus. The event is cancelled to tell its sender that the text was inserted.
 */
export function useDictatedText(isEnabled: boolean, insert: (text: string) => void): () => void {
  const id = useId();
  const onText = useEffectEvent((event: Event) => {
    const text = String((event as CustomEvent<{ text?: unknown }>).detail?.text ?? "").trim();
    if (!text || getVoiceInsertTarget() !== id) return;
    event.preventDefault();
    insert(latest ? withBlanks(latest, text) : text);
  });
  useEffect(() => {
    if (!isEnabled) return;
    window.addEventListener(DICTATED_TEXT_EVENT, onText);
    return () => window.removeEventListener(DICTATED_TEXT_EVENT, onText);
  }, [isEnabled]);
  return () => {
    latest = document.activeElement;
    if (latest) receivers.set(latest, id);
    setVoiceInsertTarget(id);
  };
}

/** Lets this field receive the next text, wherever the focus is. False if it can't do that by itself. */
export function chooseReceiver(field: Element): boolean {
  const id = receivers.get(field);
  if (id === undefined) return false;
  latest = field;
  setVoiceInsertTarget(id);
  return true;
}

/** All text fields that aren't inputs are editors of this library, which can be found by their element. */
export const editorOf = (field: Element) => (field as { editor?: Editor }).editor;

/** Adds the blanks that the text needs between its neighbours at the cursor. */
export function withBlanks(field: Element, text: string): string {
  const [before, after] = textAround(field);
  return (needsBlank(before, text) ? " " : "") + text + (needsBlank(text, after) ? " " : "");
}

function textAround(field: Element): [before: string, after: string] {
  const editor = editorOf(field);
  if (editor) {
    const { doc, selection } = editor.state;
    const read = (from: number, to: number) => doc.textBetween(from, to, "\n", "\n");
    return [read(selection.$from.start(), selection.from), read(selection.to, selection.$to.end())];
  }
  const { value = "", selectionStart, selectionEnd } = field as Partial<HTMLInputElement>;
  return [value.slice(0, selectionStart ?? value.length), value.slice(selectionEnd ?? value.length)];
}
