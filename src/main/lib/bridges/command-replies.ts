// How the slash commands answer in chats that show plain text: DingTalk and WeChat.
import { shortId } from "./bridge-log.ts";
import {
  type ChatState,
  type Choice,
  COMMAND_TEXTS,
  describeOthers,
  type ListedSession,
  type ModelLookup,
  type SessionGroup,
  type Switchable,
  section,
} from "./command-lookups.ts";

export const HELP_REPLY = `📋 可用命令（斜杠后为简写）:

/help (/h) — 显示此帮助
/new (/n) [标题] — 新建一项工作
/list (/ls) [标题中的字] — 列出工作
/switch (/sw) <序号或标题中的字> — 切换到指定工作
/stop (/s) — 停止当前 Agent
/workspace (/ws) [名称] — 查看或切换项目
/model (/m) [渠道 [模型]] — 查看或切换渠道/模型
/now — 查看当前状态`;

const mark = (isCurrent: boolean) => (isCurrent ? " ← 当前" : "");
const choiceLine = ({ index, name, isCurrent }: Choice) => `  ${index}. ${name}${mark(isCurrent)}`;
const sessionLine = (session: ListedSession) => `  ${session.index}. ${nameSession(session)}${mark(session.active)}`;

export function nameSession({ title, id }: { title: string; id: string }): string {
  return `${title} (${shortId(id)})`;
}

export function sessionListReply(groups: readonly SessionGroup[], words = ""): string {
  const lines = groups.flatMap((group) =>
    section(`【${group.name}】`, [...group.sessions.map(sessionLine), ...describeOthers(group)]),
  );
  if (lines.length === 0 && words) return COMMAND_TEXTS.noSuchSession;
  if (lines.length === 0) return "暂无工作。发送消息将自动创建，或使用 /new 创建。";
  return ["📋 工作列表:", ...lines, "", "使用 /switch <序号> 切换工作"].join("\n");
}

export function workspaceListReply(workspaces: readonly Choice[]): string {
  if (workspaces.length === 0) return "暂无项目。";
  return ["📋 项目列表:", ...workspaces.map(choiceLine), "", "使用 /workspace <序号或名称> 切换项目"].join("\n");
}

export function workspaceSwitchedReply(name: string, recent: readonly ListedSession[]): string {
  const rest =
    recent.length > 0
      ? [...section("最近的工作:", recent.map(sessionLine)), "", "使用 /switch <序号> 切换，或发送消息自动新建工作"]
      : ["该项目暂无工作，发送消息将自动创建。"];
  return [`✅ 已切换到项目: ${name}`, ...rest].join("\n");
}

export function modelReply(lookup: ModelLookup): string {
  switch (lookup.kind) {
    case "refusal":
      return lookup.text;
    case "channels": {
      const lines = lookup.channels.map((channel) =>
        choiceLine({ ...channel, name: `${channel.name}（${channel.modelCount} 个模型）` }),
      );
      return ["📡 可用渠道:", ...lines, "", "使用 /model <渠道序号> 查看模型"].join("\n");
    }
    case "models": {
      const hint = `使用 /model ${lookup.channelIndex} <模型序号> 切换`;
      return [`🤖 ${lookup.channelName} 的可用模型:`, ...lookup.models.map(choiceLine), "", hint].join("\n");
    }
    case "choice":
      return `✅ 已切换模型: ${lookup.channelName} / ${lookup.modelName}`;
  }
}

export function chatStateReply({ session, workspace }: ChatState): string {
  const switchLine = ({ name, enabled }: Switchable) => `  ${enabled ? "✅" : "⏸️"} ${name}`;
  const sessionLines = session
    ? [`工作: ${nameSession(session)}`, `模型: ${session.model}`]
    : ["工作: 未绑定（发送消息将自动创建）"];
  const workspaceLines = workspace
    ? [
        `项目: ${workspace.name} (${workspace.slug})`,
        ...section("MCP Servers:", workspace.mcpServers.map(switchLine)),
        ...section("Skills:", workspace.skills.map(switchLine)),
        ...section(`项目文件（项目根目录: ${workspace.folder}）:`, workspace.workspaceFiles),
        ...section("工作文件:", workspace.sessionFiles),
      ]
    : ["项目: 未设置"];
  return ["📊 当前状态:", ...sessionLines, ...workspaceLines].join("\n");
}
