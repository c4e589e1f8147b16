// What the skills that ship with the program are called, on every page: as in the first line of their own text.
export const DEFAULT_SKILL_NAMES = {
  "agent-collaboration": "协作执行",
  automation: "定时任务",
  "computer-routines": "电脑常用操作",
  docx: "Word 文档",
  "executing-plans": "执行计划",
  "find-skills": "发现技能",
  "in-app-browser": "网页操作",
  pdf: "PDF 文档",
  "ppt-studio": "PPT 样式与制作",
  pptx: "演示文稿",
  "session-cleaner": "整理会话",
  "skill-creator": "创建技能",
  "study-explainer": "交互式知识讲解",
  "tessivo-ppt-skill": "网页演示",
  "tool-builder": "配置工具",
  "velmora-coach": "Velmora使用顾问",
  "velmora-dev-context": "开发项目上下文",
  "velmora-research-context": "科研项目记录",
  "writing-plans": "制定计划",
  xlsx: "Excel 表格",
} as const;

export type DefaultSkill = keyof typeof DEFAULT_SKILL_NAMES;
