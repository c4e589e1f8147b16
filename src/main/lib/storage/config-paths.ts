// Knows the path of every file of the signed-in account. The account's folder is only known some time after the start
// and may change, and an operation may stay with the folder in which it has begun. So always call these functions again
// and keep no path. They don't check slugs and ids, so names from outside must be checked first.
import { AsyncLocalStorage } from "node:async_hooks";
import { createHash } from "node:crypto";
import { mkdirSync } from "node:fs";
import { homedir } from "node:os";
import { basename, join } from "node:path";
import {
  initializeVelmoraDataPaths,
  resolveVelmoraDataMode,
  resolveVelmoraDataPaths,
  type VelmoraDataMode,
  type VelmoraDataPaths,
} from "./data-paths.ts";
import { getInstallationFacts } from "./installation-paths.ts";

// --- The installed set -----------------------------------------------------------------------------------------------

let installed: VelmoraDataPaths | undefined;
let rootName: string | undefined;

/** Sets the folders of this process. Called again when the account's folder is known. */
export function configureVelmoraDataPaths(paths: VelmoraDataPaths): void {
  installed = paths;
  identity = undefined;
  initializeVelmoraDataPaths(paths);
  rootName = basename(paths.root);
}

export function getCurrentDataPaths(): VelmoraDataPaths {
  return installed ?? defaultPaths();
}

/** The name of the data root's folder, not its path. */
export function getConfigDirName(): string {
  if (rootName === undefined) {
    const mode = currentMode();
    rootName = basename(resolveVelmoraDataPaths("", mode).root);
    console.log(`[配置] 配置目录: ~/${rootName}/（${mode === "development" ? "开发模式" : "正式版本"}）`);
  }
  return rootName;
}

/** The data root. If no folders were set, the default one is created in the home folder. */
export function getConfigDir(): string {
  if (installed) return installed.root;
  getConfigDirName();
  const paths = defaultPaths();
  createFolder(paths.root, "配置目录");
  initializeVelmoraDataPaths(paths);
  return paths.root;
}

function defaultPaths(): VelmoraDataPaths {
  return resolveVelmoraDataPaths(getInstallationFacts()?.homeFolder ?? homedir(), currentMode());
}

function currentMode(): VelmoraDataMode {
  return resolveVelmoraDataMode({
    isPackaged: getInstallationFacts()?.packaged ?? true,
    velmoraDev: process.env.VELMORA_DEV === "1",
  });
}

function createFolder(folder: string, label?: string): string {
  const created = mkdirSync(folder, { recursive: true }) !== undefined;
  if (created && label) console.log(`[配置] 已创建${label}: ${folder}`);
  return folder;
}

// --- The agent data folder -------------------------------------------------------------------------------------------

export interface AgentDataIdentity {
  baseUrl: string;
  tenantId: string;
  userId: string;
}

/** Undefined if data isn't kept separately for each account. `key` is null if nobody is signed in. */
let identity: { key: string | null; folder: string } | undefined;

const pinnedFolder = new AsyncLocalStorage<string | undefined>();

/** Where agents keep sessions, workspaces, specialists and the skill library. */
export function getAgentDataDir(): string {
  return pinnedFolder.getStore() ?? identity?.folder ?? getConfigDir();
}

/** Everything that the operation starts keeps using the present folder, even if the account changes. */
export function withAgentDataScope<T>(operation: () => T): T {
  return pinnedFolder.run(getAgentDataDir(), operation);
}

export function withoutAgentDataScope<T>(operation: () => T): T {
  return pinnedFolder.run(undefined, operation);
}

/** Returns whether the folder has changed. */
export function activateAgentDataScope(signedIn: AgentDataIdentity | undefined): boolean {
  const key = signedIn ? identityKey(signedIn) : null;
  const folder = join(getConfigDir(), "agent-identities", key ?? "signed-out");
  const changed = identity?.key !== key || identity.folder !== folder;
  createFolder(folder);
  identity = { key, folder };
  return changed;
}

/** Undefined if data isn't kept separately for each account. Null if nobody is signed in. */
export function getActiveAgentDataScopeKey(): string | null | undefined {
  return identity?.key;
}

function identityKey({ baseUrl, tenantId, userId }: AgentDataIdentity): string {
  const text = JSON.stringify([baseUrl.replace(/\/$/, ""), tenantId, userId]);
  return createHash("sha256").update(text).digest("hex");
}

// --- Stores of the data root -----------------------------------------------------------------------------------------

const inRoot = (name: string) => () => join(getConfigDir(), name);

