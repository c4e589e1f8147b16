import type { AgentWorkspace } from "../types/workspace.ts";

/** The workspace "default" goes by a fixed name in the lists of what uses a skill or a server. */
export function workspaceLabel({ slug, name }: Pick<AgentWorkspace, "slug" | "name">): string {
  return slug === "default" ? "默认项目" : name;
}
