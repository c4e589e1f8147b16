import type { SDKMessage } from "../types/agent-message.ts";

/**
 * How a result begins when an MCP server reports that its tool has failed. The agent loop itself takes such a call for
 * a success.
 */
export const MCP_FAILURE = "MCP tool returned isError=true.";

/**
 * What the result says of a call that the person or plan mode has refused or sent back, that has to be repeated, that
 * waits for the person, or that ended because its run was stopped, paused or cut off. For the agent this is an error,
 * but nothing has failed.
 */
export const HALTED = {
  refused: "用户拒绝了此操作",
  /** How every refusal of plan mode begins. */
  planMode: "计划模式下",
  planRefused: "用户拒绝了计划",
  planSentBack: "用户没有批准计划，要求修改",
  /** The agent gets the instructions of a folder first, and repeats the call. */
  needsInstructions: "Velmora正在为该项目子目录激活受信任的 AGENTS.md",
  /** The agent searches for the tool first. Written with the tool's name. */
  notLoaded: "还没有载入，请先用 tool_search 查找它",
  /** A web page waits for the person's answer. */
  pageAsks: "页面弹出了提示框",
  aborted: "操作已中止",
  sessionEnded: "会话已结束",
  cancelled: "已取消或执行失败",
  interrupted: "在执行期间中断，操作可能已生效，未自动重跑。请先检查结果。",
} as const;

/** Returns one of the last two texts with the tool's name in it. */
export const haltedTool = (name: string, how: "cancelled" | "interrupted") => `工具 ${name} ${HALTED[how]}`;

/** The last line of a command that was stopped while it ran, below its output. */
const COMMAND_STOPPED = "Command aborted";

/** What a stopped command had printed. Empty for everything else. */
export const printedBeforeStop = (result: string): string =>
  result.endsWith(COMMAND_STOPPED) ? result.slice(0, -COMMAND_STOPPED.length).trimEnd() : "";

/** How a script reports that it was stopped, below its output. */
const SCRIPT_STOPPED = /^Script failed\n[\s\S]*\nScript error:\nScript aborted: /;

export function isHalted(result: string): boolean {
  const words = result.replace(/^工具 \S+ /, "");
  const isTold = Object.values(HALTED).some((text) => words.startsWith(text));
  return isTold || result.endsWith(COMMAND_STOPPED) || SCRIPT_STOPPED.test(result);
}

/**
 * The number with which a command has ended by itself. The agent gets it as an error, but only the command knows what it
 * means: a search that finds nothing ends with 1, like a program that has crashed.
 */
export const exitCodeOf = (result: string): string | undefined =>
  /(?:^|\n)Command exited with code (\d+)\s*$/.exec(result)?.[1];

/** Follows what a search has found only after it had found nothing, and then looked for what was probably meant. */
export const FOUND_ALIKE = "[没有完全相符的。以上是换成相近的写法找到的]";

/** How the result of a plan begins that the person has approved. The time may follow. */
export const PLAN_APPROVED = "计划已获批准，计划模式已经结束，系统提示中“计划模式”一节不再适用。现在按计划执行。";

/** What the person has written in place of approving a plan. The last line only tells the agent what to do next. */
export function wishForPlan(result: string): string | undefined {
  const { planSentBack } = HALTED;
  return result.startsWith(planSentBack) ? result.slice(planSentBack.length).replace(/\n[^\n]*$/, "") : undefined;
}

/**
 * True for a message that carries a tool's result. Such messages have the type "user", though nobody has written them.
 */
export function hasToolResult(message: SDKMessage): boolean {
  const content = message.type === "user" ? message.message?.content : undefined;
  return Array.isArray(content) && content.some((block) => block.type === "tool_result");
}
