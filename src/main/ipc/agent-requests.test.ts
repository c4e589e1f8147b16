// The requests about sessions, runs and workspaces, with the real services and a scripted adapter.

import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createPathGuard } from "../lib/access/path-guard.ts";
import { ManagedBrowser } from "../lib/browser/managed-browser.ts";
import { createConversation, listConversations } from "../lib/chat/conversation-index.ts";
import { runReply } from "../lib/chat/running-replies.ts";
import { ComputerUse } from "../lib/computer-use/computer-use.ts";
import { createWorkspaceWatcher } from "../lib/files/workspace-watcher.ts";
import { readCheckpoint, writeCheckpoint } from "../lib/media/image-checkpoint.ts";
import { openTestWorld, type TestWorld, until, WORKSPACE } from "../lib/orchestrator/test-agent-services.ts";
import { reply, type Script, workUntilStopped } from "../lib/orchestrator/test-scripted-adapter.ts";
import { getSettings, updateSettings } from "../lib/settings/settings-service.ts";
import { getAgentDataDir, getAgentSessionsIndexPath, getSettingsPath } from "../lib/storage/config-paths.ts";
import { McpServers } from "../lib/tools/mcp-tools.ts";
import { createAgentWorkspace } from "../lib/workspace-setup/workspace-lifecycle.ts";
import { createAutomations } from "../start/automations.ts";
import { createBots } from "../start/bots.ts";
import { agentRunHandlers } from "./agent-runs.ts";
import { agentSessionHandlers } from "./agent-sessions.ts";
import { agentWorkspaceHandlers } from "./agent-workspaces.ts";
import { type AtHandServices, registerHandlers } from "./handlers.ts";
import { createTestContext } from "./test-context.ts";

beforeEach(() => {
  for (const method of ["log", "warn", "error"] as const) vi.spyOn(console, method).mockImplementation(() => {});
});
afterEach(() => void vi.restoreAllMocks());

const createWatcher = () => createWorkspaceWatcher({ listWindows: () => [], isNamed: () => false });

/** Asks as the first window's page does. A refusal is given as its text. */
function serve(world: TestWorld, watcher = createWatcher()) {
  const { host } = world;
  onTestFinished(() => watcher.stop());
  const bots = createBots({ agents: world, getMainWindow: () => null }, host.power);
  const services = {
    agents: world,
    atHand: {} as AtHandServices,
    bots,
    hooks: world.services.hooks,
    watcher,
    automations: createAutomations(world, bots, true),
    browser: new ManagedBrowser({ host, getMainWindow: () => null }),
    computerUse: new ComputerUse(host),
    mcpServers: new McpServers(),
    guard: createPathGuard(world.sessions),
  };
  const context = createTestContext(host, services);
  for (const family of [agentSessionHandlers, agentRunHandlers, agentWorkspaceHandlers]) {
    registerHandlers(host.channel, family(context));
  }
  return (request: string, ...args: unknown[]) =>
    host.call(request, ...args).catch((error: Error) => error.message.split("Error: ").at(-1)) as Promise<unknown>;
}

const world = (...scripts: Script[]) => openTestWorld({ scripts });

test("a session's record is changed field by field", async () => {
  using here = world();
  const ask = serve(here);
  const { id } = (await ask("agent:create-session", "报告", "c1", WORKSPACE.id, "m1")) as AgentSessionMeta;
  expect(await ask("agent:toggle-archive", id)).toMatchObject({ archived: true });
  expect(await ask("agent:toggle-pin", id)).toMatchObject({
    archived: false,
    pinned: true,
    pinnedAt: expect.any(Number),
  });
  expect(await ask("agent:toggle-archive", id)).toMatchObject({ archived: true, pinned: false });
  expect(await ask("agent:toggle-star", "gone")).toBe("Agent session not found: gone");
  expect(await ask("agent:update-session-codex-fast-mode", id, "yes")).toBe("无效的 Codex Fast Mode 状态: yes");
  expect(await ask("agent:update-session-reasoning-level", id, "much")).toBe("无效的 Codex 思考深度: much");
});

