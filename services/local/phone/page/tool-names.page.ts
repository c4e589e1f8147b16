/** What people read for the names of the tools that most works use. */
const NAMES: Record<string, string> = {
  Read: "读取文件",
  Write: "写入文件",
  Edit: "编辑文件",
  Bash: "执行命令",
  Glob: "搜索文件",
  LS: "查看文件夹",
  Grep: "搜索内容",
  WebSearch: "搜索网页",
  WebFetch: "抓取网页",
  Skill: "使用技能",
  TaskCreate: "列出步骤",
  TaskUpdate: "更新步骤",
  AskUserQuestion: "提问",
  EnterPlanMode: "开始计划",
  ExitPlanMode: "提交计划",
};

export const toolName = (name: string): string | undefined => NAMES[name];
