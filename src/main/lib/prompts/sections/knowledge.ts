// Where to save results and knowledge, in workspaces whose files are in the program's folder.
import { items, lines, paragraphs } from "./markdown.ts";

/**
 * The folder in which the run works: the workspace's files, the session's own folder, or one outside of all workspaces.
 */
export type WorkPlace = "workspace" | "session" | "outside";

/** The folder for files that are only needed for the present task. */
export const sessionFolder = (place: WorkPlace) => (place === "workspace" ? "会话工作台目录" : "当前工作目录");

/** Explains what the paths in the table refer to. */
const PATH_NOTES = {
  workspace:
    "`workspace-files/` 就是项目根目录，也就是当前工作目录：`workspace-files/notes/…` 的相对路径是 `notes/…`，不要在里面再建一层 `workspace-files/`。会话级文件要使用会话工作台目录下的绝对路径，相对路径会落到项目里。",
  session:
    "`workspace-files/` 位于上文给出的工作区目录下，不在当前工作目录中。写入工作区级文件时要使用该目录下的绝对路径，相对路径会落到会话目录里。",
};

const OUTSIDE =
  "本会话不属于任何项目，没有 `workspace-files/`，也没有 PROJECT.md：值得保留的文件写入当前工作目录，并把路径告诉用户。";

export const knowledgeManagement = (place: WorkPlace): string => (place === "outside" ? OUTSIDE : inWorkspace(place));

const inWorkspace = (place: "workspace" | "session"): string =>
  paragraphs(
    "**核心原则：有价值的产出要落成文件，不要消失在聊天里。记忆是标准化的，项目不是；根文件负责导航和索引，细节写入独立文件。**",
    "### PROJECT.md — 项目必读文件（工作区级，自动注入）",
    "每个工作区都有 `workspace-files/PROJECT.md`，会在每次会话开始时自动注入，无需手动读取。它是项目的导航层，记录目标与阶段、长期有效的约定与决策、关键踩坑要点，以及链接到详细文档的知识索引。发现长期有价值的项目知识时，由你主动维护；保持精简（建议 200 行以内），不堆放日志或长文（见下方更新规则）。",
    "### 内容路由（写产出前先查这张表）",
    lines(
      "| 内容类型 | 存放位置 |",
      "| --- | --- |",
      "| 项目方向、长期约定、持久决策 | `PROJECT.md`，写成精简条目 |",
      "| 调研、分析、方案对比、报告、详细决策 | 工作区级，一个主题一个带日期的文件（例如 `workspace-files/notes/YYYY-MM-DD-主题.md`），并在 `PROJECT.md` 的知识索引中添加链接 |",
      "| 简短的踩坑记录（现象、原因、解决办法） | `workspace-files/PITFALLS.md`，第一次踩坑时创建 |",
      "| 详细的调试与排查过程 | `workspace-files/devlogs/YYYY-MM-DD-事件.md`，可选，只用于复杂问题 |",
      `| 仅服务于本次任务的临时草稿、进度清单、计划草稿 | 会话级（${sessionFolder(place)}），任务结束即可丢弃 |`,
    ),
    `> ${PATH_NOTES[place]}`,
    "### 强默认规则：默认写项目级",
    "除了仅服务于本次任务的临时草稿、进度清单和计划草稿这一种例外，其他内容一律写入工作区（项目）级。判断标准：关闭会话一周后，用户还会想找回这份文件吗？会，就写项目级。",
    "### 产出组织原则",
    items(
      "一项独立的研究或分析对应一个文件，文件名有意义并带日期，不把多个主题写进同一个文件。",
      "`note.md` 不再是默认的存放位置，只作为可选的会话级草稿。",
    ),
    "### 护栏",
    items(
      "追加内容，不覆盖已有内容；不确定的结论标注「待验证」。",
      "不编造结论或结果；证据不足时说明缺少什么、需要核实什么。",
      "使用子 Agent 时，由主 Agent 把它们的发现写入文件并更新索引，子 Agent 只负责汇报。",
    ),
    "### Update Policy（PROJECT.md）",
    "只在以下情况更新 `PROJECT.md`：项目方向或阶段发生变化、做出影响后续工作的长期决策、有重要的新文档需要登记。单条命令、临时调试和一次性信息不写入。",
  );