export const getModelChannelsPath = inRoot("channels.json");
export const getConversationsIndexPath = inRoot("conversations.json");
export const getSettingsPath = inRoot("settings.json");
export const getDefaultAppsCachePath = inRoot("default-apps.json");
export const getUserProfilePath = inRoot("user-profile.json");
export const getProxySettingsPath = inRoot("proxy-settings.json");
export const getSystemPromptsPath = inRoot("system-prompts.json");
export const getChatToolsConfigPath = inRoot("chat-tools.json");
export const getScratchPadPath = inRoot("scratch-pad.md");
export const getWantedMcpSignInsPath = inRoot("mcp-sign-ins.json");
/** What `mcp-remote` keeps of the person's sign-ins. */
export const getMcpRemoteDir = inRoot("mcp-remote");
export const getAutomationsPath = inRoot("automations.json");
export const getWeChatConfigPath = inRoot("wechat.json");
export const getWeChatSyncPath = inRoot("wechat-sync.json");
export const getWeChatBindingsPath = inRoot("wechat-bindings.json");
export const getWeChatWaitsPath = inRoot("wechat-waits.json");
export const getWeChatUnsentPath = inRoot("wechat-unsent.json");
export const getWeChatMessagesPath = inRoot("wechat-messages.json");
export const getDingTalkConfigPath = inRoot("dingtalk.json");
export const getDingTalkBotBindingsPath = (botId: string) => inRoot(`dingtalk-bindings-${botId}.json`)();
export const getDingTalkBotWaitsPath = (botId: string) => inRoot(`dingtalk-waits-${botId}.json`)();
export const getDingTalkBotUnsentPath = (botId: string) => inRoot(`dingtalk-unsent-${botId}.json`)();
export const getFeishuConfigPath = inRoot("feishu.json");
export const getFeishuBotBindingsPath = (botId: string) => inRoot(`feishu-bindings-${botId}.json`)();
export const getFeishuBotWaitsPath = (botId: string) => inRoot(`feishu-waits-${botId}.json`)();
export const getFeishuBotMetadataPath = (botId: string) => inRoot(`feishu-metadata-${botId}.json`)();
export const getKestrunCredentialsPath = inRoot("kestrun-credentials.json");

export const getConversationsDir = () => createFolder(join(getConfigDir(), "conversations"), "对话目录");
export const getConversationMessagesPath = (id: string) => join(getConversationsDir(), `${id}.jsonl`);
export const getAttachmentsDir = () => createFolder(join(getConfigDir(), "attachments"), "附件目录");
export const getConversationAttachmentsDir = (conversationId: string) =>
  createFolder(join(getAttachmentsDir(), conversationId));
export const resolveAttachmentPath = (localPath: string) => join(getAttachmentsDir(), localPath);
export const getDefaultSkillsDir = () => createFolder(join(getConfigDir(), "default-skills"));
/** Holds nothing of a project's. */
export const getMcpStartDir = () => createFolder(join(getConfigDir(), "mcp-start"));
export const getSdkConfigDir = () => createFolder(join(getConfigDir(), "sdk-config"), " SDK 配置目录");
/** The agent loop's memory of the sessions, and the records of their runs. */
export const getSdkSessionsDir = () => join(getSdkConfigDir(), "sessions");

export const getAppTempDir = () => createdPaths().temp;
export const getMvpCloudCredentialsPath = () => createdPaths().mvpCredentials;

function createdPaths(): VelmoraDataPaths {
  const paths = getCurrentDataPaths();
  initializeVelmoraDataPaths(paths);
  return paths;
}

// --- Stores of the agent data folder ---------------------------------------------------------------------------------

const inAgentData =
  (...names: string[]) =>
  () =>
    join(getAgentDataDir(), ...names);

export const getAgentProfileSettingsPath = inAgentData("agent-settings.json");
export const getAgentPersonasPath = inAgentData("agents.json");
export const getSkillLibraryDir = inAgentData("skill-library");
export const getSkillLibrarySkillsDir = inAgentData("skill-library", "skills");
export const getSkillLibraryIndexPath = inAgentData("skill-library", "index.json");
export const getAgentSessionsIndexPath = inAgentData("agent-sessions.json");
export const getAgentWorkspacesIndexPath = inAgentData("agent-workspaces.json");

export const getAgentSessionsDir = () => createFolder(join(getAgentDataDir(), "agent-sessions"), " Agent 会话目录");
export const getAgentSessionMessagesPath = (id: string) => join(getAgentSessionsDir(), `${id}.jsonl`);

export const getAgentWorkspacesDir = () =>
  createFolder(join(getAgentDataDir(), "agent-workspaces"), " Agent 工作区目录");
export const getAgentWorkspacePath = (slug: string) =>
  createFolder(join(getAgentWorkspacesDir(), slug), " Agent 工作区");
export const getWorkspaceMcpPath = (slug: string) => join(getAgentWorkspacePath(slug), "mcp.json");
export const getWorkspaceLibrarySkillsPath = (slug: string) => join(getAgentWorkspacePath(slug), "library-skills.json");
export const getWorkspaceSkillsDir = (slug: string) => createFolder(join(getAgentWorkspacePath(slug), "skills"));
export const getInactiveSkillsDir = (slug: string) =>
  createFolder(join(getAgentWorkspacePath(slug), "skills-inactive"));
export const getWorkspaceFilesDir = (slug: string) =>
  createFolder(join(getAgentWorkspacePath(slug), "workspace-files"));
export const getAgentSessionWorkspacePath = (slug: string, sessionId: string) =>
  createFolder(join(getAgentWorkspacePath(slug), sessionId), " Agent 会话工作目录");

/** Like the functions that begin with `get`, but they don't create any folder. */
export const resolveWorkspaceFilesDir = (slug: string) =>
  join(getAgentDataDir(), "agent-workspaces", slug, "workspace-files");
export const resolveAgentSessionWorkspacePath = (slug: string, sessionId: string) =>
  join(getAgentDataDir(), "agent-workspaces", slug, sessionId);
