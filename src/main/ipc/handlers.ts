// The types for answering requests. Each family is a record of handlers, whose arguments and replies are defined in the
// shared channels.

import { SYNC_MEMBERS } from "@velmora/shared/channels/bridge/bridge.ts";
import type { Requests, SyncSends } from "@velmora/shared/channels/index.ts";
import { errorMessage, isForPerson } from "@velmora/shared/utils/error-message.ts";
import { isAsyncIterable } from "../../host/channel.ts";
import type { Caller, Channel, Host, HostWindow, Off } from "../../host/host.ts";
import type { DesktopAccount } from "../../personal/desktop-account.ts";
import type { PathGuard } from "../lib/access/path-guard.ts";
import type { Automations } from "../lib/automations/automations.ts";
import type { BridgeRegistry } from "../lib/bridges/bridge-registry.ts";
import type { LastWords } from "../lib/bridges/chat-waits.ts";
import type { DingTalkBridgeManager } from "../lib/bridges/dingtalk-bridge-manager.ts";
import type { WeChatBridgeManager } from "../lib/bridges/wechat-bridge-manager.ts";
import type { ManagedBrowser } from "../lib/browser/managed-browser.ts";
import type { ComputerUse } from "../lib/computer-use/computer-use.ts";
import type { Dictation } from "../lib/dictation/dictation.ts";
import type { FeishuRegistration } from "../lib/feishu/app-registration.ts";
import type { FeishuBridgeManager } from "../lib/feishu/feishu-bridge-manager.ts";
import type { PresenceService } from "../lib/feishu/presence.ts";
import type { WorkspaceWatcher } from "../lib/files/workspace-watcher.ts";
import type { RemoteControl } from "../lib/remote/remote-control.ts";
import type { AgentServices } from "../lib/run/contracts.ts";
import type { BotServices, RunHooks } from "../lib/run/run-needs.ts";
import type { McpServers } from "../lib/tools/mcp-tools.ts";
import type { Updater } from "../lib/updater/auto-updater.ts";
import type { DetachedPreviews } from "../lib/windows/detached-previews.ts";
import type { GlobalShortcuts } from "../lib/windows/global-shortcuts.ts";
import type { OnDemand } from "../lib/windows/on-demand.ts";
import type { QuickTaskWindow } from "../lib/windows/quick-task-window.ts";
import type { Workflows } from "../lib/workflow/workflows.ts";

/** All requests of pages. Those of the second kind block the page until they are answered. */
export type Exchanges = Requests & SyncSends;

type Handler<Name extends keyof Exchanges> = (
  from: Caller,
  ...args: Exchanges[Name]["args"]
) => Exchanges[Name]["reply"] | Promise<Exchanges[Name]["reply"]> | LongList<Exchanges[Name]["reply"]>;

/** Sent in parts. */
type LongList<Reply> = Reply extends readonly (infer Item)[] ? AsyncIterable<Item> : never;

export type Handlers<Name extends keyof Exchanges> = { readonly [Each in Name]: Handler<Each> };

/** For families whose handlers are in several files. */
export type SomeHandlers = Partial<Handlers<keyof Exchanges>>;

/** What handlers get. They import everything else themselves. */
export interface IpcContext {
  host: Host;
  getMainWindow(): HostWindow | null;
  account: DesktopAccount;
  updater: Updater;
  /** Throws if the start has failed before the services were made. */
  readonly services: CoreServices;
}

/** The services that are created at start, because they depend on each other. */
export interface CoreServices {
  agents: AgentServices;
  hooks: RunHooks;
  bots: Bots;
  automations: Automations;
  workflows: Workflows;
  guard: PathGuard;
  watcher: WorkspaceWatcher;
  browser: ManagedBrowser;
  computerUse: ComputerUse;
  mcpServers: McpServers;
  atHand: AtHandServices;
  remote: RemoteControl;
  previews: OnDemand<DetachedPreviews>;
}

export interface Bots {
  feishu: FeishuBridgeManager;
  dingtalk: DingTalkBridgeManager;
  wechat: WeChatBridgeManager;
  registry: BridgeRegistry;
  feishuRegistration: FeishuRegistration;
  presence: PresenceService;
  lastWords: LastWords;
  /** Tells the bots about changes of sessions and workspaces. */
  hooks: BotServices;
}

/** The services that can be used from other applications. */
export interface AtHandServices {
  shortcuts: GlobalShortcuts;
  quickTask: OnDemand<QuickTaskWindow>;
  dictation: OnDemand<Dictation>;
}

const BLOCKING: readonly string[] = Object.values(SYNC_MEMBERS).map(({ channel }) => channel);

/** `prepare` gets the arguments of each request before its handler. */
export function registerHandlers(
  channel: Channel,
  handlers: Partial<Handlers<keyof Exchanges>>,
  prepare?: (args: unknown[]) => Promise<void>,
): Off {
  const offs = Object.entries(handlers).map(([name, entry]) => {
    const handler = entry as (from: Caller, ...args: unknown[]) => unknown;
    return BLOCKING.includes(name)
      ? channel.handleSync(name, handler)
      : channel.handle(name, (from, ...args) =>
          logSystemErrors(name, async () => {
            await prepare?.(args);
            return handler(from, ...args);
          }),
        );
  });
  return () => {
    for (const off of offs) off();
  };
}

/** Logs errors of the system, since pages only show errors that are written in Chinese. */
async function logSystemErrors(name: string, answer: () => Promise<unknown>): Promise<unknown> {
  try {
    const reply = await answer();
    return isAsyncIterable(reply) ? logErrorsOfList(name, reply) : reply;
  } catch (error) {
    logSystemError(name, error);
    throw error;
  }
}

async function* logErrorsOfList(name: string, items: AsyncIterable<unknown>): AsyncGenerator<unknown> {
  try {
    yield* items;
  } catch (error) {
    logSystemError(name, error);
    throw error;
  }
}

function logSystemError(name: string, error: unknown): void {
  // Not the error itself, since it may contain a web request with keys.
  if (!isForPerson(errorMessage(error))) console.error(`[请求] ${name} 失败:`, (error as Error)?.stack ?? error);
}

/** Some requests are only allowed from the main window's page. Frames in it can't send any. */
export function isFromMainWindow(from: Caller, getMainWindow: IpcContext["getMainWindow"]): boolean {
  return from.window.id === getMainWindow()?.id;
}
