// Releases of the program. Nothing answers these requests yet, so each one rejects.
import { type ByChannel, request } from "./request.ts";

export const GITHUB_RELEASE_REQUESTS = {
  /** Like the other requests here, it is always rejected, because nothing answers it in this edition. */
  getLatestRelease: request("github-release:get-latest").as<() => unknown>(0),
  listReleases: request("github-release:list").as<(options?: unknown) => unknown>(1),
  getReleaseByTag: request("github-release:get-by-tag").as<(tag: string) => unknown>(1),
};

export type GithubReleaseRequests = ByChannel<typeof GITHUB_RELEASE_REQUESTS>;