test("a session's runtime stays what it is", async () => {
  using here = world();
  const ask = serve(here);
  const id = here.newSession();
  here.sessions.updateAgentSessionMeta(id, { sdkSessionId: "loop-1", piEntryBindings: { a: "b" } });
  expect(await ask("agent:update-session-agent-runtime", id, "claude")).toBe("无效的 Agent runtime: claude");
  const session = await ask("agent:update-session-agent-runtime", id, "pi");
  expect(session).toMatchObject({ sdkSessionId: "loop-1" });
  expect(session).not.toHaveProperty("piEntryBindings");
});

test("a permission mode that can't be stored is refused, and the run keeps its own", async () => {
  using here = world(workUntilStopped());
  const ask = serve(here);
  const id = here.newSession();
  const run = here.send(id, "arbeite");
  await until(() => here.adapter.queries.length > 0);
  const switched = vi.spyOn(here.agent, "updateAgentPermissionMode");
  expect(await ask("agent:update-session-permission-mode", id, "yolo")).toBe("无效的权限模式: yolo");

  const index = getAgentSessionsIndexPath();
  rmSync(index);
  mkdirSync(index);
  expect(await ask("agent:update-session-permission-mode", id, "plan")).not.toBeUndefined();
  expect(switched).not.toHaveBeenCalled();
  rmSync(index, { recursive: true });
  await here.agent.stopAgent(id);
  await run;
});

test("a second message is refused while the first one runs; the request stays open until the run is over", async () => {
  using here = world(workUntilStopped(), reply("Fertig"));
  const ask = serve(here);
  const id = here.newSession();
  let isOver = false;
  const first = ask("agent:send-message", here.message(id, "eins")).then(() => {
    isOver = true;
  });
  expect(await ask("agent:send-message", here.message(id, "zwei"))).toBe(
    "工作正在启动或运行中，请等待当前请求结束后再发送。",
  );
  await until(() => here.adapter.queries.length > 0);
  expect(isOver).toBe(false);
  await ask("agent:stop", id);
  await first;
  expect(await ask("agent:send-message", here.message(id, "drei"))).toBeUndefined();
  expect(await ask("agent:set-visible-stream-session", "")).toBe("可见 Agent 会话 ID 非法");
});

test("a page that opens anew gets the questions of a run that it did not begin", async () => {
  using here = world(workUntilStopped());
  const ask = serve(here);
  const id = here.newSession();
  const run = here.send(id, "arbeite");
  await until(() => here.adapter.queries.length > 0);
  here.host.windows.first().destroy();
  expect(await ask("agent:active-sessions-snapshot")).toHaveLength(1);
  const { page } = here.host.windows.first();
  here.events.emit(id, { kind: "velmora_event", event: { type: "ask_user_resolved", requestId: "q" } });
  expect(page.sentOn("agent:stream:event")).toHaveLength(1);
  await here.agent.stopAgent(id);
  await run;
});

test("deleting a session stops its run and the chat beside it, forgets its pictures, and a failure leaves it usable", async () => {
  using here = world(workUntilStopped());
  const ask = serve(here);
  const id = here.newSession();
  const run = here.send(id, "arbeite");
  const beside = createConversation(undefined, undefined, undefined, id);
  const elsewhere = createConversation();
  const reply = runReply(
    beside.id,
    ({ stop }) => new Promise((stopped) => stop.addEventListener("abort", () => stopped())),
  );
  await until(() => here.adapter.queries.length > 0);
  const pictures = { sessionId: id, modelKey: "m" };
  writeCheckpoint(pictures, "", { version: 1, notes: { a: "封面" }, pending: [], usage: [] });
  vi.spyOn(here.sessions, "deleteAgentSession").mockImplementationOnce(() => {
    throw new Error("so nicht");
  });
  expect(await ask("agent:delete-session", id)).toBe("so nicht");
  await run;
  expect(here.sessions.isAgentSessionDeleting(id)).toBe(false);
  expect(listConversations()).toHaveLength(2);
  // What can't be deleted after the session holds up nothing else.
  writeFileSync(join(getAgentDataDir(), "workflows-phase-a"), "");
  expect(await ask("agent:delete-session", id)).toBeUndefined();
  expect(here.sessions.getAgentSessionMeta(id)).toBeUndefined();
  expect(readCheckpoint(pictures, "").notes).toEqual({});
  await reply;
  expect(listConversations()).toEqual([elsewhere]);
});

