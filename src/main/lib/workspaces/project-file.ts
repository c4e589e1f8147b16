// "PROJECT.md": what agents should know about a project. It is created from a template and then updated by the agents.
// Projects in a folder of the person's have an "AGENTS.md" instead, and the file isn't read there.
import { existsSync, mkdirSync, readFileSync } from "node:fs";
import { dirname } from "node:path";
import { writeTextFileAtomic } from "../storage/safe-file.ts";
import { withPauses } from "../storage/with-pauses.ts";
import { listAgentWorkspaces } from "./workspace-index.ts";
import { workspacePath } from "./workspace-paths.ts";

/** For people who find the file. Templates of earlier versions lack this line. */
const ABOUT = "> 这是Velmora为项目记的笔记，由Velmora自己更新；用户不必填写，也可以随时修改。\n>\n";

const PROJECT_TEMPLATE = `# 项目记忆 (PROJECT.md)

${ABOUT}> 本文件是工作区的项目必读文件，每次会话开始时会自动注入 Agent 的上下文。
> 它是导航层：保持精简（建议 200 行以内），详细产出写成独立文件，并登记到下方「知识索引」。
>
> **Use it for**：项目目标与阶段、长期有效的约定与决策、关键踩坑要点、指向详细文档的链接。
> **Do NOT use it for**：流水日志、长篇正文、一次性的调试过程、临时待办，这些内容留在会话中。

## 项目目标

（待补充：这个工作区用来做什么，做到什么程度算完成）

## 当前阶段

（待补充：目前处于哪个阶段，下一步是什么）

## 关键约定与决策

- （待补充：长期有效的决策、技术选型和规范）

## 踩坑要点

- （待补充：反复出现的问题及其结论。详细排查过程写入 devlogs/，简短条目写入 PITFALLS.md）

## 知识索引

> 详细的调研、分析、报告和决策按「一个主题一个文件」存放，文件名带日期（例如 notes/YYYY-MM-DD-主题.md），并在这里添加链接。

- （暂无）

## Update Policy

- 只在以下情况更新本文件：项目方向或阶段发生变化、做出长期有效的决策、新增重要文档。
- 追加而不是覆盖；不确定的内容标注「待验证」；链接到详细文档，不粘贴长文。
`;

const NO_MEMORY_HINT =
  "本工作区暂无项目记忆。若产生长期有价值的项目知识（目标、约定、决策、调研索引），请创建并维护 workspace-files/PROJECT.md。";

export const getProjectFilePath = (workspaceSlug: string) =>
  workspacePath(workspaceSlug, "workspace-files", "PROJECT.md");

/** Returns whether the template was written. An existing file is never changed. */
export function seedWorkspaceProjectFile(workspaceSlug: string): boolean {
  const path = getProjectFilePath(workspaceSlug);
  if (existsSync(path)) return false;
  mkdirSync(dirname(path), { recursive: true });
  writeTextFileAtomic(path, PROJECT_TEMPLATE);
  return true;
}

/** Whether the file is still the unchanged template. */
export function isProjectTemplate(path: string): boolean {
  const withoutAbout = (text: string) => text.replace(ABOUT, "");
  return existsSync(path) && withoutAbout(readFileSync(path, "utf8")) === withoutAbout(PROJECT_TEMPLATE);
}

/** Called at start: creates missing files. */
export async function seedProjectFilesInWorkspaces(): Promise<void> {
  for await (const { slug } of withPauses(listAgentWorkspaces())) {
    try {
      if (seedWorkspaceProjectFile(slug)) console.log(`[Agent 工作区] 已补建 PROJECT.md: ${slug}`);
    } catch (error) {
      console.error(`[Agent 工作区] 补建 PROJECT.md 失败: ${slug}`, error);
    }
  }
}

/** Undefined if the file is missing, empty or can't be read. */
export function readWorkspaceProjectFile(workspaceSlug: string): string | undefined {
  const path = getProjectFilePath(workspaceSlug);
  if (!existsSync(path)) return undefined;
  try {
    return readFileSync(path, "utf8").trim() || undefined;
  } catch (error) {
    console.error(`[Agent 工作区] 读取 PROJECT.md 失败 (${path}):`, error);
    return undefined;
  }
}

/** The text as it is put before a message. If there is none, a request to begin the file. */
export function buildProjectMemoryBlock(text: string | undefined): string {
  return ["<project_memory>", text?.trim() || NO_MEMORY_HINT, "</project_memory>"].join("\n");
}
