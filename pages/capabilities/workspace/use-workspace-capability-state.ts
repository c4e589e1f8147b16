// Loads the skills and MCP servers of the current workspace, and provides the actions of the page. If an action fails,
// an error is shown and nothing changes.
import type { SkillMeta } from "@velmora/shared/types/skill.ts";
import { useAtomValue, useSetAtom } from "jotai";
import { useCallback, useState } from "react";
import { toast } from "sonner";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { currentWorkspaceAtom } from "../../state/sessions.ts";
import { capabilitiesChangedAtom, useLiveLoad } from "../../state/use-load.ts";
import { showTitledFailure } from "../../ui/failures.ts";
import type { McpSet } from "../mcp/mcp-entries.ts";
import {
  changeWorkspaceMcpServer,
  type McpEntryChange,
  readWorkspaceMcpServers,
  switchBuiltinMcpServer,
} from "../mcp/workspace-mcp.ts";

export type WorkspaceCapabilityState = ReturnType<typeof useWorkspaceCapabilityState>;

type WorkspaceData = Awaited<ReturnType<typeof loadWorkspace>>;

export function useWorkspaceCapabilityState() {
  const workspace = useAtomValue(currentWorkspaceAtom);
  const workspaceSlug = workspace?.slug ?? "";
  const announce = useSetAtom(capabilitiesChangedAtom);
  const [updatingSkill, setUpdatingSkill] = useState<string>();
  const [edited, setEdited] = useState<{ workspaceSlug: string; slug: string }>();
  const load = useCallback(async () => (workspaceSlug ? loadWorkspace(workspaceSlug) : undefined), [workspaceSlug]);
  const { data, failure, loading, update } = useLiveLoad(load, (error) =>
    console.error("[Agent 技能] 加载项目配置失败:", error),
  );

  /** `request` returns the change to the lists. Resolves to true if it succeeded. */
  const act = async (
    failure: string,
    request: () => Promise<(old: WorkspaceData) => Partial<WorkspaceData>>,
    reason = "",
  ) => {
    try {
      const change = await request();
      update((old) => old && { ...old, ...change(old) });
      announce();
      return true;
    } catch (error) {
      showTitledFailure(`[Agent 技能] ${failure}:`, error, failure, reason);
      return false;
    }
  };
  const changeSkill = (slug: string, change: (skill: SkillMeta) => SkillMeta | []) => (old: WorkspaceData) => ({
    skills: old.skills.flatMap((skill) => (skill.slug === slug ? change(skill) : skill)),
  });
  const changeServer = (failure: string, name: string, change: McpEntryChange) =>
    act(failure, async () => {
      const mcpServers = await changeWorkspaceMcpServer(workspaceSlug, name, change);
      return () => ({ mcpServers });
    });

  return {
    workspace,
    workspaceSlug,
    loading,
    /** False until the first load of this workspace has finished. */
    isLoaded: data !== undefined || !loading,
    /** The error message if nothing could be loaded. */
    problem: !data && failure ? getIpcErrorMessage(failure, "请稍后再试") : undefined,
    skills: data?.skills ?? [],
    librarySkills: data?.capabilities.librarySkills ?? [],
    skillsDir: data?.skillsDir ?? "",
    mcpServers: data?.mcpServers ?? {},
    /** The error message if the workspace's servers couldn't be loaded. */
    mcpProblem: data?.mcpProblem,
    builtinMcpServers: data?.capabilities.builtinMcpServers ?? [],
    memory: data?.capabilities.memory,
    updatingSkill,

    toggleSkill: (slug: string, enabled: boolean) =>
      act("切换技能状态失败", async () => {
        await pageBridge.toggleWorkspaceSkill(workspaceSlug, slug, enabled);
        return changeSkill(slug, (skill) => ({ ...skill, enabled }));
      }),
    deleteSkill: (slug: string, name: string) =>
      act("删除技能失败", async () => {
        await pageBridge.deleteWorkspaceSkill(workspaceSlug, slug);
        toast.success(`已删除技能：${name}`);
        return changeSkill(slug, () => []);
      }),
    /** The skill whose update would overwrite changes made in the workspace. The person has to confirm this first. */
    editedSkill: edited?.workspaceSlug === workspaceSlug ? edited.slug : undefined,
    keepEditedSkill: () => setEdited(undefined),
    async updateSkill(slug: string, replacesEdits?: boolean) {
      if (!workspaceSlug || updatingSkill) return;
      setUpdatingSkill(slug);
      const request = async () => {
        const updated = await pageBridge.updateSkillFromSource(workspaceSlug, slug, replacesEdits);
        setEdited(updated ? undefined : { workspaceSlug, slug });
        if (!updated) return () => ({});
        toast.success(`已同步更新技能：${updated.name}`);
        return changeSkill(slug, () => updated);
      };
      await act("更新技能失败", request, "未知错误");
      setUpdatingSkill(undefined);
    },
    toggleMcp: (name: string, enabled: boolean) =>
      changeServer("切换 MCP 状态失败", name, (entry) => entry && { ...entry, enabled }),
    async deleteMcp(name: string) {
      const isDone = await changeServer("删除 MCP 服务器失败", name, (entry) => (entry?.isBuiltin ? entry : undefined));
      if (isDone) toast.success(`已删除 MCP 服务器：${name}`);
    },
    toggleBuiltinMcp: (id: string, enabled: boolean) =>
      act("切换内置 MCP 状态失败", async () => {
        const capabilities = await switchBuiltinMcpServer(workspaceSlug, id, enabled);
        toast.success(enabled ? "已启用内置 MCP" : "已关闭内置 MCP");
        return () => ({ capabilities });
      }),
  };
}

async function loadWorkspace(slug: string) {
  const [mcp, skills, skillsDir, capabilities] = await Promise.all([
    loadServers(slug),
    pageBridge.getWorkspaceSkills(slug),
    pageBridge.getWorkspaceSkillsDir(slug),
    pageBridge.getWorkspaceCapabilities(slug),
  ]);
  return { ...mcp, skills, skillsDir, capabilities };
}

/** If the configuration of the servers can't be read, skills and memory are still shown. */
async function loadServers(slug: string): Promise<{ mcpServers: McpSet; mcpProblem?: string }> {
  try {
    return { mcpServers: await readWorkspaceMcpServers(slug) };
  } catch (error) {
    return { mcpServers: {}, mcpProblem: getIpcErrorMessage(error, "mcp.json 没能读取") };
  }
}
