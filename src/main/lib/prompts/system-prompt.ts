// Builds the system prompt of a run from sections in a fixed order, each with its condition. It is built for every run.
// If nothing has changed, it must be the same byte for byte, since otherwise the provider can't use its cache and the
// person pays for the whole prompt again. So nothing in it may depend on the time.
import { AGENT_RUNTIME_LABEL } from "@velmora/shared/config/agent-runtime.ts";
import { DEFAULT_USER_NAME } from "@velmora/shared/types/user-profile.ts";
import { defaultDependencies } from "./default-dependencies.ts";
import type { PromptBuilderDependencies, SystemPromptContext } from "./prompt-contracts.ts";
import { MANAGED_BROWSER } from "./sections/browser.ts";
import { COMPUTER_USE, COMPUTER_USE_ELSEWHERE, COMPUTER_USE_OFF } from "./sections/computer-use.ts";
import {
  AUTONOMY,
  interactionRules,
  REPLY_STYLE,
  SEEN_PICTURES,
  toolUsage,
  UNSEEN_PICTURES,
} from "./sections/conduct.ts";
import { collaboration, DELEGATION_STRATEGY, WORKFLOW } from "./sections/delegation.ts";
import { knowledgeManagement, type WorkPlace } from "./sections/knowledge.ts";
import {
  agentRuntime,
  childModel,
  FROM_TASK,
  identity,
  legacyInstructions,
  officeRuntime,
  planFilePlace,
  planMode,
  teamAgent,
} from "./sections/run.ts";
import { type SkillLibrary, skillLibrary } from "./sections/skill-library.ts";
import { specialistRole } from "./sections/specialist.ts";
import {
  cloudProject,
  externalWorkspace,
  localWorkspace,
  managedWorkspace,
  sessionFolders,
} from "./sections/workspace.ts";
import { buildWorkspacePromptPaths, type WorkspacePromptPaths } from "./workspace-prompt-paths.ts";

interface Facts extends SystemPromptContext {
  userName: string;
  /** The session's workspace, if it has one. */
  workspace?: { name: string; paths: WorkspacePromptPaths };
  isLocalWorkspace: boolean;
  workPlace: WorkPlace;
  isPlanning: boolean;
  planDir: string;
  library: SkillLibrary;
  /** True if the run can delegate work to child sessions. */
  delegates: boolean;
  /** True for the main agent if a person is there. Only then can it manage specialists, skills and scheduled tasks. */
  isChief: boolean;
}

/** A section without text is left out. */
type Section = readonly [
  heading: string | ((facts: Facts) => string),
  text: (facts: Facts) => string | false | undefined,
];

const SECTIONS: readonly Section[] = [
  ["## 内置办公运行环境", ({ bundledOfficePythonPath: path }) => path && officeRuntime(path)],
  [
    ({ specialist }) => (specialist ? "# Velmora 专员" : "# Velmora Agent"),
    (facts) => identity(facts.specialist?.name),
  ],
  [
    ({ specialist }) => `## 你在本会话中的身份：${specialist?.name}`,
    ({ specialist, teamAgent }) => specialist && !teamAgent && specialistRole(specialist),
  ],
  ["## Team Agent 普通对话", (facts) => facts.teamAgent && teamAgent(facts.teamAgent)],
  [`## ${AGENT_RUNTIME_LABEL} Runtime`, agentRuntime],
  ["## 工具使用指南", (facts) => toolUsage(facts.delegates)],
  ["## 子 Agent 委派策略", (facts) => facts.delegates && DELEGATION_STRATEGY],
  ["## 工作流（Workflow）", (facts) => facts.workflowAvailable && WORKFLOW],
  ["## 用户信息", (facts) => `- 用户名: ${facts.userName}`],
  ["## Velmora协作会话", (facts) => facts.delegates && collaboration(facts.isChief && !facts.teamAgent)],
  [
    "## 工作区",
    ({ workspace, externalWorkspacePath: path }) => workspace && path && externalWorkspace(workspace.name, path),
  ],
  [
    "## 当前项目",
    ({ workspace, externalWorkspacePath: path, projectContext }) =>
      workspace && path && projectContext && cloudProject(projectContext),
  ],
  [
    "## 项目",
    ({ workspace, externalWorkspacePath, isLocalWorkspace, specialist, library }) => {
      if (!workspace || externalWorkspacePath) return undefined;
      const describe = isLocalWorkspace ? localWorkspace : managedWorkspace;
      return describe(workspace.name, workspace.paths, specialist ? undefined : library);
    },
  ],
  ["## 技能库", (facts) => !facts.teamAgent && !facts.specialist && skillLibrary(facts.library)],
  ["## 自主执行与澄清", () => AUTONOMY],
  [
    "## Legacy 项目指令迁移任务",
    ({ legacyProjectInstructions = [], isPlanning }) => {
      const legacy = legacyProjectInstructions.filter(({ kind }) => kind === "claude");
      return legacy.length > 0 && legacyInstructions(legacy, isPlanning);
    },
  ],
  ["## 文档输出与知识管理", (facts) => !facts.isLocalWorkspace && knowledgeManagement(facts.workPlace)],
  [
    "## 交互规范",
    ({ isLocalWorkspace, workPlace, specialist, isChief, automationAvailable }) =>
      interactionRules(isLocalWorkspace, workPlace, {
        specialist: specialist?.name,
        makesAutomations: isChief && automationAvailable,
      }),
  ],
  ["## 回复与表达", () => REPLY_STYLE],
  ["## 内置浏览器", () => MANAGED_BROWSER],
  [
    "## 电脑操作",
    ({ computerUseEnabled, isChief }) =>
      computerUseEnabled ? COMPUTER_USE : isChief ? COMPUTER_USE_OFF : COMPUTER_USE_ELSEWHERE,
  ],
];

