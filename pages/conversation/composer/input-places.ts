// The properties that all text fields of a session share: the folders for their command menus, and the functions for
// their chips.
import { useAtomValue, useSetAtom } from "jotai";
import { useMemo } from "react";
import { sessionPathAtom } from "../../state/sessions.ts";
import { sendWithCmdEnterAtom } from "../../window/shortcut-registry.ts";
import { sessionFoldersAtomFamily } from "../folders.ts";
import { sessionAtomFamily } from "../session.ts";
import { quoteNavigationAtom } from "../turns/quote-navigation.ts";
import type { RichTextInputProps } from "./input/rich-text-input.tsx";

export function useInputPlaces(sessionId: string): Partial<RichTextInputProps> {
  const { workspace } = useAtomValue(sessionAtomFamily(sessionId));
  const showQuote = useSetAtom(quoteNavigationAtom);
  const { workspaceFolders, workspaceFiles, sessionFolders, sessionFiles } = useAtomValue(
    sessionFoldersAtomFamily(sessionId),
  );
  return {
    enableMentions: true,
    sessionId,
    workspacePath: useAtomValue(sessionPathAtom).get(sessionId),
    workspaceSlug: workspace?.slug,
    attachedDirs: useMemo(() => [...workspaceFolders, ...workspaceFiles], [workspaceFolders, workspaceFiles]),
    sessionAttachedDirs: useMemo(() => [...sessionFolders, ...sessionFiles], [sessionFolders, sessionFiles]),
    onAgentHistoryQuoteClick: (quote) => showQuote({ sessionId, quote }),
    sendWithCmdEnter: useAtomValue(sendWithCmdEnterAtom),
  };
}
