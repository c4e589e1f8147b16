// The files that were attached to a session and that no message has named yet. They go along with the next message, so
// that the conversation shows them, and both sides know what "this picture" is. Afterwards, they stay attached.
import { isFromPerson } from "@velmora/shared/utils/user-message.ts";
import { atom } from "jotai";
import type { SentAttachment } from "../../../rules/message-parts.ts";
import { baseName, getMimeTypeForFileName } from "../../../rules/paths.ts";
import { steadyAtom } from "../../../state/cells.ts";
import { sameList } from "../../../state/collections.ts";
import { queuedMessagesAtomFamily, sessionPendingAttachmentsAtomFamily } from "../../../state/composer.ts";
import { sessionAgentMessagesAtomFamily } from "../../../state/messages.ts";
import { sessionFamily } from "../../../state/session-cells.ts";
import { sessionFoldersAtomFamily } from "../../folders.ts";
import { sessionHistoryAtomFamily } from "../../history.ts";
import { getMessageText } from "../../messages/message-text.ts";
import { parseUserMessageText } from "../../messages/user-message-text.ts";
import { attachedPathsAtomFamily } from "./session-attachments.ts";

const NONE: string[] = [];

/** What the person has said to the run in progress. The history only gets messages that had waited when the run ends. */
const liveWordsAtomFamily = sessionFamily((sessionId) =>
  steadyAtom((get) => get(sessionAgentMessagesAtomFamily(sessionId)).filter(isFromPerson), sameList),
);

export const newFilesAtomFamily = sessionFamily((sessionId) =>
  steadyAtom((get) => {
    const { sessionFiles } = get(sessionFoldersAtomFamily(sessionId));
    const { messages, isLoaded } = get(sessionHistoryAtomFamily(sessionId));
    if (sessionFiles.length === 0 || !isLoaded) return NONE;
    const said = [...messages.filter(isFromPerson), ...get(liveWordsAtomFamily(sessionId))].flatMap((message) =>
      parseUserMessageText(getMessageText(message) ?? ""),
    );
    const waiting = get(queuedMessagesAtomFamily(sessionId)).flatMap(({ attachments = [] }) => attachments);
    const named = new Set([
      ...said.flatMap(({ files }) => files.map(({ path }) => path)),
      ...waiting.map(({ targetPath }) => targetPath),
      // A message that was taken back into the composer has brought its files along.
      ...get(sessionPendingAttachmentsAtomFamily(sessionId)).map(({ sourcePath }) => sourcePath),
    ]);
    return sessionFiles.filter((path) => !named.has(path));
  }, sameList),
);

/** The attached folders, and the files that go along with the next message. */
export const shownPathsAtomFamily = sessionFamily((sessionId) =>
  atom((get) => {
    const newFiles = get(newFilesAtomFamily(sessionId));
    return get(attachedPathsAtomFamily(sessionId)).filter(
      ({ kind, path }) => kind === "folder" || newFiles.includes(path),
    );
  }),
);

export const toSentAttachment = (path: string): SentAttachment => ({
  filename: baseName(path),
  mediaType: getMimeTypeForFileName(path),
  size: 0,
  targetPath: path,
});
