// The rules that determine when a step is done. They read the page through `CompanionPage` and act through `Guidance`.
import type { CompanionStep } from "@velmora/shared/types/companion.ts";
import type { Box } from "./placement.ts";

export interface Reply {
  id: string;
  /** Whether the row's content isn't rendered yet, because the conversation is long. */
  isEmptyRow: boolean;
  /** Whether the reply is still being written. */
  isLive: boolean;
}

export interface Conversation {
  session: string;
  running: boolean;
  /** Whether the run is waiting for the person's answer or approval. */
  asking: boolean;
  error: boolean;
  cancelled: boolean;
  /** Reads all messages, so it shouldn't be called for every frame of a run. */
  replies(): Reply[];
}

export interface Target {
  rect: Box;
  /** Whether the target is in a closed menu, and this is the button that opens it. */
  isFallback: boolean;
  hasValue: boolean;
  disabled: boolean;
  /** Whether the menu or panel that the target opens is open. */
  isOpen: boolean;
  hasFocus: boolean;
  /** Whether an open list or dialog covers the target. */
  isCovered: boolean;
  contains(node: Node): boolean;
  conversation?: Conversation;
}

export interface CompanionPage {
  /** Returns the visible conversations in the order of the page. */
  conversations(): Conversation[];
  findTarget(step: CompanionStep | undefined, watchedSession: string | undefined): Target | undefined;
  isTextFocused(): boolean;
  view(): string;
  canStartSession(): boolean;
}

export interface CompanionReplyWatch {
  session: string;
  /** The replies that existed when the watch started. */
  previous: Set<string>;
  /** Whether the conversation has been running since then. */
  started: boolean;
}

export interface CompanionConversationSnapshot {
  running: boolean;
  /** Empty during a run, since they are only needed when a run starts. */
  assistantIds: Set<string>;
}

export type CompanionReplyStatus = "idle" | "running" | "asking" | "error" | "cancelled";

export interface CompanionTargetStatus {
  rect: Box | null;
  /** Null while the person is writing or a list covers the target. The guide doesn't point at anything then. */
  input: boolean;
  missing: boolean;
  canQuickNewSession: boolean;
  view: string;
}

/**
 * The parts of the guide that the rules need. A changed step is available immediately, including for the next rule of
 * the same pass.
 */
export interface Guidance {
  readonly isAgent: boolean;
  readonly step: CompanionStep | undefined;
  readonly nextStep: CompanionStep | undefined;
  watch: CompanionReplyWatch | undefined;
  snapshots: Map<string, CompanionConversationSnapshot>;
  advanceStep(): void;
  beginReplyWait(): void;
  scheduleAutoTurn(text: string, lastEvent: string): void;
  report(status: { target: CompanionTargetStatus; reply: CompanionReplyStatus }): void;
}

const isInput = (step?: CompanionStep) => step?.target.endsWith("chat.input") ?? false;
const isSend = (step?: CompanionStep) => step?.target.endsWith("chat.send") ?? false;
export const awaitsReply = (step?: CompanionStep) => step?.completion === "reply-completed";
const idsOf = (replies: Reply[]) => new Set(replies.map(({ id }) => id));
const targetOf = (guide: Guidance, page: CompanionPage, step = guide.step) =>
  page.findTarget(step, guide.watch?.session);

/**
 * If the focus is outside the target, it only counts as writing with `isTyping`, because the composer gets the focus in
 * each new session.
 */
export function evaluateCompanionPage(guide: Guidance, page: CompanionPage, isTyping = false): void {
  const conversations = page.conversations();
  noticeRunStarts(guide, conversations);
  followReply(guide, conversations);
  const { step } = guide;
  const target = targetOf(guide, page);
  guide.report({
    reply: awaitsReply(step) ? replyStatusOf(findWatched(guide, conversations) ?? conversations[0]) : "idle",
    target: {
      rect: target?.rect ?? null,
      input: target?.isCovered || (page.isTextFocused() && (isTyping || target?.hasFocus === true)),
      missing: !target,
      canQuickNewSession: !target && /^\w+\.chat\./.test(step?.target ?? "") && page.canStartSession(),
      view: page.view(),
    },
  });
  if (!guide.isAgent && step?.completion === "visible" && target && !target.isFallback) guide.advanceStep();
}

