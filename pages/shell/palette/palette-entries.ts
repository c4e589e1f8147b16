// Creates the entries of the palette for a query, in a fixed order. Doesn't send any requests.
import type { AgentSessionSearchHit } from "@velmora/shared/types/agent-session.ts";
import { holdsAllWords } from "@velmora/shared/utils/search-words.ts";
import { useAtomValue, useSetAtom } from "jotai";
import { FileText, type LucideIcon, PenLine, TextSearch } from "lucide-react";
import { foundPlaceAtom } from "../../conversation/turns/found-place.ts";
import { withoutMarkdown } from "../../rules/without-markdown.ts";
import { matchPreferenceTile, PREFERENCE_TILES } from "../../settings/preferences/preference-tiles.ts";
import { PREFERENCE_TOGGLES, type PreferenceToggle } from "../../settings/preferences/preference-toggles.ts";
import { openPreferencesAtom } from "../../state/navigation.ts";
import { listedSessionsAtom, sessionsByIdAtom } from "../../state/sessions.ts";
import { openTabAtom } from "../../state/tab-navigation.ts";
import { allResultFilesAtom, useOpenResultFile } from "./result-file-index.ts";

export type PaletteEntry =
  | { key: string; toggle: PreferenceToggle }
  | { key: string; icon: LucideIcon; label: string; snippet?: string; note: string; open(): void };

const MAX_SESSIONS = 20;
const EXTRA_WORDS: Record<string, string> = { sound: "提示音 声音", notifications: "收到桌面通知时" };

const HIT = "hit:";

/**
 * Returns the index of the entry that is selected first. Results from the transcripts have priority, because they were
 * requested last.
 */
export function firstChoice(entries: readonly PaletteEntry[]): number {
  return Math.max(
    0,
    entries.findIndex(({ key }) => key.startsWith(HIT)),
  );
}

export function usePaletteEntries(query: string, hits: AgentSessionSearchHit[]): PaletteEntry[] {
  const sessions = useAtomValue(listedSessionsAtom);
  const sessionsById = useAtomValue(sessionsByIdAtom);
  const files = useAtomValue(allResultFilesAtom);
  const openPreferences = useSetAtom(openPreferencesAtom);
  const openTab = useSetAtom(openTabAtom);
  const openResultFile = useOpenResultFile();
  const showPlace = useSetAtom(foundPlaceAtom);
  const matches = (...texts: (string | undefined)[]) => holdsAllWords(texts.join(" "), query);
  const openSession = (sessionId: string, title: string) => () => openTab({ type: "agent", sessionId, title });
  const switches = PREFERENCE_TOGGLES.filter(({ id, label, description }) =>
    matches(label, description, EXTRA_WORDS[id]),
  );
  const pages = PREFERENCE_TILES.filter((tile) => matchPreferenceTile(tile, query));
  const preferences: PaletteEntry[] = [
    ...switches.map((toggle) => ({ key: `switch:${toggle.id}`, toggle })),
    ...pages.map(({ id, icon, label, description }) => ({
      key: `page:${id}`,
      icon,
      label,
      note: `工作偏好 · ${description}`,
      open: () => openPreferences("general", id),
    })),
  ];
  return [
    // Preferences are only listed if something was typed, because most people search for a session.
    ...(query.trim() ? preferences : []),
    ...sessions
      .filter(({ title }) => matches(title))
      .sort((a, b) => Number(a.archived ?? false) - Number(b.archived ?? false) || b.updatedAt - a.updatedAt)
      .slice(0, MAX_SESSIONS)
      .map(({ id, title, archived }) => ({
        key: `work:${id}`,
        icon: PenLine,
        label: title,
        note: archived ? "已归档的工作" : "工作记录",
        open: openSession(id, title),
      })),
    ...files
      .filter(({ name, workspaceName }) => matches(name, workspaceName))
      .map((file) => ({
        key: `file:${file.path}`,
        icon: FileText,
        label: file.name,
        note: `我的成果 · ${file.workspaceName}`,
        open: () => openResultFile(file),
      })),
    ...hits
      .filter(({ sessionId }) => !matches(sessionsById.get(sessionId)?.title))
      .map(({ sessionId, sessionTitle, messageId, snippet, matchStart, matchLength }) => ({
        key: HIT + sessionId,
        icon: TextSearch,
        label: sessionTitle,
        snippet: withoutMarkdown(snippet),
        note: "工作内容",
        open() {
          openSession(sessionId, sessionTitle)();
          showPlace({ sessionId, messageId, words: snippet.slice(matchStart, matchStart + matchLength) });
        },
      })),
  ];
}
