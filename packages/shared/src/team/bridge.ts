// The types of the bridge's three team objects, as they follow from the members' channels and those channels' contracts.
import type { TeamEvents, TeamRequests } from "./contracts.ts";
import type { TEAM_REQUESTS, TEAM_SUBSCRIPTIONS } from "./members.ts";

type Requests = typeof TEAM_REQUESTS;
type Subscriptions = typeof TEAM_SUBSCRIPTIONS;
type Contract<Channel> = TeamRequests[Channel & keyof TeamRequests];

/** `Own` gives the parameters of the members that build their channel's argument themselves. */
type Group<Name extends keyof Requests, Own extends Record<string, unknown[]> = Record<never, never>> = {
  readonly [Member in keyof Requests[Name]]: (
    ...args: Member extends keyof Own ? Own[Member] : Contract<Requests[Name][Member]>["args"]
  ) => Promise<Contract<Requests[Name][Member]>["reply"]>;
} & {
  readonly [Member in keyof Subscriptions[Name]]: (
    callback: (...values: TeamEvents[Subscriptions[Name][Member] & keyof TeamEvents]) => void,
  ) => () => void;
};

/** A `File` of the page. */
export interface PageFile {
  readonly name: string;
  readonly size: number;
  readonly type: string;
}

export type VelmoraMvpBridge = Group<
  "velmoraMvp",
  {
    getPrincipalAvatarDataUrl: [principalId: string];
    listProjectExecutionAgents: [projectId: string];
    uploadAvatarFile: [file: PageFile];
    uploadDroppedFile: [input: { workspace_id: string; parent_id: string; file: PageFile }];
  }
>;

export type WorkspaceSyncBridge = Group<
  "velmoraWorkspaceSync",
  {
    unbind: [bindingId: string];
    syncNow: [bindingId: string];
    registerLocalDirectory: [name: string, localPath: string];
    readTextFile: [bindingId: string, relativePath: string];
    openLocalPath: [bindingId: string, relativePath: string, kind: "FILE" | "DIRECTORY"];
  }
>;

export type KestrunBridge = Group<"kestrun">;
