// The page for everything that a workspace provides to its sessions: skills, MCP servers and memory.

import { useAtom, useSetAtom } from "jotai";
import { ArrowLeft, Download, FileWarning, FolderOpen, Plus, WandSparkles } from "lucide-react";
import { startTransition, useState } from "react";
import { toast } from "sonner";
import { mainViewAtom, skillsTabAtom } from "../../state/navigation.ts";
import { Button } from "../../ui/button.tsx";
import { EmptyState } from "../../ui/empty-state.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { PageFrame, PageHeader, SearchBox } from "../../ui/page-frame.tsx";
import { Spinner } from "../../ui/spinner.tsx";
import { Tabs, TabsContent, TabsList, TabsTrigger } from "../../ui/tabs.tsx";
import { Tooltip } from "../../ui/tooltip.tsx";
import { useBusy } from "../../ui/use-busy.ts";
import { COMPUTER_USE_ID } from "../mcp/builtin-mcp-details-sheet.tsx";
import { WorkspaceMemoryPanel } from "../memory/workspace-memory-panel.tsx";
import { LoadingLine, Reloading } from "../parts/states.tsx";
import { toQuery } from "../parts/texts.ts";
import { buildSkillGroupingPrompt } from "../skills/skill-groups.ts";
import { startPreparedSessionAtom } from "../start-session.ts";
import { useWorkspaceCapabilityState, type WorkspaceCapabilityState } from "./use-workspace-capability-state.ts";
import { type WorkspaceLayer, WorkspaceLayers } from "./workspace-layers.tsx";
import { countMcpServers, WorkspaceMcpList } from "./workspace-mcp-list.tsx";
import { WorkspaceSkillList } from "./workspace-skill-list.tsx";
import { WorkspaceSwitcher } from "./workspace-switcher.tsx";

const LOADING = "正在读取…";

const TABS = {
  skills: {
    label: "技能",
    placeholder: "搜索技能...",
    count: ({ skills, librarySkills }: WorkspaceCapabilityState) => skills.length + librarySkills.length,
  },
  mcp: { label: "MCP", placeholder: "搜索 MCP 服务器...", count: countMcpServers },
  memory: {
    label: "记忆",
    placeholder: "搜索记忆文件...",
    count: ({ memory }: WorkspaceCapabilityState) =>
      memory
        ? Number(memory.claudeMd.exists) + Number(memory.secondFile?.exists ?? false) + memory.autoMemory.fileCount
        : 0,
  },
};

