// Releases of the program. Nothing answers these requests yet, so each one rejects.

export const GITHUB_RELEASE_IPC_CHANNELS = {
  GET_LATEST_RELEASE: "github-release:get-latest",
  LIST_RELEASES: "github-release:list",
  GET_RELEASE_BY_TAG: "github-release:get-by-tag",
} as const;

export interface GithubReleaseRequests {
  "github-release:get-latest": { args: []; reply: unknown };
  "github-release:list": { args: [options?: unknown]; reply: unknown };
  "github-release:get-by-tag": { args: [tag: string]; reply: unknown };
}
