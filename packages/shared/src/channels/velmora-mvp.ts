// The few names of the team edition that this edition uses. Nothing answers the requests, so each one rejects, and pages
// take that as data that isn't available.
import type { VelmoraMvpIssue } from "../types/project-issue.ts";

export const VELMORA_MVP_IPC_CHANNELS = {
  GET_PRINCIPAL_AVATAR_DATA_URL: "velmora-mvp:principals:get-avatar-data-url",
  GET_PROJECT: "velmora-mvp:projects:get",
  LIST_PROJECT_MEMBERS: "velmora-mvp:projects:list-members",
  GET_ISSUE: "velmora-mvp:issues:get",
} as const;

export const VELMORA_MVP_INVITATION_LINK_EVENT = "velmora-mvp:invitation-link";

/** With it an agent creates a task in a project. */
export const CREATE_ISSUE_TOOL = "mcp__velmora_cloud__create_issue";

export interface VelmoraMvpRequests {
  "velmora-mvp:principals:get-avatar-data-url": { args: [input: { principal_id: string }]; reply: string };
  "velmora-mvp:projects:get": { args: [projectId: string]; reply: { id: string; name: string } };
  "velmora-mvp:projects:list-members": {
    args: [projectId: string];
    reply: { principal_id: string; display_name: string }[];
  };
  "velmora-mvp:issues:get": { args: [input: { project_id: string; issue_id: string }]; reply: VelmoraMvpIssue };
}

export interface VelmoraMvpEvents {
  /** To the main window, when an invitation link is opened with the program. */
  [VELMORA_MVP_INVITATION_LINK_EVENT]: [invitation: { token: string; companyId: string }];
}
