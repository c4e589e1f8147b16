// The session mirror for one bot: a session of the desktop gets a private group, in which its runs are shown as cards
// and can be continued. Errors here never affect the run on the desktop.
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { AgentStreamPayload } from "@velmora/shared/types/agent-stream.ts";
import { redactSensitiveLogText } from "@velmora/shared/utils/log-redaction.ts";
import { oneAtATime } from "@velmora/shared/utils/one-at-a-time.ts";
import { shareWork } from "@velmora/shared/utils/share-work.ts";
import { shortId } from "../bridges/bridge-log.ts";
import { modelForSession } from "../bridges/command-lookups.ts";
import { isAllowedSender } from "../bridges/sender-gate.ts";
import type { EndedRun } from "../run/contracts.ts";
import { RUN_SOURCE } from "./chat-runs.ts";
import { bindChat } from "./chat-sessions.ts";
import { type FeishuContext, resolveDefaults } from "./feishu-context.ts";
import { buildErrorCard } from "./message-cards.ts";
import { buildSessionMirrorGroupName, loadMirrorUser, mirrorLog as log, saveMirrorUser } from "./mirror-rules.ts";
import { type CardPlace, type OutputEnd, RunOutput, resolveContextPrefix } from "./run-output.ts";

export class SessionMirror {
  readonly #context: FeishuContext;
  /** The groups that are being created, by session. A new session and its first message both ask for one. */
  readonly #creations = new Map<string, Promise<void>>();
  /** By session. */
  readonly #outputs = new Map<string, RunOutput>();
  readonly #inOrder = oneAtATime();
  #userOpenId: string | undefined;

  constructor(context: FeishuContext) {
    this.#context = context;
    this.#userOpenId = loadMirrorUser(context.bot.id);
    const { events, agent } = context.needs.agents;
    const subscriptions = [
      events.on((sessionId, payload) => this.#follow(sessionId, payload)),
      agent.onRunEnded((run) => this.#onRunEnded(run)),
    ];
    context.stopped.addEventListener("abort", () => {
      for (const off of subscriptions) off();
    });
  }

  /** Groups are created for the first allowed person who writes. */
  offerUser(openId: string): void {
    if (isAllowedSender(this.#context.bot, this.#userOpenId)) return;
    this.#userOpenId = openId;
    saveMirrorUser(this.#context.bot.id, openId);
  }

  /** Creates the session's group, if it has no chat yet. Never fails. */
  ensureGroup(session: AgentSessionMeta): Promise<void> {
    const { id } = session;
    if (this.#context.bindings.findBySession(id)) return Promise.resolve();
    return shareWork(this.#creations, id, () =>
      this.#createGroup(session).catch((error) => log.error("创建镜像群失败:", error)),
    );
  }

  /** Called before a run of the desktop begins. Resolves when its card is in the group. */
  async startRun(session: AgentSessionMeta): Promise<void> {
    const bound = this.#context.bindings.findBySession(session.id);
    if (this.#outputs.has(session.id) || (bound && bound.source !== "session-mirror")) return;
    const output = new RunOutput(
      this.#context,
      { sessionId: session.id, isAnswerOwed: false },
      this.#placeCard(session),
    );
    this.#outputs.set(session.id, output);
    await output.opened;
  }

  endRun(sessionId: string, how: OutputEnd): void {
    void this.#outputs.get(sessionId)?.end(how);
    this.#outputs.delete(sessionId);
  }

  /** Names are changed one after another, so that the latest one stays. */
  followTitle(sessionId: string, title: string): void {
    this.#inOrder(async () => {
      await this.#creations.get(sessionId);
      await this.#rename(sessionId, title);
    }).catch((error) => log.error("更新镜像群名称失败:", error));
  }

  #follow(sessionId: string, payload: AgentStreamPayload): void {
    this.#outputs.get(sessionId)?.follow(payload);
    if (payload.kind === "velmora_event" && payload.event.type === "title_updated") {
      this.followTitle(sessionId, payload.event.title);
    }
  }

  #onRunEnded({ sessionId, source, outcome }: EndedRun): void {
    const hadCard = this.#outputs.has(sessionId);
    this.endRun(sessionId, outcome);
    // The chat is told if its session's run has failed, also if it was started elsewhere. Runs that have a card or were
    // started by the chat report their failure themselves.
    if (hadCard || outcome.status !== "failed" || source === RUN_SOURCE) return;
    const { bindings, messenger } = this.#context;
    const binding = bindings.findBySession(sessionId);
    if (!binding || binding.archived) return;
    const prefix = resolveContextPrefix(this.#context, binding.chatId, sessionId);
    void messenger.answer(binding.chatId, buildErrorCard(prefix + redactSensitiveLogText(outcome.error)));
  }

  async #placeCard(session: AgentSessionMeta): Promise<CardPlace | undefined> {
    const { bindings, messenger, bot } = this.#context;
    await this.ensureGroup(session);
    const binding = bindings.findBySession(session.id);
    // If the owner has removed the person from the list, the group gets no more messages.
    if (binding?.source !== "session-mirror" || binding.archived || !isAllowedSender(bot, binding.userId))
      return undefined;
    const { chatId, groupName = buildSessionMirrorGroupName(session) } = binding;
    messenger.lastUserMessageIds.delete(chatId);
    return { chatId, header: `${groupName} · Agent 处理中`, stopHint: "在群里发送 `/stop` 可终止当前任务" };
  }

  async #createGroup(session: AgentSessionMeta): Promise<void> {
    const context = this.#context;
    const known = [this.#userOpenId, ...context.bindings.list().map(({ userId }) => userId)];
    const senderOpenId = known.find((openId) => isAllowedSender(context.bot, openId));
    if (!senderOpenId) return log.warn("缺少用户 open_id，无法创建镜像群。请先让用户在飞书里和该 Bot 互动一次。");
    const defaults = resolveDefaults(context);
    const { id: sessionId, workspaceId = "", channelId = defaults.channelId } = session;
    if (!channelId) return log.warn(`缺少渠道，无法创建镜像群: session=${shortId(sessionId)}`);

    const groupName = buildSessionMirrorGroupName(session);
    const chatId = await context.api.createGroup(groupName, senderOpenId);
    if (context.stopped.aborted) return;
    const bound = { sessionId, workspaceId, channelId, modelId: modelForSession(session, channelId, defaults.modelId) };
    bindChat(context, { chatId, chatType: "group", senderOpenId, groupName }, bound, "session-mirror");
    log.info(`已创建镜像群: session=${shortId(sessionId)}`);
  }

  async #rename(sessionId: string, title: string): Promise<void> {
    const { api, bindings, stopped, bot } = this.#context;
    const binding = bindings.findBySession(sessionId);
    const groupName = buildSessionMirrorGroupName({ id: sessionId, title });
    if (stopped.aborted || binding?.source !== "session-mirror" || binding.groupName === groupName) return;
    if (!isAllowedSender(bot, binding.userId)) return;
    await api.renameGroup(binding.chatId, groupName);
    const current = bindings.get(binding.chatId);
    if (current && !stopped.aborted) bindings.bind({ ...current, groupName });
  }
}