test("a workspace goes with its sessions, but not while one of them runs, and never the last one", async () => {
  using here = world(workUntilStopped());
  const ask = serve(here);
  const root = realpathSync(join(here.root));
  const folder = join(root, "laden");
  mkdirSync(folder);
  expect(await ask("agent:delete-workspace", WORKSPACE.id)).toBe("至少需要保留一个项目");
  const created = (await ask("agent:create-project", { name: "Laden", projectRootPath: folder }, "c1", "m1")) as {
    workspace: { id: string };
    session: AgentSessionMeta;
  };
  const { workspace, session } = created;
  vi.spyOn(here.agent, "isAgentSessionActive").mockReturnValueOnce(true);
  expect(await ask("agent:delete-workspace", workspace.id)).toBe("请先停止项目里的工作，再删除本机和云端记录");
  expect(here.sessions.getAgentSessionMeta(session.id)).toBeDefined();
  const drain = here.agent.stopAgentAndDrain.bind(here.agent);
  vi.spyOn(here.agent, "stopAgentAndDrain").mockImplementationOnce((id) => {
    // A task that is due just now.
    here.sessions.createAgentSession({ workspaceId: workspace.id });
    return drain(id);
  });
  expect(await ask("agent:delete-workspace", workspace.id)).toBeUndefined();
  expect(here.sessions.listAgentSessions().map(({ workspaceId }) => workspaceId)).not.toContain(workspace.id);
  expect(existsSync(folder)).toBe(true);
  expect(await ask("agent:ensure-project-workspace", "p")).toBe("个人版请直接打开本地项目文件夹");
});

test("a session doesn't change its workspace while a child of it runs", async () => {
  using here = world(workUntilStopped());
  const ask = serve(here);
  const [parent, child] = [here.newSession(), here.newSession()];
  here.sessions.updateAgentSessionMeta(child, { parentSessionId: parent, sourceDelegationId: "d" });
  const move = { sessionId: parent, targetWorkspaceId: (await createAgentWorkspace("Anderswo")).id };
  const run = here.send(child, "arbeite");
  await until(() => here.adapter.queries.length > 0);
  expect(await ask("agent:move-session-to-workspace", move)).toContain("请停止或清空队列后再移到另一个项目");
  await here.agent.stopAgent(child);
  await run;
  expect(await ask("agent:move-session-to-workspace", move)).toMatchObject({ workspaceId: move.targetWorkspaceId });
});

test("a workspace whose first session can't be made is neither kept nor watched", async () => {
  using here = world();
  const watcher = createWatcher();
  const release = vi.spyOn(watcher, "releaseFolder");
  const ask = serve(here, watcher);
  const folder = join(realpathSync(here.root), "laden");
  mkdirSync(folder);
  vi.spyOn(here.sessions, "createAgentSession").mockImplementationOnce(() => {
    throw new Error("so nicht");
  });
  const before = await ask("agent:list-workspaces");
  expect(await ask("agent:create-project", { name: "Laden", projectRootPath: folder })).toBe("so nicht");
  expect(await ask("agent:list-workspaces")).toEqual(before);
  expect(release).toHaveBeenCalledWith(folder);
});

