// The tools that the program itself gives to a run. Each family is one row below.
import { VISION_RELAY_RUN_MODEL } from "@velmora/shared/config/vision-relay.ts";
import type { CustomToolDefinition } from "@velmora/shared/types/agent-runtime.ts";
import type { Automations } from "../automations/automations.ts";
import type { ManagedBrowser } from "../browser/managed-browser.ts";
import type { ComputerUse } from "../computer-use/computer-use.ts";
import type { Delegations } from "../delegation/delegations.ts";
import type { BuiltinToolContext, BuiltinTools } from "../run/run-tool-context.ts";
import { letOthersFirst } from "../storage/with-pauses.ts";
import type { Workflows } from "../workflow/workflows.ts";
import { isBuiltinMcpUserEnabled } from "./builtin-server-switches.ts";
import { withShownPictures } from "./shown-pictures.ts";

/** The services that tools use. They are created at start. */
export interface RunToolServices {
  automations: Automations;
  browser: ManagedBrowser;
  computerUse: ComputerUse;
  delegations: Delegations;
  workflows: Workflows;
}

interface Family {
  family: string;
  isWanted(context: BuiltinToolContext): boolean;
  /** Imports the family's code, so that it isn't loaded at start. */
  build(context: BuiltinToolContext, services: RunToolServices): Promise<CustomToolDefinition[]>;
  /**
   * The log text if building the tools fails. The run then goes on without this family. If it is absent, the run fails.
   */
  failure?: string;
}

const FAMILIES: readonly Family[] = [
  {
    family: "web",
    isWanted: ({ officialCloud }) => officialCloud !== undefined,
    build: async ({ officialCloud }) => (await import("./web-tools.ts")).buildWebTools(officialCloud!),
    failure: "注入 WebSearch/WebFetch 工具失败",
  },
  {
    family: "automation",
    isWanted: isOn("automation"),
    build: async (context, { automations }) =>
      (await import("../automations/automation-tools.ts")).buildAutomationTools(context, automations),
    failure: "注入 automation 工具失败",
  },
  {
    family: "collaboration",
    isWanted: (context) =>
      isOn("collaboration")(context) && Boolean(context.workspaceId) && context.triggeredBy !== "delegation",
    build: async (context, { delegations }) =>
      (await import("../delegation/collaboration-tools.ts")).buildPiCollaborationTools({
        ...context,
        delegations,
      }),
    failure: "注入 collaboration 工具失败",
  },
  {
    family: "workflow",
    isWanted: () => true,
    build: async (context, { workflows }) =>
      (await import("../workflow/workflow-tools.ts")).buildPiWorkflowTools(context, workflows),
  },
  {
    family: "vision-relay",
    isWanted: (context) => context.modelId?.trim().toLowerCase() === VISION_RELAY_RUN_MODEL && isAttended(context),
    build: async (context) => (await import("./vision-relay.ts")).buildVisionRelayTools(context),
    failure: "注入视觉助手失败",
  },
  {
    family: "velmora-video",
    isWanted: isPaidMediaOn("velmora-video"),
    build: async (context) =>
      (await import("./video-tools.ts")).buildPiVelmoraVideoTools({ ...context, ...context.officialCloud! }),
  },
  {
    family: "velmora-image",
    isWanted: isPaidMediaOn("velmora-image"),
    build: async (context) =>
      (await import("./image-tools.ts")).buildPiVelmoraImageTools({ ...context, ...context.officialCloud! }),
    failure: "注入Velmora文生图失败",
  },
  {
    family: "computer-use",
    isWanted: (context) => isOn("computer-use")(context) && isAttended(context),
    build: async (context, { computerUse }) =>
      (await import("../computer-use/computer-tools.ts")).buildPiComputerUseTools(await computerUse.load(), context),
    failure: "注入电脑操作工具失败",
  },
  {
    family: "browser",
    isWanted: () => true,
    build: async (context, { browser }) =>
      (await import("../browser/browser-tools.ts")).buildBrowserTools(context, browser),
    failure: "注入内置浏览器工具失败",
  },
];

export function createRunTools(services: RunToolServices) {
  return async (context: BuiltinToolContext): Promise<BuiltinTools> => {
    const built = new Map<string, CustomToolDefinition[] | undefined>();
    for (const row of FAMILIES) {
      built.set(row.family, await buildFamily(row, context, services));
      // Lets other work run in between, since the first run has to load the tools' code and many runs may begin at
      // once.
      await letOthersFirst();
    }
    return {
      tools: withShownPictures([...built.values()].flatMap((tools) => tools ?? [])),
      // Also true if building the tools has failed, since the person has switched them on.
      collaborationAvailable: built.get("collaboration") !== undefined,
      workflowAvailable: Boolean(built.get("workflow")?.length),
    };
  };
}

/** Undefined if the run shouldn't have the family. */
async function buildFamily(
  { isWanted, build, failure }: Family,
  context: BuiltinToolContext,
  services: RunToolServices,
) {
  if (!isWanted(context)) return undefined;
  try {
    return await build(context, services);
  } catch (error) {
    if (!failure) throw error;
    console.error(`[Pi 桥接] ${failure}:`, error);
    return [];
  }
}

function isOn(id: string) {
  return ({ builtinMcpOverrides }: BuiltinToolContext) => isBuiltinMcpUserEnabled(id, builtinMcpOverrides);
}

function isPaidMediaOn(id: string) {
  return (context: BuiltinToolContext) =>
    isOn(id)(context) && isAttended(context) && context.officialCloud !== undefined;
}

/** True if a person has started the run and can watch it. */
function isAttended({ triggeredBy }: BuiltinToolContext): boolean {
  return triggeredBy === undefined || triggeredBy === "user";
}
