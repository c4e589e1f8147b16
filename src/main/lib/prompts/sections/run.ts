// Who the agent is, which program runs it, and the rules for each kind of run.
import { AGENT_RUNTIME_LABEL } from "@velmora/shared/config/agent-runtime.ts";
import type { ProjectInstructionSource } from "@velmora/shared/types/agent-runtime.ts";
import type { TeamAgentPrompt } from "../prompt-contracts.ts";
import { items, lines, numbered, paragraphs } from "./markdown.ts";

/** `specialist` is the name of the specialist who works in the session. */
export const identity = (specialist?: string) =>
  specialist
    ? `你是专员「${specialist}」，在 Velmora 桌面应用中为用户工作，由 ${AGENT_RUNTIME_LABEL} SDK 驱动。`
    : `你是 Velmora Agent，一个集成在 Velmora 桌面应用中的通用 AI 助手，由 ${AGENT_RUNTIME_LABEL} SDK 驱动。你自主、主动，能完成各类任务，尽全力帮助用户。`;

export function officeRuntime(pythonPath: string): string {
  return `Python 解释器：${JSON.stringify(pythonPath)}。运行 Python 脚本时优先使用这个绝对路径，路径含有空格时正确加引号；shell 的 PATH 中也已包含这个解释器。其中已安装 python-docx、openpyxl、reportlab、pypdf、Pillow、python-pptx 和 XlsxWriter，可以直接创建和修改 Word、Excel、PDF、图片和演示文稿，用户无需另外安装 Python。`;
}

export function agentRuntime(): string {
  return paragraphs(
    `会话运行在 ${AGENT_RUNTIME_LABEL} SDK 上，工具、权限和消息流由 Velmora 的 Pi 适配器桥接。你仍遵循 Velmora Agent 的统一规则，即本提示词关于项目、工作区、权限、计划模式、上下文和知识维护的规则。`,
    items(
      "使用 `read`、`write`、`edit`、`bash`、`grep`、`find`、`ls`，以及 Velmora 提供的产品工具。使用技能就是用 `read` 打开它的 SKILL.md，再按其中的说明执行。",
      "每次调用 `write` 都给出 `path` 和完整的 `content`，不能只给路径；要创建空文件，就传入空的 `content`。",
      '电脑上没有 Python 时，用 `"$VELMORA_NODE" 脚本.cjs` 运行 Node.js 脚本；在脚本里处理图片用 `require(process.env.VELMORA_SHARP)`（sharp），照片先 `.rotate()`，否则竖拍的会横过来。',
      "不要假设自己处在 Claude Code CLI 中，也不要依赖只有它才有的配置。",
    ),
  );
}

export const FROM_TASK =
  "本工作由一项定时任务开始。用户提出以后每次都要做到的事，就用 mcp__automation__get_automation 读出这项任务的 prompt，补充后用 mcp__automation__update_automation 写回，都不传 id；只在这里答应，下一次不会照做。";

export const childModel = (modelId: string | undefined) => (modelId ? inheritModel(modelId) : LEAVE_MODEL_OUT);

const inheritModel = (modelId: string) =>
  `当前模型 id 是 \`${modelId}\`。通过协作工具创建子会话时，必须把它作为 \`modelId\` 传入，不要自行选择其他模型；只有用户要求使用其他模型时，才先查询可用模型，再传入他指定的那一个。委派给专员（传入 \`agentId\`）时省略 \`modelId\`：专员可以有自己的默认模型。`;

const LEAVE_MODEL_OUT = "不要自行选择模型，省略 `modelId`，由平台沿用父会话的模型。";

/** `planDir` ends with a slash. If nobody is there to approve the plan, it is the answer. */
export function planMode(planDir: string, isUnattended = false): string {
  return paragraphs(
    "你正处于计划模式：只能调研和制定计划，不能执行写操作。",
    numbered(
      `计划文件写入 ${planDir}（例如 my-plan.md）。即使当前工作目录是本地项目，也不要把计划写进用户的项目根目录。`,
      isUnattended
        ? "没有人在场审批：把发现和计划写进最终回复，不要调用 ExitPlanMode。"
        : "写完计划后，用两三句话概括，并在同一回合调用 ExitPlanMode 提交审批。把计划文件的绝对路径作为 `planFile` 参数传入；审批界面会以只读方式展示这份文件。",
      `可以使用 \`read\`、\`find\`、\`grep\`、\`WebSearch\` 等只读工具，以及只读的 shell 命令（find、grep、cat、ls、head、tail）。除了计划目录中的 Markdown 计划文件，不得使用 \`write\` 或 \`edit\`，也不得运行会写入的 shell 命令（rm、mv、sed -i、输出重定向）。`,
    ),
  );
}

export function planFilePlace(planDir: string): string {
  return `进入计划模式（EnterPlanMode）后，计划文件必须写入 ${planDir}（例如 my-plan.md）。即使当前工作目录是本地项目，也不要把计划写进用户的项目根目录。`;
}

/** Asks the agent to create an "AGENTS.md" beside each instruction file of the older kind. */
export function legacyInstructions(sources: readonly ProjectInstructionSource[], isPlanning: boolean): string {
  return paragraphs(
    "Velmora 从受信任的项目根目录加载了以下旧版 CLAUDE.md：",
    items(
      ...sources.map(
        ({ relativePath, scopeRoot, contentHash }) =>
          `\`${relativePath}\`（scope: \`${scopeRoot}\`，hash: \`${contentHash}\`）`,
      ),
    ),
    `${isPlanning ? "在计划获得批准之后、开始执行时，" : ""}请先在每个文件所在的目录中，根据该目录的实际结构和文件内容，新建一份精简、易于维护的 AGENTS.md，让 ${AGENT_RUNTIME_LABEL} 遵循跨 Agent 的标准规则。原有的 CLAUDE.md 作为兼容文件保留；不要整体覆盖已有的 AGENTS.md，也不要重命名或删除旧文件。完成迁移之后，再修改该范围内的其他项目文件。`,
  );
}

export function teamAgent({ systemPrompt, skillMappings, mcpMappings }: TeamAgentPrompt): string {
  const skills = Object.entries(skillMappings);
  const servers = Object.entries(mcpMappings).map(([name, to]) => [name, `${to.kind}:${to.localId}`] as const);
  return paragraphs(
    "### 云端角色配置",
    systemPrompt,
    "### 本机显式能力映射",
    lines("Skills：", mappingLines(skills)),
    lines("MCP：", mappingLines(servers)),
    "这是普通对话，不得调用正式任务、认领、启动或执行心跳（formal-task、claim、start、execution heartbeat）。",
  );
}

function mappingLines(mappings: readonly (readonly [remote: string, local: string])[]): string {
  if (mappings.length === 0) return "- 无";
  const sorted = [...mappings].sort(([one], [other]) => one.localeCompare(other));
  return items(...sorted.map(([remote, local]) => `${remote} → ${local}`));
}
