// Which facade member makes which kind of site. The engine reads these tables too, so nothing here may load the
// TypeScript library: the lookups by symbol are in `symbols.ts`.

export interface FacadeMember {
  /** The constant or interface that declares the member; absent for a top-level function. */
  container?: string;
  member: string;
}

export const WORLD_READ_REGISTRY = [
  { container: "files", member: "glob", op: "glob" },
  { container: "files", member: "read", op: "read" },
  { container: "files", member: "grep", op: "grep" },
  { container: "git", member: "changedFiles", op: "git-changed-files" },
  { container: "git", member: "diff", op: "git-diff" },
  { container: "git", member: "status", op: "git-status" },
  { container: "git", member: "log", op: "git-log" },
  { container: "world", member: "run", op: "run" },
] as const;

export const ARTIFACT_REGISTRY = [
  { container: "artifact", member: "file", op: "file", family: "content" },
  { container: "artifact", member: "markdown", op: "markdown", family: "content" },
  { container: "artifact", member: "chart", op: "chart", family: "preset" },
  { container: "artifact", member: "table", op: "table", family: "preset" },
  { container: "artifact", member: "metrics", op: "metrics", family: "preset" },
  { container: "artifact", member: "board", op: "board", family: "preset" },
] as const;

export type WorldReadOp = (typeof WORLD_READ_REGISTRY)[number]["op"];
export type ArtifactRow = (typeof ARTIFACT_REGISTRY)[number];
export type ArtifactOp = ArtifactRow["op"];
export type ArtifactContentOp = Extract<ArtifactRow, { family: "content" }>["op"];
export type ArtifactPresetOp = Extract<ArtifactRow, { family: "preset" }>["op"];

export const ASK_MEMBER = { container: "Agent", member: "ask" } as const;
export const SITE_PRODUCING_FUNCTIONS = ["agent", "report", "hole"] as const;
export const MARKER_FUNCTIONS = ["phase"] as const;
export const VALUE_FUNCTIONS = ["model"] as const;

/** The members that make a site when called on a facade container, in the order in which a type is searched for them. */
export const SITE_MEMBER_NAMES: ReadonlySet<string> = new Set(
  [ASK_MEMBER, ...WORLD_READ_REGISTRY, ...ARTIFACT_REGISTRY].map((row) => row.member),
);

export function artifactRow(container: string | undefined, member: string): ArtifactRow | undefined {
  return ARTIFACT_REGISTRY.find((row) => row.container === container && row.member === member);
}

export function isArtifactPresetOp(op: string): op is ArtifactPresetOp {
  return ARTIFACT_REGISTRY.some((row) => row.op === op && row.family === "preset");
}

export function worldReadOp(container: string | undefined, member: string): WorldReadOp | undefined {
  return WORLD_READ_REGISTRY.find((row) => row.container === container && row.member === member)?.op;
}

export function isSiteProducing(container: string | undefined, member: string): boolean {
  if (container === undefined) return SITE_PRODUCING_FUNCTIONS.some((name) => name === member);
  if (container === ASK_MEMBER.container) return member === ASK_MEMBER.member;
  return artifactRow(container, member) !== undefined || worldReadOp(container, member) !== undefined;
}
