// What every text field of a work shares: where its command menu finds files, skills and the like, and how its chips
// answer.
import { useAtomValue, useSetAtom } from "jotai";
import { useMemo } from "react";
import { sessionPathAtom } from "../../state/sessions.ts";
import { sendWithCmdEnterAtom } from "../../window/shortcut-registry.ts";
import { workFoldersAtomFamily } from "../folders.ts";
import { quoteNavigationAtom } from "../turns/quote-navigation.ts";
import { workAtomFamily } from "../work.ts";
import type { RichTextInputProps } from "./input/rich-text-input.tsx";

export function useInputPlaces(sessionId: string): Partial<RichTextInputProps> {
  const { workspace } = useAtomValue(workAtomFamily(sessionId));
  const showQuote = useSetAtom(quoteNavigationAtom);
  const { projectFolders, projectFiles, sessionFolders, sessionFiles } = useAtomValue(workFoldersAtomFamily(sessionId));
  return {
    enableMentions: true,
    sessionId,
    workspacePath: useAtomValue(sessionPathAtom).get(sessionId),
    workspaceSlug: workspace?.slug,
    attachedDirs: useMemo(() => [...projectFolders, ...projectFiles], [projectFolders, projectFiles]),
    sessionAttachedDirs: useMemo(() => [...sessionFolders, ...sessionFiles], [sessionFolders, sessionFiles]),
    onAgentHistoryQuoteClick: (quote) => showQuote({ sessionId, quote }),
    sendWithCmdEnter: useAtomValue(sendWithCmdEnterAtom),
  };
}
