// Shows a notice when skills or MCP servers of the current workspace have changed.
import type { WorkspaceCapabilities } from "@velmora/shared/types/workspace.ts";
import { type CapabilityChange, diffCapabilities } from "@velmora/shared/utils/capabilities/capability-diff.ts";
import type { Store } from "jotai/vanilla";
import { toast } from "sonner";
import { withCatalogTexts } from "../../rules/skill-texts.ts";
import { capabilitiesVersionAtom, workspaceFilesVersionAtom } from "../../state/files.ts";
import { skillNamesAtom } from "../../state/skill-names.ts";

const CAPABILITY_CHANGE_LABELS: Record<CapabilityChange["type"], string> = {
  mcp_added: "MCP 服务器已添加",
  mcp_removed: "MCP 服务器已移除",
  mcp_enabled: "MCP 服务器已启用",
  mcp_disabled: "MCP 服务器已停用",
  skill_added: "技能已添加",
  skill_removed: "技能已移除",
  skill_enabled: "技能已启用",
  skill_disabled: "技能已停用",
};

const SINGLE_NOTICES = 3;

export interface CapabilityNotice {
  kind: "success" | "info";
  text: string;
}

/** A few changes are shown separately, and many are combined. */
export function describeCapabilityChanges(changes: CapabilityChange[]): CapabilityNotice[] {
  if (changes.length <= SINGLE_NOTICES) {
    return changes.map(({ type, name }) => ({
      kind: /_(added|enabled)$/.test(type) ? "success" : "info",
      text: `${CAPABILITY_CHANGE_LABELS[type]}: ${name}`,
    }));
  }
  const servers = changes.filter((change) => change.type.startsWith("mcp_")).length;
  const skills = changes.length - servers;
  const parts = [servers > 0 && `${servers} 个 MCP 服务器`, skills > 0 && `${skills} 个技能`].filter(Boolean);
  return [{ kind: "info", text: `项目配置已更新：${parts.join("、")}` }];
}

export function followCapabilities(store: Store, slug: string | undefined): () => void {
  // The last known state. Null if there is nothing to compare with yet. In that case, no notice is shown.
  let view: WorkspaceCapabilities | null = null;
  let isFollowing = true;
  const read = async (tell: boolean) => {
    if (!slug) return;
    try {
      const next = await pageBridge.getWorkspaceCapabilities(slug);
      if (!isFollowing) return;
      const changes = tell && view ? diffCapabilities(view, next) : [];
      view = next;
      const skills = [...next.skills, ...(next.librarySkills ?? [])];
      const named = skills.map((skill) => [skill.slug, withCatalogTexts(skill).name] as const);
      store.set(skillNamesAtom, (names) => new Map([...names, ...named]));
      for (const { kind, text } of describeCapabilityChanges(changes)) toast[kind](text);
    } catch (error) {
      console.error("[AgentSettings] 读取项目能力失败:", error);
    }
  };
  void read(false);
  const unsubscribers = [
    pageBridge.onCapabilitiesChanged(() => {
      store.set(capabilitiesVersionAtom, (version) => version + 1);
      void read(true);
    }),
    pageBridge.onWorkspaceFilesChanged(() => store.set(workspaceFilesVersionAtom, (version) => version + 1)),
  ];
  return () => {
    isFollowing = false;
    for (const unsubscribe of unsubscribers) unsubscribe();
  };
}
