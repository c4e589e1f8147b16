// The slash commands of a DingTalk or WeChat chat.
import { getSettings } from "../settings/settings-service.ts";
import * as lookups from "./command-lookups.ts";
import * as replies from "./command-replies.ts";
import { bindNewSession, ensureBinding, NO_CHANNEL, type TextBot } from "./text-chats.ts";
import type { TextRuns } from "./text-runs.ts";

const { COMMAND_TEXTS } = lookups;
const RECENT_SESSIONS = 5;

interface Command {
  bot: TextBot;
  runs: TextRuns;
  chatId: string;
  argument: string;
}

const COMMANDS: Record<lookups.CommandName, (command: Command) => string | Promise<string>> = {
  help: () => replies.HELP_REPLY,
  new({ bot, chatId, argument }) {
    const title = argument || "新工作";
    const binding = bindNewSession(bot, chatId, title);
    return binding ? `✅ 已新建工作: ${replies.nameSession({ title, id: binding.sessionId })}` : NO_CHANNEL;
  },
  list({ bot, chatId, argument }) {
    const sessions = lookups.listSessions(bot.needs, bot.bindings.getUsable(chatId));
    return replies.sessionListReply(lookups.groupSessions(sessions, argument), argument);
  },
  stop: ({ runs, chatId }) => (runs.stop(chatId) ? "✅ 已停止 Agent" : COMMAND_TEXTS.notBound),
  switch: switchSession,
  workspace: chooseWorkspace,
  async now({ bot, chatId }) {
    const { agentChannelId: channelId, agentModelId: modelId } = getSettings();
    const binding = bot.bindings.getUsable(chatId);
    await lookups.askProjectDisk(binding);
    return replies.chatStateReply(lookups.lookUpChatState(bot.needs, binding, { channelId, modelId }));
  },
  model: chooseModel,
};

export async function answerCommand(bot: TextBot, runs: TextRuns, chatId: string, text: string): Promise<string> {
  const { word, name, argument } = lookups.parseCommand(text);
  return name ? COMMANDS[name]({ bot, runs, chatId, argument }) : COMMAND_TEXTS.unknown(word.toLowerCase());
}

function switchSession({ bot, chatId, argument }: Command): string {
  if (!argument) return COMMAND_TEXTS.switchUsage;
  const session = lookups.findSession(bot.needs, argument);
  if (!session) return COMMAND_TEXTS.noSuchSession;
  const { agentChannelId = "", agentModelId } = getSettings();
  const channelId = session.channelId || agentChannelId;
  const modelId = lookups.modelForSession(session, channelId, agentModelId);
  bot.bindings.bind({ chatId, sessionId: session.id, workspaceId: session.workspaceId ?? "", channelId, modelId });
  return `✅ 已切换到工作: ${replies.nameSession(session)}`;
}

/** Makes the workspace the default for all chats of the bot. This chat's next message starts a session there. */
function chooseWorkspace({ bot: { needs, bindings, onWorkspaceSwitched }, chatId, argument }: Command): string {
  if (!argument) return replies.workspaceListReply(lookups.listWorkspaceChoices(bindings.getUsable(chatId)));
  const workspace = lookups.findWorkspace(argument);
  if (typeof workspace === "string") return workspace;
  bindings.remove((binding) => binding.chatId === chatId);
  onWorkspaceSwitched(workspace.id);
  const sessions = lookups.listSessions(needs).filter(({ workspaceId }) => workspaceId === workspace.id);
  return replies.workspaceSwitchedReply(workspace.name, sessions.slice(0, RECENT_SESSIONS));
}

function chooseModel({ bot, chatId, argument }: Command): string {
  const lookup = lookups.lookUpModel(argument, bot.bindings.getUsable(chatId));
  if (lookup.kind === "choice") {
    const binding = ensureBinding(bot, chatId);
    if (!binding) return NO_CHANNEL;
    bot.bindings.bind({ ...binding, channelId: lookup.channelId, modelId: lookup.modelId });
  }
  return replies.modelReply(lookup);
}