function noticeRunStarts(guide: Guidance, conversations: Conversation[]): void {
  const seen: Guidance["snapshots"] = new Map();
  for (const { session, running, replies } of conversations) {
    if (!session) continue;
    const before = guide.snapshots.get(session);
    if (!guide.watch && before && !before.running && running) {
      // A continued answer keeps its id, so it would count as an old reply.
      for (const { id, isLive } of replies()) if (isLive) before.assistantIds.delete(id);
      onRunStart(guide, { session, previous: before.assistantIds, started: true });
    }
    seen.set(session, { running, assistantIds: idsOf(running ? [] : replies()) });
  }
  guide.snapshots = seen;
}

function onRunStart(guide: Guidance, watch: CompanionReplyWatch): void {
  const { step, isAgent } = guide;
  const isWriting = isInput(step) && (isAgent || isSend(guide.nextStep));
  if (!isWriting && !isSend(step) && !awaitsReply(step)) return;
  guide.watch = watch;
  if (isAgent) {
    if (!awaitsReply(step)) guide.beginReplyWait();
    return;
  }
  if (isWriting) guide.advanceStep();
  if (isSend(guide.step)) guide.advanceStep();
}

function followReply(guide: Guidance, conversations: Conversation[]): void {
  const { watch, step, isAgent } = guide;
  const conversation = findWatched(guide, conversations);
  if (!watch || !conversation || !step) return;
  if (conversation.running) {
    watch.started = true;
    if (isAgent && (isInput(step) || isSend(step))) guide.beginReplyWait();
    else if (!isAgent && isSend(step)) guide.advanceStep();
  } else if (conversation.error || conversation.cancelled) {
    if (watch.started) guide.watch = undefined;
  } else if ((awaitsReply(step) || isSend(step)) && hasNewReply(watch, conversation)) {
    guide.watch = undefined;
    onReply(guide);
  }
}

function hasNewReply({ previous }: CompanionReplyWatch, conversation: Conversation): boolean {
  const replies = conversation.replies();
  for (const { id, isEmptyRow } of replies) if (isEmptyRow) previous.add(id);
  return replies.some(({ id }) => !previous.has(id));
}

function onReply(guide: Guidance): void {
  if (guide.isAgent) {
    guide.scheduleAutoTurn("这一轮Velmora已经回复完成了，请结合当前页面告诉我下一步做什么。", "reply_completed");
    return;
  }
  if (isSend(guide.step)) guide.advanceStep();
  if (awaitsReply(guide.step)) guide.advanceStep();
}

function findWatched({ watch }: Guidance, conversations: Conversation[]): Conversation | undefined {
  return conversations.find(({ session }) => session === watch?.session);
}

function replyStatusOf(conversation: Conversation | undefined): CompanionReplyStatus {
  if (conversation?.error) return "error";
  if (conversation?.cancelled) return "cancelled";
  if (!conversation?.running) return "idle";
  return conversation.asking ? "asking" : "running";
}

/** Starts a watch. An answer that is currently being written is the expected one. */
export function watchFromNow({ session, running, replies }: Conversation): CompanionReplyWatch {
  return { session, previous: idsOf(replies().filter(({ isLive }) => !isLive)), started: running };
}

/**
 * Called before the page's own handlers, so that the conversation is still idle when the person clicks "send". Returns
 * "held" if the click would close something that the step needs open. The page must not receive that click.
 */
export function handleCompanionClick(guide: Guidance, page: CompanionPage, clicked: Node): "held" | undefined {
  const isOn = (target?: Target) =>
    target !== undefined && !target.disabled && !target.isFallback && target.contains(clicked);
  const goesOnToSend = !guide.isAgent && guide.step?.completion === "input" && isSend(guide.nextStep);
  if (goesOnToSend && isOn(targetOf(guide, page, guide.nextStep)) && targetOf(guide, page)?.hasValue)
    guide.advanceStep();

  const { step } = guide;
  const target = targetOf(guide, page);
  if (step?.completion !== "click" || !isOn(target)) return;
  if (isSend(step)) {
    if (target?.conversation?.running === false) guide.watch = watchFromNow(target.conversation);
  } else {
    onTargetUsed(guide, step);
    if (target?.isOpen) return "held";
  }
}

export function onTargetUsed(guide: Guidance, { title }: CompanionStep): void {
  if (!guide.isAgent) guide.advanceStep();
  else guide.scheduleAutoTurn(`我已经点击了「${title}」，请根据当前页面继续指导下一步。`, "target_clicked");
}

export function handleCompanionFocusOut(guide: Guidance, page: CompanionPage, left: Node): void {
  if (guide.isAgent || guide.step?.completion !== "input") return;
  const target = targetOf(guide, page);
  if (target?.contains(left) && target.hasValue) guide.advanceStep();
}