test("a session works in a linked worktree of its workspace's repository, and in no other folder", async () => {
  using here = world();
  const ask = serve(here);
  const repository = join(realpathSync(here.root), "repo");
  const git = (...args: string[]) =>
    execFileSync("git", ["-c", "user.name=a", "-c", "user.email=a@b", ...args], { cwd: repository, stdio: "ignore" });
  mkdirSync(repository);
  git("init", "-b", "main");
  writeFileSync(join(repository, "a.txt"), "");
  git("add", ".");
  git("commit", "-m", "a");
  git("worktree", "add", "../branch-tree", "-b", "feature");
  const { session } = (await ask("agent:create-project", { name: "Repo", projectRootPath: repository })) as {
    session: AgentSessionMeta;
  };
  const choose = (worktreePath: unknown) => ask("agent:set-active-worktree", { sessionId: session.id, worktreePath });
  const worktree = join(repository, "../branch-tree");
  expect(await choose(worktree)).toMatchObject({
    activeWorktree: { path: worktree, mainRepoRoot: repository, branch: "feature" },
  });
  expect(await choose(repository)).toBe("指定目录不是可用的 linked worktree");
  expect(await choose(here.root)).toBe("无权将该目录设为活动 worktree");
  expect(await choose(7)).toBe("活动 worktree 参数无效");
  expect(await choose(null)).toMatchObject({ activeWorktree: undefined });
});

test("a session's path is its own folder, also when its agent works in the workspace's", async () => {
  using here = world();
  const ask = serve(here);
  const workspace = await createAgentWorkspace({ name: "资料" });
  const id = here.newSession({ workspaceId: workspace.id });
  here.sessions.updateAgentSessionMeta(id, { agentCwdMode: "project" });
  const folder = (await ask("agent:get-session-path", workspace.id, id)) as string;
  expect(basename(folder)).toBe(id);
  // A search asks for the folders of all sessions.
  rmSync(folder, { recursive: true });
  expect(await ask("agent:get-session-path", workspace.id, id, true)).toBe(folder);
  expect(existsSync(folder)).toBe(false);
  expect(await ask("agent:get-session-path", "unknown", id)).toBeNull();
});

test("junk is not stored, and a record that holds some loses only that field", async () => {
  using here = world();
  const ask = serve(here);
  const id = here.newSession();
  expect(await ask("agent:update-title", id, { a: 1 })).toBe("会话内容无效: title");
  expect(await ask("agent:create-session", "好", ["c1"])).toBe("会话内容无效: channelId");
  expect(() => updateSettings({ agentModelId: {} as string })).toThrow("设置内容无效: agentModelId");

  const sessions = [{ ...here.sessions.getAgentSessionMeta(id), title: { a: 1 }, modelId: [], starred: true }];
  writeFileSync(getAgentSessionsIndexPath(), JSON.stringify({ version: 2, sessions }));
  const [listed] = (await ask("agent:list-sessions")) as AgentSessionMeta[];
  expect([typeof listed!.title, listed!.modelId, listed!.starred]).toEqual(["string", undefined, true]);
  writeFileSync(getSettingsPath(), JSON.stringify({ themeMode: {}, agentModelId: "m1" }));
  expect(getSettings()).toMatchObject({ themeMode: expect.any(String), agentModelId: "m1" });
});

test("the mode that was chosen last holds for a paused run and for a message that waits", async () => {
  using here = world(workUntilStopped(), reply("resumed"), reply("next"));
  const ask = serve(here);
  const id = here.newSession({ workspaceId: WORKSPACE.id });
  const first = here.send(id, "one", { permissionModeOverride: "bypassPermissions" });
  await until(() => here.agent.getLiveAgentSessionSDKMessages(id).length > 0);
  const waiting = here.message(id, "two", { permissionModeOverride: "bypassPermissions" });
  await ask("agent:enqueue-queued-message", { ...waiting, queueMessageId: "q1" });
  await ask("agent:pause", id);
  await first;
  await ask("agent:update-session-permission-mode", id, "plan");
  await ask("agent:resume", id);
  await until(() => here.adapter.queries.length === 3 && !here.agent.isAgentSessionBusy(id));
  expect(here.adapter.queries.map((query) => query.permissionMode)).toEqual(["bypassPermissions", "plan", "plan"]);
});
