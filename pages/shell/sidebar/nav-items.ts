// The pages in the sidebar's menu, in order.
import { AlarmClock, Blocks, Bot, type LucideIcon, MessageSquareText, Plug, Workflow } from "lucide-react";
import type { SidebarSection } from "../../state/navigation.ts";

interface NavItem {
  section: SidebarSection;
  label: string;
  icon: LucideIcon;
  /** The id with which the guide finds the item. */
  companion?: string;
}

export const NAV_ITEMS: readonly NavItem[] = [
  { section: "work", label: "工作", icon: MessageSquareText },
  { section: "agents", label: "智能体", icon: Bot, companion: "nav-agents" },
  { section: "workflows", label: "工作流", icon: Workflow, companion: "nav-workflows" },
  { section: "automations", label: "定时任务", icon: AlarmClock, companion: "nav-automations" },
  { section: "mcp", label: "MCP", icon: Plug, companion: "nav-mcp" },
  { section: "tools", label: "技能与应用", icon: Blocks, companion: "nav-skills" },
];
