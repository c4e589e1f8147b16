// Texts of several areas of the pages. In texts, a session is called "工作" and the agent Velmora. Each entry is named
// after its use, even if two have the same text, so that one can be changed without the other.

export const uiCopy = {
  // chat
  closeSystemPrompts: "关闭",
  removeSystemPrompt: "删除提示词",
  moveNeedsModel: "请先在设置中配置Velmora模型渠道",
  moveDone: "已切换到Velmora模式",
  moveDoneDescription: "对话内容已带到新的Velmora工作，原来的问答仍然保留",
  moveFailed: "切换到Velmora模式失败",
  moveButton: "切换到Velmora模式",
  moveRecommended: "推荐使用Velmora模式",
  toolbox: "工具箱",
  toolboxLoading: "正在读取…",
  removeMessage: "删除消息",
  removeMessageTitle: "确认移除",
  cancelMessageRemoval: "先不改",
  confirmMessageRemoval: "删除消息",
  closeQuickQuestion: "关闭",
  stopKeysPrefix: "停止任务 (",

  // conversation
  retiredTeamSession: "这项团队工作来自已停用的旧云端，现在只能查看。",

  // conversation/composer
  quoteAdded: "已添加到Velmora引用",
  quotaUnavailable: "这个模型渠道暂时不能查看订阅额度。",
  fastMode: "先快一步",
  balancedMode: "平衡作答",
  reasoningOff: "关闭",
  referSession: "引用工作",
  referSessionDescription: "引用其他工作",
  referFileDescription: "选择工作文件或项目文件",
  attachFolderDescription: "让这项工作参考一个文件夹",
  toolsDescription: "选择这项工作可用的 MCP 工具",
  referSessionTitle: "引用一项工作记录",
  mentionedDataFiles: "资料文件",
  mentionedSessionFile: "工作文件",
  commandMenu: "Velmora命令菜单",
  attachmentNeedsWorkspace: "当前工作没有可用的项目。请在顶部选择项目，或新建Velmora工作后重新上传。",
  attachmentNotSaved: "请确认当前项目可用，或新建Velmora工作后重新上传。",

  // conversation/controls
  cancelRewind: "先不改",
  branchRefused: "分叉工作失败",
  branchNeedsSameConnection: "分叉只能使用源工作同一模型渠道下的模型，请切回当前工作模型渠道后再试。",
  branchDone: "已创建分叉工作",
  branchFailed: "分叉工作失败",

  // conversation/requests
  denyPlanDescription: "直接拒绝，Velmora不会执行计划",
  planFeedbackDescription: "告诉Velmora需要调整什么",
  planTitle: "Velmora计划待审批",
  closePlan: "关闭并停止任务",
  planDone: "Velmora已完成计划，请选择如何继续",
  closePermission: "关闭并停止任务",
  alwaysAllow: "本次工作总是允许",
  closeQuestion: "关闭并停止任务",

  // conversation/results
  compacting: "正在收好工作记录，完成后就能接着做。",
  compacted: "工作记录已收好，可以接着做了。",
  taskWorkspace: "我的项目",

  // dictation
  dictationHint: "Ctrl+～ 停止 · 文字写到光标处",

  // files
  quoteSelection: "为Velmora引用",
  untitledSession: "Velmora工作",
  noPreview: "现在没有打开的文件",
  previewBeside: "切换为侧边分屏（保留工作 Tab，文件预览移到右侧）",
  previewLoading: "正在读取…",

  // rendering
  outlineTitle: "资料目录",
  mediaCopied: "已复制，可以粘贴了",
  handTaskOver: "交代工作",
  dataFile: "资料文件",

  // settings
  environmentTitle: "本机运行环境",
  shellNeeded: "在 Windows 上，Velmora需要 Git Bash 或 WSL 才能工作",
  shellMissing: `Shell 环境未就绪：现在发送Velmora消息会失败。请先安装 Git for Windows
    （会附带 Git Bash），安装完成后点「重新检测」。`,
  cancelCleanup: "先不改",
  cancelImport: "先不改",
  importedSessionCount: (count: number) => `${count} 个Velmora工作`,
  importedSessionsHint: "回到工作列表即可看到导入的工作",
  closeImport: "关闭",
  sessionCount: (count: number) => `${count} 项工作记录`,
  skillCount: (count: number) => `${count} 项技能配置`,
  toolConnectionCount: (count: number) => `${count} 项工具连接`,
  workspaceFileCount: (count: number) => `${count} 份项目资料`,

  // shell
  unnamedSession: "尚未取名的工作",
  scheduledSessionOpened: "你可以在这里继续。定时任务照常执行，下次会另开一项工作，不会写进这里。",
  newSession: "一项新工作",
  cancelMove: "先不改",
  myWorkspaces: "我的项目",
  cancelWorkspaceDeletion: "先不改",
  closeSwitcher: "先不改",
  toggleModeShortcut: "在问答和工作之间切换",
  stopShortcut: "取消任务",
} as const;