export default function WorkspaceCapabilitiesPage() {
  const capabilities = useWorkspaceCapabilityState();
  const { workspace, workspaceSlug } = capabilities;
  const [tab, setTab] = useAtom(skillsTabAtom);
  const setMainView = useSetAtom(mainViewAtom);
  const [search, setSearch] = useState("");
  const [layer, setLayer] = useLayerOfWorkspace(capabilities);

  if (!workspace) {
    const hint = "请先选择或创建一个项目，再来管理它的技能与 MCP。";
    return <EmptyState icon={<FolderOpen />} title="未选择项目" hint={hint} />;
  }
  const back = (
    <IconButton
      icon={ArrowLeft}
      label="返回技能与应用"
      className="-ml-1.5 self-start"
      onClick={() => setMainView("agent-skills")}
    />
  );
  const toggleBuiltin = (id: string, enabled: boolean) =>
    id === COMPUTER_USE_ID && enabled ? setLayer({ kind: "computer-use" }) : capabilities.toggleBuiltinMcp(id, enabled);
  const query = toQuery(search);
  return (
    <PageFrame>
      <PageHeader title="项目技能与 MCP" subtitle="管理当前项目的技能、MCP 和记忆。" before={back}>
        <WorkspaceSwitcher current={workspace} />
      </PageHeader>
      <Tabs value={tab} onValueChange={(next) => setTab(next as typeof tab)} className="flex flex-col gap-5">
        <div className="flex flex-wrap items-center gap-2">
          <TabsList>
            {Object.entries(TABS).map(([value, { label, count }]) => (
              <TabsTrigger key={value} value={value}>
                {label} <span className="text-ink-soft text-xs">{count(capabilities)}</span>
              </TabsTrigger>
            ))}
          </TabsList>
          <ListSearch placeholder={TABS[tab].placeholder} onSearch={setSearch} />
          {tab === "skills" && (
            <SkillActions capabilities={capabilities} onImport={() => setLayer({ kind: "import" })} />
          )}
          {tab === "mcp" && (
            <Button size="sm" disabled={Boolean(capabilities.mcpProblem)} onClick={() => setLayer({ kind: "server" })}>
              <Plus />
              添加服务器
            </Button>
          )}
        </div>
        <TabsContent value={tab} tabIndex={-1}>
          {tab === "memory" ? (
            <WorkspaceMemoryPanel workspaceSlug={workspaceSlug} search={search} />
          ) : !capabilities.isLoaded ? (
            <LoadingLine>{LOADING}</LoadingLine>
          ) : capabilities.problem ? (
            <EmptyState icon={<FileWarning />} title="技能与 MCP 没能读取" hint={capabilities.problem} />
          ) : (
            <Reloading loading={capabilities.loading} text={LOADING}>
              {tab === "skills" ? (
                <WorkspaceSkillList
                  capabilities={capabilities}
                  query={query}
                  onOpen={(slug) => setLayer({ kind: "skill", slug })}
                />
              ) : (
                <WorkspaceMcpList
                  capabilities={capabilities}
                  query={query}
                  onOpen={(server) => setLayer({ kind: "server", server })}
                  onRequestDelete={(name) => setLayer({ kind: "delete-server", name })}
                  onOpenBuiltin={(id) => setLayer({ kind: "builtin", id })}
                  onToggleBuiltin={toggleBuiltin}
                />
              )}
            </Reloading>
          )}
        </TabsContent>
      </Tabs>
      <WorkspaceLayers layer={layer} capabilities={capabilities} onClose={() => setLayer(undefined)} />
    </PageFrame>
  );
}

/**
 * The open sheet or dialog. It closes when another workspace is selected. The sheet of a skill also closes when the
 * skill is deleted.
 */
function useLayerOfWorkspace({ workspaceSlug, skills }: WorkspaceCapabilityState) {
  const [open, setOpen] = useState<WorkspaceLayer & { workspaceSlug: string }>();
  const isGone = open?.kind === "skill" && !skills.some(({ slug }) => slug === open.slug);
  if (open && (open.workspaceSlug !== workspaceSlug || isGone)) setOpen(undefined);
  return [open, (layer: WorkspaceLayer | undefined) => setOpen(layer && { ...layer, workspaceSlug })] as const;
}

/** Keeps the text in its own state, so that typing stays fast even if the lists are long. */
function ListSearch({ placeholder, onSearch }: { placeholder: string; onSearch: (text: string) => void }) {
  const [text, setText] = useState("");
  const change = (next: string) => {
    setText(next);
    startTransition(() => onSearch(next));
  };
  return (
    <SearchBox
      aria-label={placeholder}
      placeholder={placeholder}
      className="min-w-32 flex-1"
      value={text}
      onChange={change}
    />
  );
}

function SkillActions({ capabilities, onImport }: { capabilities: WorkspaceCapabilityState; onImport: () => void }) {
  const { workspace, skillsDir, skills } = capabilities;
  const startSession = useSetAtom(startPreparedSessionAtom);
  const [creating, run] = useBusy();
  const group = async () => {
    if (!skillsDir) return toast.error("找不到当前项目的技能目录");
    const message = buildSkillGroupingPrompt({ workspaceName: workspace?.name ?? "", skillsDir, skills });
    await startSession(message, "已创建技能分类整理工作");
  };
  return (
    <div className="flex gap-2">
      <Tooltip content="新建一项工作，让Velmora读过每项技能后补上分类">
        <Button variant="outline" size="sm" disabled={creating || skills.length === 0} onClick={() => run(group)}>
          {creating ? <Spinner /> : <WandSparkles />}
          AI 分类
        </Button>
      </Tooltip>
      <Button variant="outline" size="sm" onClick={onImport}>
        <Download />
        导入
      </Button>
    </div>
  );
}
