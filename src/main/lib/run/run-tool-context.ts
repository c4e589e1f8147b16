// What the tools of a run are made from, and what their assembly gives back.
import type { VelmoraPermissionMode } from "@velmora/shared/config/permission-modes.ts";
import type { CustomToolDefinition } from "@velmora/shared/types/agent-runtime.ts";
import type { AgentRunTrigger } from "@velmora/shared/types/agent-session.ts";

/** The official cloud channel of a run, for tools that are paid from the same account. */
export interface OfficialCloudAccess {
  /** The run's own credential. */
  apiKey: string;
  /** The base address of the model gateway. */
  baseUrl: string;
  /** Issues short-lived credentials for the session. Each of them must be released. */
  workCredential?: { authorize(): Promise<string>; release(credential: string): Promise<void> | void };
}

export interface BuiltinToolContext {
  sessionId: string;
  channelId?: string;
  modelId?: string;
  /** Absent for a session outside every workspace. */
  workspaceId?: string;
  workspaceSlug?: string;
  agentCwd: string;
  /** The folders that the run may reach. */
  allowedRoots: readonly string[];
  permissionMode: VelmoraPermissionMode;
  triggeredBy?: AgentRunTrigger;
  /** The workspace's switches of built-in servers; absent without a workspace and for specialists. */
  builtinMcpOverrides?: Readonly<Record<string, boolean>>;
  /** Only when the run uses an official cloud channel. */
  officialCloud?: OfficialCloudAccess;
  /** Asks the person before a tool of the team edition publishes the tasks of a project. */
  confirmProjectPlan?(summary: string, signal?: AbortSignal): Promise<boolean>;
  /** Asks the person before a web page gets files. */
  confirmUpload?(question: string, signal?: AbortSignal): Promise<boolean>;
}

export interface BuiltinTools {
  tools: CustomToolDefinition[];
  collaborationAvailable: boolean;
  workflowAvailable: boolean;
}
