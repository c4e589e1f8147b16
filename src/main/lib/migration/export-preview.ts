// Lists what can be exported, so that the person can choose.
import { existsSync } from "node:fs";
import type { BackupExportPreview, ShareExportPreview } from "@velmora/shared/types/migration.ts";
import { listSkillDirNames } from "../skills/skill-folders.ts";
import { getAllWorkspaceSkills } from "../skills/workspace-skills.ts";
import { withPauses } from "../storage/with-pauses.ts";
import { listAgentWorkspacesWithProjectRootStatus } from "../workspaces/project-root-status.ts";
import { getAgentWorkspace } from "../workspaces/workspace-index.ts";
import { getWorkspaceMcpConfig } from "../workspaces/workspace-mcp.ts";
import { workspacePath } from "../workspaces/workspace-paths.ts";
import { COMPONENTS_BY_MODE, isPortableAgentSession } from "./archive-format.ts";
import { describeSharedServer } from "./mcp-scrub.ts";
import type { MigrationNeeds } from "./migration-needs.ts";

export function getExportPreview(workspaceId: string, needs: MigrationNeeds): BackupExportPreview {
  const workspace = getAgentWorkspace(workspaceId) ?? null;
  const sessions = workspace ? listPortableSessions(needs) : [];
  return {
    workspace,
    agentSessionCount: sessions.filter((session) => session.workspaceId === workspaceId).length,
    chatConversationCount: 0,
    skillCount: workspace ? listSkillDirNames(workspacePath(workspace.slug, "skills")).length : 0,
    hasMcp: workspace !== null && existsSync(workspacePath(workspace.slug, "mcp.json")),
    estimatedComponents: [...COMPONENTS_BY_MODE.personal],
  };
}

export async function getShareExportPreview(needs: MigrationNeeds): Promise<ShareExportPreview> {
  const workspaces: ShareExportPreview["workspaces"] = [];
  for await (const workspace of withPauses(await listAgentWorkspacesWithProjectRootStatus())) {
    const { servers } = getWorkspaceMcpConfig(workspace.slug);
    workspaces.push({
      workspace,
      skills: getAllWorkspaceSkills(workspace.slug).map(({ slug, name, enabled }) => ({ slug, name, enabled })),
      mcpServers: Object.entries(servers).map(([name, server]) => ({
        name,
        enabled: server.enabled,
        type: server.type,
        shared: describeSharedServer(server),
      })),
    });
  }
  return {
    workspaces,
    agentSessionCount: listPortableSessions(needs).length,
    chatConversationCount: 0,
  };
}

function listPortableSessions({ sessions }: MigrationNeeds) {
  return sessions.readAgentSessionIndex().sessions.filter(isPortableAgentSession);
}
