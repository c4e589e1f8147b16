// Describes the session's workspace, its folders, and what to save where.
import type { SystemPromptContext } from "../prompt-contracts.ts";
import type { WorkspacePromptPaths } from "../workspace-prompt-paths.ts";
import { sessionFolder } from "./knowledge.ts";
import { items, paragraphs } from "./markdown.ts";
import { type SkillLibrary, skillFolderLines } from "./skill-library.ts";

/** Skills and specialists save results in the workspace's root, which isn't the program's own folder for it. */
const CWD_NOTE =
  "实际以每条消息中的 <working_directory> 为准；技能和专员说明里的“工作区根目录”也指它，即使用户的材料就放在里面";
const MCP_NOTE = "顶层字段是 `servers`，每项写上 `enabled: true` 才启用；还没有就新建";
const MADE_LATER = "第一次写入时才创建";

/**
 * A workspace in a folder of the person's own. Without `library`, the agent doesn't manage the workspace's skills and
 * servers.
 */
export function localWorkspace(name: string, paths: WorkspacePromptPaths, library?: SkillLibrary): string {
  return items(
    `项目名称: ${name}`,
    `项目根目录（工作目录）: ${paths.filesPath}——本项目的所有会话都直接在这个目录中工作：除非用户要求，不要用 git stash、git reset --hard 等让整个目录回到从前，别的工作可能正在改它；也因此提交时只提交自己的改动，不要用 git add -A；项目知识和约定以项目根目录的 AGENTS.md 为准，它与 Codex、OpenCode、Pi CLI 等工具共用`,
    `Velmora工作区目录: ${paths.workspaceRoot}（只存放 MCP、技能等 Velmora 配置，不是项目记忆）`,
    `实际工作目录（cwd）: ${paths.agentCwd}（${CWD_NOTE}）`,
    ...(library ? abilityLines(paths, library, "Velmora 只从这个目录加载技能") : []),
  );
}

/** A workspace whose files are in the program's folder. */
export function managedWorkspace(name: string, paths: WorkspacePromptPaths, library?: SkillLibrary): string {
  return paragraphs(
    items(
      `项目名称: ${name}`,
      `Velmora工作区目录: ${paths.workspaceRoot}（存放 MCP、技能、Velmora 的 AGENTS.md 和记忆）`,
      `项目根目录: ${paths.filesPath}（Velmora托管的空白项目目录）`,
      `Velmora工作区 AGENTS.md: ${paths.claudeMd}（${MADE_LATER}）`,
      `Velmora工作区 Auto Memory 目录: ${paths.autoMemoryDir}（${MADE_LATER}）`,
      `Velmora工作区 Auto Memory 索引: ${paths.autoMemoryIndex}`,
      `SDK 隔离配置目录: ${paths.sdkConfigDir}（把 Velmora 的 SDK 配置与 Claude Code CLI 的配置隔开，不是工作区的长期记忆）`,
      ...(library ? abilityLines(paths, library, ONLY_HERE) : []),
    ),
    "### 文件归宿",
    items(
      "**工作区级（`workspace-files/`）**：跨会话长期有用的产出，例如 PROJECT.md、调研与分析文件、PITFALLS.md。具体存放位置见下文「文档输出与知识管理」中的路由表。",
      `**会话级（${sessionFolder(paths.worksInFiles ? "workspace" : "session")}）**：只放本次任务的临时草稿、进度清单和计划草稿，任务结束即可丢弃。`,
    ),
  );
}

/** Where a session of a managed workspace works. */
export function sessionFolders({ sessionDir, agentCwd, worksInFiles }: WorkspacePromptPaths): string {
  const cwdNote = worksInFiles ? "本会话直接在项目根目录中工作" : "本会话仍使用自己的私有工作台，它不是项目根目录";
  return items(
    `会话工作台目录: ${sessionDir}（存放本会话的私有临时文件和会话级上下文）`,
    `实际工作目录（cwd）: ${agentCwd}（${cwdNote}；${CWD_NOTE}）`,
  );
}

const ONLY_HERE = "Velmora 只从这个目录加载技能；npx skills add 等外部命令安装到 .agents/skills/ 的技能不会被加载";

function abilityLines({ mcpConfig, skillsDir }: WorkspacePromptPaths, library: SkillLibrary, note: string): string[] {
  return [`Velmora工作区 MCP 配置: ${mcpConfig}（${MCP_NOTE}）`, ...skillFolderLines(skillsDir, library, note)];
}

/** A folder or cloud project outside the data folder (team edition). */
export function externalWorkspace(name: string, path: string): string {
  return items(
    `工作区名称: ${name}`,
    `工作区根目录（也是当前会话 cwd）: ${path}`,
    "这是用户选择的真实目录，或者云端项目工作区在本机的同步镜像；项目文件直接在这个根目录中读取和保存。",
    "不要到 workspace-files/ 下寻找旧的会话副本；不要在这个目录中创建 .claude、.context 或其他私有的运行配置。",
    "Velmora 把 MCP、记忆、计划和 SDK 设置保存在自己的本机私有数据目录中，不混入共享的项目文件；技能库同样由 Velmora 维护，说明见下文「技能库」一节（使用技能库工具，不要直接编辑其目录）。",
  );
}

export function cloudProject({ id, name, status, target }: NonNullable<SystemPromptContext["projectContext"]>): string {
  return items(
    `项目 ID: ${id}`,
    `项目名称: ${name}`,
    ...(status ? [`项目状态: ${status}`] : []),
    `项目目标: ${JSON.stringify(target ?? {})}`,
    "你在项目的本机镜像中工作。实时业务信息必须通过内置的 velmora_cloud MCP 服务器查询，不要根据本地文件推断成员权限或事项状态。",
  );
}
