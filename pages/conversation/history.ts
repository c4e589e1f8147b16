// The stored messages of a session, as far as this page has read them. They are stored in cells, not in the view. So a
// session that is opened again is shown immediately, and its messages can change even while it isn't open.
import type { SDKMessage, SDKUserMessage } from "@velmora/shared/types/agent-message.ts";
import { isFromPerson } from "@velmora/shared/utils/user-message.ts";
import { atom, type Getter, type Setter } from "jotai";
import type { Store } from "jotai/vanilla";
import { type RunState, reduceFinishedRun } from "../rules/run-state.ts";
import { batch } from "../state/batch.ts";
import { bumpMapKey, removeMapKey, setBoundedMapEntry, setMapKey } from "../state/collections.ts";
import { agentMessagesAtom, sessionMessageCacheAtom } from "../state/messages.ts";
import { runStateAtomFamily } from "../state/runs.ts";
import { sessionFamily, sessionMapAtom } from "../state/session-cells.ts";
import { keepKnownMessages } from "./messages/known-messages.ts";

interface LoadState {
  /** Identifies the latest load. The answer to an older one is ignored. */
  current?: object;
  hasFailed: boolean;
}

const loadStatesAtom = sessionMapAtom<LoadState>();
const NO_MESSAGES: SDKMessage[] = [];
/**
 * The last messages may still change: an answer may be added, or an error removed. This is the number of user messages
 * at the end from which on all messages are read again.
 */
const SAID_IN_FLUX = 3;

export interface SessionHistory {
  messages: SDKMessage[];
  /** False until the messages have been read for the first time. */
  isLoaded: boolean;
  isLoading: boolean;
  /** The last attempt to read the messages has failed, so they may be incomplete or outdated. */
  hasFailed: boolean;
}

export const sessionHistoryAtomFamily = sessionFamily((sessionId) =>
  atom((get): SessionHistory => {
    const messages = get(sessionMessageCacheAtom).get(sessionId);
    const { current, hasFailed = false } = get(loadStatesAtom).get(sessionId) ?? {};
    return {
      messages: messages ?? NO_MESSAGES,
      isLoaded: messages !== undefined || hasFailed,
      isLoading: current !== undefined,
      hasFailed,
    };
  }),
);

export async function loadSessionHistory(store: Store, sessionId: string): Promise<void> {
  const current = {};
  const before = store.get(sessionMessageCacheAtom).get(sessionId);
  const setState = (set: Setter, state: LoadState) => set(loadStatesAtom, (all) => setMapKey(all, sessionId, state));
  setState(store.set, { current, hasFailed: store.get(loadStatesAtom).get(sessionId)?.hasFailed ?? false });
  const isCurrent = () => store.get(loadStatesAtom).get(sessionId)?.current === current;
  try {
    const known = before ?? NO_MESSAGES;
    const settled = countSettled(known);
    const since = known[settled]?.uuid;
    const loaded = await pageBridge.getAgentSessionSDKMessages(sessionId, since);
    if (!isCurrent()) return;
    const earlier = since && loaded[0]?.uuid === since ? known.slice(0, settled) : NO_MESSAGES;
    batch(store, (get, set) => {
      setState(set, { hasFailed: false });
      // The page has changed its messages while they were read, so this answer is outdated.
      if (get(sessionMessageCacheAtom).get(sessionId) !== before) return;
      const later = known.slice(earlier.length);
      const read = [...keepKnownMessages(loaded, later), ...notStoredYet(later, loaded)];
      writeHistory(set, sessionId, [...earlier, ...read]);
      tidyFinishedRun(get, set, sessionId);
    });
  } catch (error) {
    console.error("[AgentView] 加载消息失败:", error);
    if (isCurrent()) setState(store.set, { hasFailed: true });
  }
}

/**
 * Returns the number of messages at the beginning that can't change any more. They aren't read again after each run,
 * because this would block the core for seconds in a long session.
 */
function countSettled(messages: SDKMessage[]): number {
  const said = messages.flatMap((message, index) => (isFromPerson(message) ? [index] : []));
  return said.at(-SAID_IN_FLUX) ?? 0;
}

/** Changes the messages on this page before the core has stored the change. */
export function changeHistory(
  { get, set }: { get: Getter; set: Setter },
  sessionId: string,
  change: (messages: SDKMessage[]) => SDKMessage[],
): void {
  const messages = get(sessionMessageCacheAtom).get(sessionId) ?? NO_MESSAGES;
  const changed = change(messages);
  if (changed !== messages) writeHistory(set, sessionId, changed);
}

/** The ids of messages that the person has just sent, and that the core may not have stored yet. */
const sentAhead = new Set<string>();

/** The number of messages that the person has sent from this page. When it increases, the list scrolls to its end. */
export const spokenCountsAtom = sessionMapAtom<number>();

export function showAhead(cells: { get: Getter; set: Setter }, sessionId: string, message: SDKUserMessage): void {
  if (message.uuid) sentAhead.add(message.uuid);
  cells.set(spokenCountsAtom, (counts) => bumpMapKey(counts, sessionId));
  changeHistory(cells, sessionId, (messages) => [...messages, message]);
}

/** Removes a message that the core hasn't accepted. */
export function takeBack(cells: { get: Getter; set: Setter }, sessionId: string, uuid: string): void {
  sentAhead.delete(uuid);
  changeHistory(cells, sessionId, (messages) => {
    const left = messages.filter((message) => message.uuid !== uuid);
    return left.length < messages.length ? left : messages;
  });
}

function notStoredYet(shown: SDKMessage[], stored: SDKMessage[]): SDKMessage[] {
  if (sentAhead.size === 0) return NO_MESSAGES;
  for (const { uuid } of stored) if (uuid) sentAhead.delete(uuid);
  return shown.filter(({ uuid }) => uuid && sentAhead.has(uuid));
}

function writeHistory(set: Setter, sessionId: string, messages: SDKMessage[]): void {
  set(sessionMessageCacheAtom, (cache) => setBoundedMapEntry(cache, sessionId, messages));
}

/** Deletes the live messages of a finished run, because they are part of the history now. */
function tidyFinishedRun(get: Getter, set: Setter, sessionId: string): void {
  const runState = runStateAtomFamily(sessionId);
  const state = get(runState);
  if (state?.running) return;
  if (state) set(runState, reduceIdleState(state));
  set(agentMessagesAtom, (all) => removeMapKey(all, sessionId));
}

function reduceIdleState(state: RunState): RunState | undefined {
  const reduced = reduceFinishedRun(state);
  return state.backgroundWaiting ? { running: false, ...reduced, backgroundWaiting: true } : reduced;
}
