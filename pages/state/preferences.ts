// What the person prefers: reminders and the small switches of the interface. They begin with their defaults, and the
// settings replace them when the window opens.
import type { MarkdownFontSize, ReminderKind } from "@velmora/shared/types/settings.ts";
import { atom } from "jotai";

export const notificationsEnabledAtom = atom(true);
export const notificationSoundEnabledAtom = atom(true);
/** Only the kinds that the person changed. */
export const notificationSoundsAtom = atom<Partial<Record<ReminderKind, string>>>({});

/** Keeps the last instruction in sight while someone scrolls back. */
export const stickyUserMessageAtom = atom(true);
export const longPasteAsAttachmentAtom = atom(false);
export const richTextRenderingAtom = atom(false);
export const sessionHoverPreviewAtom = atom(false);

export const markdownFontSizeAtom = atom<MarkdownFontSize>("medium");
