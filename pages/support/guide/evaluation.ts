// When a step counts as done. The rules look at a small model of the page, and act through the guide that they are given.
import type { CompanionStep } from "@velmora/shared/types/companion.ts";
import type { Box } from "./placement.ts";

export interface Reply {
  id: string;
  /** An old message of a long conversation, which gets its content later. */
  isEmptyRow: boolean;
  /** Still being written. */
  isLive: boolean;
}

export interface Conversation {
  session: string;
  running: boolean;
  error: boolean;
  cancelled: boolean;
  /** Goes through all messages: not for every frame of a run. */
  replies(): Reply[];
}

export interface Target {
  rect: Box;
  /** It is only the button of the menu that holds the target. */
  isFallback: boolean;
  hasValue: boolean;
  disabled: boolean;
  /** What it opens is open. */
  isOpen: boolean;
  hasFocus: boolean;
  /** An open list or dialog lies over it. */
  isCovered: boolean;
  contains(node: Node): boolean;
  conversation?: Conversation;
}

export interface CompanionPage {
  /** The visible ones, in their order. */
  conversations(): Conversation[];
  findTarget(step: CompanionStep | undefined, watchedSession: string | undefined): Target | undefined;
  isTextFocused(): boolean;
  view(): string;
  canStartWork(): boolean;
}

export interface CompanionReplyWatch {
  session: string;
  /** The replies that were there before. */
  previous: Set<string>;
  /** The conversation has been seen running since. */
  started: boolean;
}

export interface CompanionConversationSnapshot {
  running: boolean;
  /** Empty while it runs: they are only needed when a run starts. */
  assistantIds: Set<string>;
}

export type CompanionReplyStatus = "idle" | "running" | "error" | "cancelled";

export interface CompanionTargetStatus {
  rect: Box | null;
  /** The person is writing, or choosing from a list over the target, and is left in peace. */
  input: boolean;
  missing: boolean;
  canQuickNewWork: boolean;
  view: string;
}

/** Its steps change at once, so that a second rule of the same pass sees the new one. */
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

/** The focus alone tells nothing: it returns to the composer with each new work and each message. */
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
      canQuickNewWork: !target && /^\w+\.chat\./.test(step?.target ?? "") && page.canStartWork(),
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
      // An answer that is continued keeps its id.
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
  return conversation?.running ? "running" : "idle";
}

/** A watch from this moment on. An answer that is being written is the one to wait for. */
export function watchFromNow({ session, running, replies }: Conversation): CompanionReplyWatch {
  return { session, previous: idsOf(replies().filter(({ isLive }) => !isLive)), started: running };
}

/**
 * Comes before the page's own handlers, so a conversation is still idle at the click that sends. A click that would close what the
 * step wants open is to be held back from the page.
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
