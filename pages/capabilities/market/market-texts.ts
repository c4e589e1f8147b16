import type { MarketInstallResult } from "@velmora/shared/types/market.ts";

const SKILL_CREATOR_REQUEST = [
  "请使用 skill-creator 技能帮我构建一个技能：先了解我的使用场景、输入和期望的结果，再和我确定技能的名称、用途和完整内容。",
  "内容确认后，用 create_library_skill 工具把它保存到当前账号的技能库：只有一个 SKILL.md 时传入 name、description 和 instructions；",
  "还有 scripts/、references/ 等其他文件时，先在本地整理好技能目录，再通过 source_dir 导入整个目录。保存时我会看到一个确认框。",
  "保存后用 get_library_skill 读回来核对，并告诉我新技能从下一条消息起生效。",
  "不要直接写入技能库目录，也不要操作本应用自己的窗口去填写表单。",
  "如果技能库工具不可用，请告诉我到「工具与设置 → 技能与应用 → 创建技能」手动保存。",
].join("");

/** The text in the composer when the person lets the agent create a skill. `wishes` is what they have already typed. */
export function buildSkillCreatorPrompt(wishes: string): string {
  return `${SKILL_CREATOR_REQUEST}\n\n${wishes || "我的需求："}`;
}

export function summarizeMarketAddResult({ added, installedSkills, disabledSkills }: MarketInstallResult): string {
  const quoted = (names: readonly string[]) => names.map((name) => `「${name}」`).join("");
  const parts = [
    added.length > 0 && `已添加${quoted(added.map(({ name }) => name))}`,
    installedSkills.length > 0 && `装好了${quoted(installedSkills)}`,
    disabledSkills.length > 0 &&
      `${quoted(disabledSkills)}在技能库里是停用的，请到「技能与应用 · 技能 · 我的技能」打开`,
  ].filter(Boolean);
  return parts.length > 0 ? `${parts.join("；")}。` : "都已经添加过了。";
}

/** Returns the id if the catalogue doesn't contain the entry. */
export function nameInCatalog(entries: readonly { id: string; name: string }[], id: string): string {
  return entries.find((entry) => entry.id === id)?.name ?? id;
}
