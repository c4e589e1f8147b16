// What several parts of a query are made from.
import type { McpServerEntry } from "@velmora/shared/types/mcp.ts";
import type { SpecialistSnapshot } from "@velmora/shared/types/specialist.ts";
import type { WorkspaceMcpConfig } from "@velmora/shared/types/workspace.ts";
import { isDelegated } from "@velmora/shared/utils/session-tree.ts";
import { resolveSessionSpecialist } from "../../sessions/session-specialist.ts";
import { getWorkspaceMcpConfig } from "../../workspaces/workspace-mcp.ts";
import type { OrchestratorNeeds, RunOrder } from "../run-stages/order.ts";
import { unlessStopped } from "../run-stages/stop.ts";
import { collectAttachedDirectories } from "./attached-directories.ts";
import { resolveWorkingFolder } from "./working-folder.ts";

const DEFAULT_MODEL_ID = "claude-sonnet-5";

export interface QueryFacts {
  modelId: string;
  proxyUrl: string | undefined;
  cwd: string;
  /** The folders that the run may use besides its working folder. */
  directories: string[];
  /** The MCP servers of the workspace. */
  mcpConfig: WorkspaceMcpConfig | undefined;
  specialist: SpecialistSnapshot | undefined;
  /** The MCP servers of the specialist, which then replace those of the workspace. */
  specialistServers: Readonly<Record<string, McpServerEntry>> | undefined;
  /** The session was begun by a scheduled task that will run again. */
  isFromTask: boolean;
}

export async function collectFacts(
  { run: { stop }, input, session, workspace }: RunOrder,
  { sessions, services }: OrchestratorNeeds,
): Promise<QueryFacts> {
  const specialist = resolveSessionSpecialist(session);
  const { sourceAutomationId: taskId } = session;
  return {
    modelId: input.modelId || DEFAULT_MODEL_ID,
    proxyUrl: await unlessStopped(stop, services.models.getEffectiveProxyUrl()),
    cwd: await unlessStopped(stop, resolveWorkingFolder(session, workspace, sessions)),
    directories: collectAttachedDirectories({ session, workspace, extraDirs: input.additionalDirectories }),
    mcpConfig: workspace && getWorkspaceMcpConfig(workspace.slug),
    specialist,
    specialistServers: specialist && services.hooks.specialists.getSpecialistMcpServers(specialist),
    isFromTask: Boolean(taskId && !isDelegated(session) && services.hooks.isLastingTask(taskId)),
  };
}
