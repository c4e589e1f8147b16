// The entries of the command menu's pages.
import type { SessionReferenceResult } from "@velmora/shared/types/agent-session.ts";
import type { FileSearchEntry } from "@velmora/shared/types/files.ts";
import type { AgentPersona } from "@velmora/shared/types/specialist.ts";
import type { WorkspaceCapabilities } from "@velmora/shared/types/workspace.ts";
import { Bot, FilePlus, FolderPlus, Folders, type LucideIcon, MessagesSquare, Server, Sparkles } from "lucide-react";
import { toAbsolutePath } from "../../../rules/paths.ts";
import { withCatalogTexts } from "../../../rules/skill-texts.ts";
import { uiCopy } from "../../../rules/ui-copy.ts";
import { withoutMarkdown } from "../../../rules/without-markdown.ts";

export type CommandPage = "root" | "agents" | "skills" | "sessions" | "files" | "tools";
export type CommandAction = "attach-file" | "attach-folder";

export interface CommandItem {
  id: string;
  label: string;
  description?: string;
}

export interface RootItem extends CommandItem {
  id: Exclude<CommandPage, "root"> | CommandAction;
  icon: LucideIcon;
  opensPage: boolean;
}

export const ROOT_ITEMS: readonly RootItem[] = [
  {
    id: "agents",
    label: "点名专员",
    description: "把这件事交给某位专员，结果回到当前对话",
    icon: Bot,
    opensPage: true,
  },
  { id: "skills", label: "调用技能", description: "选择本轮可用的技能", icon: Sparkles, opensPage: true },
  {
    id: "sessions",
    label: uiCopy.referSession,
    description: uiCopy.referSessionDescription,
    icon: MessagesSquare,
    opensPage: true,
  },
  { id: "files", label: "引用文件", description: uiCopy.referFileDescription, icon: Folders, opensPage: true },
  { id: "attach-file", label: "添加附件", description: "从本机选择文件附加到消息", icon: FilePlus, opensPage: false },
  {
    id: "attach-folder",
    label: "附加文件夹",
    description: uiCopy.attachFolderDescription,
    icon: FolderPlus,
    opensPage: false,
  },
  { id: "tools", label: "MCP 工具", description: uiCopy.toolsDescription, icon: Server, opensPage: true },
];

interface PageFace {
  title: string;
  empty: string;
  /** The icon of all entries. On the first page, each entry has its own. */
  icon?: LucideIcon;
  /** The character that determines the kind of chip for the entries. */
  trigger: string;
}

export const PAGES: Record<CommandPage, PageFace> = {
  root: { title: "命令", empty: "没有匹配的命令", trigger: "" },
  agents: { title: "点名专员", empty: "还没有专员，可以在「智能体」里新建", icon: Bot, trigger: "&" },
  skills: { title: "技能", empty: "没有已启用的技能", icon: Sparkles, trigger: "/" },
  sessions: { title: uiCopy.referSessionTitle, empty: "没有可引用的工作", icon: MessagesSquare, trigger: "&" },
  files: { title: "引用文件", empty: "没有可引用的文件", trigger: "@" },
  tools: { title: "MCP 工具", empty: "没有可用的 MCP 工具", icon: Server, trigger: "#" },
};

export function filterCommandItems<Item extends CommandItem>(items: readonly Item[], query: string): readonly Item[] {
  const wanted = query.trim().toLocaleLowerCase();
  return wanted
    ? items.filter((item) =>
        [item.id, item.label, item.description].some((text) => text?.toLocaleLowerCase().includes(wanted)),
      )
    : items;
}

export function listSpecialistItems(agents: readonly AgentPersona[]): CommandItem[] {
  return agents
    .filter(({ source }) => source.type !== "builtin")
    .map(({ id, name, description }) => ({
      id: specialistChipId(id, name),
      label: name,
      description: description || undefined,
    }));
}

/** The id also contains the name, so that messages can show it after the specialist was deleted. */
export const specialistChipId = (agentId: string, name: string) => `${agentId}~${encodeURIComponent(name)}`;

export function listSkillItems({ skills, librarySkills = [] }: WorkspaceCapabilities): CommandItem[] {
  return [...skills, ...librarySkills]
    .filter((skill) => skill.enabled)
    .map((skill) => withCatalogTexts(skill))
    .map(({ slug, name, description }) => ({ id: slug, label: name, description }));
}

export function listToolItems({ builtinMcpServers, mcpServers }: WorkspaceCapabilities): CommandItem[] {
  return [
    ...builtinMcpServers
      .filter((server) => server.enabled && server.available)
      .map(({ name, displayName, description }) => ({ id: name, label: displayName, description })),
    ...mcpServers
      .filter((server) => server.enabled)
      .map(({ name, description }) => ({ id: name, label: name, description })),
  ];
}

/** Two workspaces may have the same name. The slug tells them apart, if it was made from the name. */
export function toSessionItem(found: SessionReferenceResult): CommandItem {
  const { sessionId, title, workspaceName: name, workspaceSlug: slug, snippet } = found;
  const isOwnWord = slug !== name && !/^(default|workspace-\d+)$/.test(slug ?? "");
  const workspace = name && slug && isOwnWord ? `${name} (${slug})` : name || slug;
  return {
    id: sessionId,
    label: title,
    description:
      [workspace && `项目：${workspace}`, snippet && withoutMarkdown(snippet)].filter(Boolean).join(" · ") || undefined,
  };
}

/** The folders and the workspace in which the menu looks for entries. */
export interface CommandMenuPlaces {
  /** The working folder of the session's agent. */
  workspacePath?: string;
  workspaceSlug?: string;
  sessionId?: string;
  /** Folders and files that are attached to the workspace and to the session. */
  attachedDirs?: string[];
  sessionAttachedDirs?: string[];
}

/** The paths of the session's own files are relative to the session's folder. */
export function resolveMentionFilePath(
  { path, source }: Pick<FileSearchEntry, "path" | "source">,
  base?: string,
): string {
  return source === "session" ? toAbsolutePath(base, path) : path;
}
