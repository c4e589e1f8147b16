// The slash commands of a Feishu chat.
import { shortId } from "../bridges/bridge-log.ts";
import * as lookups from "../bridges/command-lookups.ts";
import { feishuBots } from "../bridges/feishu-config.ts";
import { getSettings } from "../settings/settings-service.ts";
import { bindChat, createNewSession, ensureChatBinding } from "./chat-sessions.ts";
import { type FeishuContext, type FeishuMessageContext, log, resolveDefaults } from "./feishu-context.ts";
import * as cards from "./message-cards.ts";

const { COMMAND_TEXTS } = lookups;
const RECENT_SESSIONS = 10;

/** What commands do with runs. */
export interface CommandRuns {
  /** Ends the output of the session's run in the chats. */
  interrupt(sessionId: string): void;
  /** Drops the chat's messages that aren't part of a run yet. For commands that leave the session they were meant for. */
  cancelQueued(): void;
  /** Drops the chat's messages that wait for a free slot. */
  cancelWaiting(chatId: string): void;
}

interface Command {
  context: FeishuContext;
  message: FeishuMessageContext;
  argument: string;
  runs: CommandRuns;
}

/** Undefined if the command has sent its answer itself. */
type Answer = string | cards.FeishuCard | undefined;

const COMMANDS: Record<lookups.CommandName, (command: Command) => Answer | Promise<Answer>> = {
  help: cards.buildHelpCard,
  async new({ context, message, argument, runs }) {
    runs.cancelQueued();
    await createNewSession(context, message, argument || undefined);
    return undefined;
  },
  list({ context, message, argument }) {
    const binding = context.bindings.getUsable(message.chatId);
    const groups = lookups.groupSessions(lookups.listSessions(context.needs, binding), argument);
    if (argument && groups.length === 0) return COMMAND_TEXTS.noSuchSession;
    return cards.buildSessionListCard(groups, binding?.workspaceId);
  },
  stop,
  switch: switchSession,
  workspace: chooseWorkspace,
  async now({ context, message }) {
    const binding = context.bindings.getUsable(message.chatId);
    await lookups.askProjectDisk(binding);
    const withoutIcons = { dirIcon: "", fileIcon: "" };
    return cards.buildChatStateCard(
      lookups.lookUpChatState(context.needs, binding, resolveDefaults(context), withoutIcons),
    );
  },
  model: chooseModel,
};

export async function handleCommand(
  context: FeishuContext,
  runs: CommandRuns,
  message: FeishuMessageContext,
  text: string,
) {
  const { word, name, argument } = lookups.parseCommand(text);
  const answer = name ? await COMMANDS[name]({ context, message, argument, runs }) : COMMAND_TEXTS.unknown(word);
  if (answer) await context.messenger.answer(message.chatId, answer);
}

function stop({ context, message, runs }: Command): Answer {
  runs.cancelQueued();
  runs.cancelWaiting(message.chatId);
  const sessionId = context.bindings.getUsable(message.chatId)?.sessionId;
  if (!sessionId) return COMMAND_TEXTS.notBound;
  runs.interrupt(sessionId);
  context.needs.agents.agent.stopAgent(sessionId).catch((error) => log.error("停止 Agent 失败:", error));
  return "已停止 Agent";
}

function switchSession({ context, message, argument, runs }: Command): Answer {
  if (!argument) return COMMAND_TEXTS.switchUsage;
  const session = lookups.findSession(context.needs, argument);
  if (!session) return COMMAND_TEXTS.noSuchSession;
  runs.cancelQueued();
  const defaults = resolveDefaults(context);
  const channelId = session.channelId || getSettings().agentChannelId || "";
  bindChat(context, message, {
    sessionId: session.id,
    workspaceId: session.workspaceId ?? "",
    channelId,
    modelId: lookups.modelForSession(session, channelId, defaults.modelId),
  });
  return `已切换到工作: ${session.title} (${shortId(session.id)})`;
}

/** Makes the workspace the default for all chats of the bot. This chat's next message starts a session there. */
function chooseWorkspace({ context, message: { chatId }, argument, runs }: Command): Answer {
  const { bindings, needs } = context;
  if (!argument) return cards.buildWorkspaceListCard(lookups.listWorkspaceChoices(bindings.getUsable(chatId)));
  const workspace = lookups.findWorkspace(argument);
  if (typeof workspace === "string") return workspace;
  runs.cancelQueued();
  bindings.remove((binding) => binding.chatId === chatId);
  context.bot = feishuBots.setDefaultWorkspace(context.bot.id, workspace.id);
  const sessions = lookups.listSessions(needs).filter(({ workspaceId }) => workspaceId === workspace.id);
  return cards.buildWorkspaceSwitchedCard(workspace.name, sessions.slice(0, RECENT_SESSIONS));
}

async function chooseModel({ context, message, argument }: Command): Promise<Answer> {
  const lookup = lookups.lookUpModel(argument, context.bindings.getUsable(message.chatId));
  if (lookup.kind === "refusal") return lookup.text;
  if (lookup.kind === "channels") return cards.buildModelChannelListCard(lookup.channels);
  if (lookup.kind === "models") return cards.buildModelListCard(lookup.channelName, lookup.channelIndex, lookup.models);
  const binding = await ensureChatBinding(context, message);
  // The chat was told why there is no session.
  if (!binding) return undefined;
  context.bindings.bind({ ...binding, channelId: lookup.channelId, modelId: lookup.modelId });
  return cards.buildModelSwitchedCard(lookup.channelName, lookup.modelName);
}
