// Which large screen fills the window, and which dialogs are open. There are no addresses: this is the state itself.
import type { ReportContext } from "@velmora/shared/types/issue-report.ts";
import { atom } from "jotai";
import { automationEditorAtom, CLOSED_AUTOMATION_EDITOR } from "./automations.ts";

export type MainView =
  "conversations" | "personal-agents" | "workspace-skills" | "workflows" | "automations" | "agent-skills";

export type SidebarSection = "work" | "agents" | "workflows" | "automations" | "mcp" | "tools";

export const VIEW_OF_SECTION: Record<SidebarSection, MainView> = {
  work: "conversations",
  agents: "personal-agents",
  workflows: "workflows",
  automations: "automations",
  mcp: "workspace-skills",
  tools: "agent-skills",
};

export const SECTION_LABELS: Record<SidebarSection, string> = {
  work: "工作",
  workflows: "工作流",
  automations: "定时任务",
  agents: "智能体",
  mcp: "MCP 连接",
  tools: "技能与应用",
};

export const mainViewAtom = atom<MainView>("conversations");
/** The tab that the page of a workspace's abilities shows. */
export const skillsTabAtom = atom<"skills" | "mcp" | "memory">("skills");

/** The coarser view of the sidebar. It takes a main view too, and passes it on. */
export const sidebarSectionAtom = atom(
  (get): SidebarSection => {
    const view = get(mainViewAtom);
    const section = (Object.keys(VIEW_OF_SECTION) as SidebarSection[]).find((key) => VIEW_OF_SECTION[key] === view);
    return section ?? "work";
  },
  (_get, set, section: SidebarSection | MainView) => {
    if (section === "mcp") set(skillsTabAtom, "mcp");
    // A task's page would go on covering the sessions.
    if (section === "work") set(automationEditorAtom, CLOSED_AUTOMATION_EDITOR);
    set(mainViewAtom, section in VIEW_OF_SECTION ? VIEW_OF_SECTION[section as SidebarSection] : (section as MainView));
  },
);

/** The session list shows the archived sessions. */
export const showArchivedSessionsAtom = atom(false);
/** The drawer beside the session. */
export const sideDrawerAtom = atom<"questions" | null>(null);
/** True while the frame stands, so that others can offer what it holds. */
export const personalShellMountedAtom = atom(false);

export const commandPaletteOpenAtom = atom(false);
export const accountPopoverOpenAtom = atom(false);

export type AccountSection = "recharge" | "bills" | "growth" | "identity";

/** What the account dialog shows; null while it is closed. */
export const accountDialogSectionAtom = atom<AccountSection | null>(null);

/** The report dialog is open while this holds what is known of the failure. */
export const issueReportRequestAtom = atom<ReportContext | null>(null);

export const preferencesOpenAtom = atom(false);
/** What the opener asked for. */
export const preferencesSectionAtom = atom("channels");
/** The page shown; null for the tiles. */
export const preferencesPageAtom = atom<string | null>(null);

/** Opens the preferences: at their tiles, or at a page. */
export const openPreferencesAtom = atom(null, (_get, set, section: string = "general", page: string | null = null) => {
  set(preferencesSectionAtom, section);
  set(preferencesPageAtom, page);
  set(preferencesOpenAtom, true);
});
