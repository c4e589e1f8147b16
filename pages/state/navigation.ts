// The visible page of the window, and the open dialogs. The pages have no URLs.
import type { ReportContext } from "@velmora/shared/types/issue-report.ts";
import { atom } from "jotai";
import { automationEditorAtom, CLOSED_AUTOMATION_EDITOR, isAutomationEditorOpenAtom } from "./automations.ts";
import { activeTabAtom } from "./tabs.ts";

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
/** The selected tab on the page with a workspace's skills, MCP servers and memory. */
export const skillsTabAtom = atom<"skills" | "mcp" | "memory">("skills");

/** The selected section of the sidebar. It can also be set to a main view, which is then shown. */
export const sidebarSectionAtom = atom(
  (get): SidebarSection => {
    const view = get(mainViewAtom);
    const section = (Object.keys(VIEW_OF_SECTION) as SidebarSection[]).find((key) => VIEW_OF_SECTION[key] === view);
    return section ?? "work";
  },
  (_get, set, section: SidebarSection | MainView) => {
    if (section === "mcp") set(skillsTabAtom, "mcp");
    // Otherwise the editor of a task would still cover the sessions.
    if (section === "work") set(automationEditorAtom, CLOSED_AUTOMATION_EDITOR);
    set(mainViewAtom, section in VIEW_OF_SECTION ? VIEW_OF_SECTION[section as SidebarSection] : (section as MainView));
  },
);

/** Whether the session list shows the archived sessions. */
export const showArchivedSessionsAtom = atom(false);
/** The open drawer next to the session. */
export const sideDrawerAtom = atom<"questions" | null>(null);
/** Whether the frame is mounted, so that other components can offer its features. */
export const personalShellMountedAtom = atom(false);

export const commandPaletteOpenAtom = atom(false);
export const accountPopoverOpenAtom = atom(false);

export type AccountSection = "recharge" | "bills" | "growth" | "identity";

/** The section of the account dialog, or null while it is closed. */
export const accountDialogSectionAtom = atom<AccountSection | null>(null);

/** The details of the failure to report. The report dialog is open while this isn't null. */
export const issueReportRequestAtom = atom<ReportContext | null>(null);

export const preferencesOpenAtom = atom(false);
/** The section that was requested when opening the preferences. */
export const preferencesSectionAtom = atom("channels");
/** The visible page, or null for the tiles. */
export const preferencesPageAtom = atom<string | null>(null);

/** The session whose conversation is visible, or null if another page, a file or the preferences cover it. */
export const sessionInSightAtom = atom((get) => {
  const isCovered =
    get(mainViewAtom) !== "conversations" || get(isAutomationEditorOpenAtom) || get(preferencesOpenAtom);
  const tab = get(activeTabAtom);
  return !isCovered && tab?.type === "agent" ? tab.sessionId : null;
});

/** Opens the preferences with the tiles or with a page. */
export const openPreferencesAtom = atom(null, (_get, set, section: string = "general", page: string | null = null) => {
  set(preferencesSectionAtom, section);
  set(preferencesPageAtom, page);
  set(preferencesOpenAtom, true);
});
