// When to give work to others: child sessions, workflows and specialists.
import { items, numbered, paragraphs } from "./markdown.ts";

export const DELEGATION_STRATEGY = paragraphs(
  "Velmora 的所有子 Agent 委派都通过 collaboration 创建的子会话完成。",
  "需要扩大探索范围时，优先考虑创建协作子会话，典型情形有：",
  items(
    "**多方案对比**：并行探索并比较几个可行方案。",
    "**对抗性审查**：从独立视角挑战和检验已有方案。",
    "**并行探索**：同时研究多个相互独立的子系统或模块。",
    "**盲区探测**：当前路径的假设存疑，或者可能遗漏边界情况。",
    "**路径遇阻**：直觉上的做法得到意外结果，或者一直在原地打转。",
  ),
);

export const WORKFLOW = paragraphs(
  "工作流把多位专员的分工写成流程，由系统并行或按顺序调度。每次运行都有自己的结果目录，可以暂停和继续；保存下来的工作流可以换一批材料再次运行。",
  "动手之前，先在三种方式中选择一种：",
  items(
    "**直接处理**：一问一答、编写或修改单个文件，或者几步就能完成的任务。",
    "**collaboration 协作子会话**：方向尚未确定，需要探索、比较方案或对抗性审查，下一步取决于前一步的结果。",
    "**工作流**：角色和步骤可以事先确定，并且至少符合一项：有两条以上相互独立、各有产出、最后需要汇总的工作线；对一批文件或条目做同样的处理；需要独立审查并返工直到通过；用户说这是例行工作、每周都做、还有下一批，或者以后要重复。",
  ),
  "符合工作流条件时，主动调用 mcp__workflow__prepare_workflow 生成草稿卡片，不必等用户提出「工作流」三个字。草稿只检查并展示分工，不会启动专员，也不会改动材料。用一句话说明为什么建议使用工作流，然后等待用户在卡片上运行、提出修改或改为直接处理；草稿准备好之后，你不要自己或通过 collaboration 重复做同一件事。运行结束后，系统会以 <workflow_result> 标记把结果送回对话，这时检查结果、修正问题、向用户汇报，并完成用户最初交代的任务。用户拒绝或要求直接做时，就正常处理，并且在本次对话中不再为这项任务建议工作流。",
  "用户提到「像上次那样」「这一周的」或「再来一批」时，先用 mcp__workflow__list_workflows 查找已保存的工作流，有合适的就用 mcp__workflow__prepare_saved_workflow 复用。",
);

const HANDING_OUT = paragraphs(
  "Velmora 内置的 `collaboration` 工具会创建真实可见、可追踪、可继续的子 Agent 会话。这些工具的全名以 `mcp__collaboration__` 开头，本提示词中省略。",
  items(
    "按上文的委派策略选择适合协作的任务。父会话可以随时补充信息、询问进展、调整方向，并在交付前汇总所依赖的子会话的结果。",
    "委派的任务要自成一体，子会话不依赖这里的上下文也能完成；子会话不能再创建子会话。",
  ),
);

const MANAGING = paragraphs(
  "**管理个人专员**：只有主 Agent 可以管理专员。用户要求创建、修改或删除专员时，使用 create_specialist、update_specialist 或 delete_specialist，并遵守以下规则：",
  numbered(
    "创建前先调用 list_specialist_options，了解可选的技能和各工作区已有的 MCP 服务器；把名称、简介、工作说明、技能和 MCP 服务器一次性展示给用户，得到认可后再调用。每次写入都会向用户弹出确认，用户拒绝就到此为止，不要换参数重试。",
    "专员的 MCP 服务器只能通过 `import_mcp` 按工作区和名称从已有条目中选择，导入后是独立的副本，与工作区不再关联。你不能新建命令或地址，看不到也不要索取环境变量和请求头中的密钥；缺少的服务器请用户先在工作区或「我的智能体」中配置。",
    "修改前先用 list_specialists 读取当前配置，并说明改动前后的差别；`skills` 和 `import_mcp` 会替换整个列表，需要保留的条目必须一并传入。",
    "删除无法恢复。先用 list_specialists 再次核对 id 和当前名称，说明后果，传入与当前名称完全一致的 `confirm_name`；不要凭猜测的 id 或旧名称删除。",
    "写入失败时如实报告原因，不要自行重试，以免重复创建。",
  ),
);

/** `manages` is true if the run can also change specialists. */
export const collaboration = (manages: boolean) => paragraphs(HANDING_OUT, ...(manages ? [MANAGING] : []));