/**
 * Sections that people often change during a session, or that are different in a fork. Each is a part of its own,
 * because the agent loop tells the model only the parts that have changed. The sections above are one part together.
 */
const CHANGING = {
  session_folders: [
    [
      "## 会话目录",
      ({ workspace, externalWorkspacePath, isLocalWorkspace }) =>
        workspace && !externalWorkspacePath && !isLocalWorkspace && sessionFolders(workspace.paths),
    ],
  ],
  scheduled_task: [
    ["## 本工作的定时任务", ({ isFromTask, automationAvailable }) => isFromTask && automationAvailable && FROM_TASK],
  ],
  pictures: [["## 看图片", ({ isBlind }) => (isBlind ? UNSEEN_PICTURES : SEEN_PICTURES)]],
  child_model: [["## 派生子会话的模型", (facts) => facts.delegates && childModel(facts.currentModelId?.trim())]],
} satisfies Record<string, readonly Section[]>;

/** This one may even change during a run. */
const PLAN_MODE = {
  planning: [["## 计划模式", (facts) => planMode(facts.planDir, facts.isUnattended)]],
  free: [["## 计划模式文件路径", (facts) => planFilePlace(facts.planDir)]],
} satisfies Record<string, readonly Section[]>;

export function buildSystemPrompt(
  context: SystemPromptContext,
  dependencies: PromptBuilderDependencies = defaultDependencies,
): { prompt: string; sections: Record<string, string>; planModeSections: Record<keyof typeof PLAN_MODE, string> } {
  const facts = gatherFacts(context, dependencies);
  const changing = Object.entries(CHANGING).map(([name, sections]) => [name, writeSections(sections, facts)]);
  const planModeSections = {
    planning: writeSections(PLAN_MODE.planning, facts),
    free: writeSections(PLAN_MODE.free, facts),
  };
  return {
    prompt: writeSections(SECTIONS, facts),
    sections: {
      ...Object.fromEntries(changing.filter(([, text]) => text)),
      plan_mode: planModeSections[facts.isPlanning ? "planning" : "free"],
    },
    planModeSections,
  };
}

function writeSections(sections: readonly Section[], facts: Facts): string {
  return sections
    .map(([heading, text]) => [heading, text(facts)] as const)
    .filter(([, text]) => text)
    .map(([heading, text]) => `${typeof heading === "string" ? heading : heading(facts)}\n\n${text}`)
    .join("\n\n");
}

function gatherFacts(context: SystemPromptContext, dependencies: PromptBuilderDependencies): Facts {
  const { workspaceName, workspaceSlug, sessionId, agentCwd } = context;
  const paths = workspaceSlug ? buildWorkspacePromptPaths(workspaceSlug, sessionId, agentCwd, dependencies) : undefined;
  const delegates = Boolean(context.collaborationAvailable);
  const isChief = !context.specialist && !context.isUnattended;
  return {
    ...context,
    userName: dependencies.getUserProfile().userName || DEFAULT_USER_NAME,
    workspace: workspaceName && paths ? { name: workspaceName, paths } : undefined,
    isLocalWorkspace: paths?.isLocalWorkspace ?? false,
    workPlace: !paths ? "outside" : paths.worksInFiles ? "workspace" : "session",
    delegates,
    isChief,
    isPlanning: context.permissionMode === "plan",
    planDir: `${paths?.sessionContextDir ?? ".context"}/plan/`,
    library: { folder: dependencies.getSkillLibrarySkillsDir(), hasTools: delegates && isChief },
  };
}
