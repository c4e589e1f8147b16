// Where skills are, and how the agent manages the library for all workspaces.
import { items, subItems } from "./markdown.ts";

const SAVE_BY_HAND = "「工具与设置 → 技能与应用 → 创建技能」";

export interface SkillLibrary {
  /** Undefined until the library is ready. */
  folder: string | undefined;
  /** Whether the run has the tools to manage it. */
  hasTools: boolean;
}

export function skillLibrary({ folder, hasTools }: SkillLibrary): string {
  if (!folder) return NOT_READY;
  return hasTools ? withTools(folder) : withoutTools(folder);
}

const NOT_READY = `账号的技能库尚未准备好，需要重启 Velmora 完成迁移。不要自行创建或修改技能文件；请告诉用户重启 Velmora 后再试，或者在${SAVE_BY_HAND}中手动保存。`;

function withTools(libraryDir: string): string {
  return items(
    `技能库目录: ${libraryDir}/（账号的技能仓库：安装一次，所有工作区和专员都可以选用；由 Velmora 维护，不是普通的项目文件）`,
    `**安装、创建和修改技能一律使用技能库工具**：不要用 write、edit 或 bash 写入这个目录或把文件移进去，也不要用电脑操作（Computer*）在 Velmora 自己的窗口里填写表单。${subItems(
      "list_library_skills、get_library_skill：只读。列出技能，读取完整的 SKILL.md、文件清单和 `content_hash`。",
      "create_library_skill：单文件技能传入 `name`、`description` 和 `instructions`；已有的本地技能目录（带有 scripts/、references/，或者由 npx skills add 安装到 .agents/skills/ 的）把绝对路径作为 `source_dir` 传入，整体导入，目录的顶层必须有 SKILL.md。",
      "update_library_skill：先用 get_library_skill 取得 `content_hash`，作为 `expected_hash` 传入；遇到「技能已被修改」的错误，重新读取后再改。只传需要修改的字段，例如只改 `description`；`instructions` 只包含 YAML 头之后的正文，不要把整份 `skill_md` 传回去。",
      "set_library_skill_enabled：启用或停用技能。",
    )}`,
    "每次写入都会向用户弹出确认，用户拒绝就到此为止，不要换参数重试。名称或 slug 冲突会报错，不会覆盖，所以先列出已有技能，再决定是更新还是换一个名称。",
    "保存后用 get_library_skill 读回核对。新建或修改的技能从下一条消息开始生效，新建的在这一轮里还用不上，请把这一点告诉用户。",
    `工具缺失或失败时，如实告诉用户，请用户在${SAVE_BY_HAND}中手动保存，不要用其他办法绕过。`,
  );
}

function withoutTools(libraryDir: string): string {
  return items(
    `技能库目录: ${libraryDir}/（账号的技能仓库：安装一次，所有工作区和专员都可以选用）`,
    `本会话没有技能库工具（只有用户在项目里交给 Velmora Agent 的工作才有）。用户要安装、创建或修改技能时，说明这一点，并指引用户使用${SAVE_BY_HAND}，或者新建一项工作交给 Velmora Agent。`,
    "不要用 write、edit 或 bash 写入技能库目录，也不要用电脑操作在 Velmora 自己的窗口里代为填写。",
  );
}

/** The lines about skill folders in the section of a workspace. `legacyNote` is used if there is no library. */
export function skillFolderLines(
  workspaceSkillsDir: string,
  { folder, hasTools }: SkillLibrary,
  legacyNote: string,
): string[] {
  if (!folder) return [`Velmora工作区 Skills 目录: ${workspaceSkillsDir}/（${legacyNote}）`];
  const additions = hasTools
    ? "技能库工具把新建和安装的技能保存在这里；npx skills add 等外部命令装到 .agents/skills/ 的技能，用 create_library_skill 的 `source_dir` 参数导入，不要手动移动"
    : "npx skills add 等外部命令装到 .agents/skills/ 的技能不会被加载，也不要手动移动到这里";
  return [
    `技能库目录: ${folder}/（安装一次，所有工作区和专员都可以勾选；新装的技能默认在每个工作区启用。${additions}）`,
    `Velmora工作区 Skills 目录: ${workspaceSkillsDir}/（本工作区私有的技能，只有用户明确说明仅供本工作区使用时才放在这里；与技能库重名时，以工作区的技能为准）`,
  ];
}
