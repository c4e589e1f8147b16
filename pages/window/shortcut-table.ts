// The table of keyboard shortcuts, with their names, default keys and properties.
import { uiCopy } from "../rules/ui-copy.ts";

export type ShortcutCategory = "app" | "navigation" | "edit" | "global";

export interface ShortcutDefinition {
  /** The key for handlers and for stored changes. */
  id: string;
  name: string;
  description: string;
  /** Empty if the shortcut has no keys on this system. */
  defaultMac: string;
  defaultWin: string;
  category: ShortcutCategory;
  /** Whether the shortcut is only listed and can't be changed, because the browser or the editor handles it. */
  readonly?: boolean;
  /** Whether the core registers the shortcut with the operating system. The page's own listener ignores it. */
  global?: boolean;
}

export const SHORTCUT_CATEGORY_LABELS: Record<ShortcutCategory, string> = {
  app: "应用",
  navigation: "导航",
  edit: "编辑",
  global: "全局",
};

/** If several rows have the same keys, the first one is used. */
export const SHORTCUT_DEFINITIONS: readonly ShortcutDefinition[] = [
  shortcut("open-settings", "打开设置", "打开应用设置面板", "Cmd+,", "Ctrl+,", "app"),
  shortcut("new-session", "新建工作", "在当前项目中创建一项新工作", "Cmd+N", "Ctrl+N", "app"),
  shortcut("toggle-sidebar", "切换侧边栏", "显示或隐藏左侧边栏", "Cmd+B", "Ctrl+B", "app"),
  shortcut("zoom-in", "放大界面", "提高Velmora界面的缩放比例", "Cmd+Plus", "Ctrl+Plus", "app", "readonly"),
  shortcut("zoom-out", "缩小界面", "降低Velmora界面的缩放比例", "Cmd+Minus", "Ctrl+Minus", "app", "readonly"),
  shortcut("reset-zoom", "重置界面缩放", "恢复Velmora界面的默认缩放比例", "Cmd+0", "Ctrl+0", "app", "readonly"),
  shortcut("toggle-mode", "切换模式", uiCopy.toggleModeShortcut, "Cmd+Shift+M", "Ctrl+Shift+M", "app"),
  shortcut("global-search", "全局搜索", "查找工作、成果与偏好", "Cmd+Shift+F", "Ctrl+Shift+F", "navigation"),
  shortcut("file-find", "查找", "在对话中搜索消息，或在预览的文件中查找内容", "Cmd+F", "Ctrl+F", "navigation"),
  shortcut("focus-input", "聚焦输入框", "快速跳转到输入框", "Cmd+L", "Ctrl+L", "navigation"),
  shortcut(
    "editor-bold",
    "加粗 / 取消加粗",
    "输入框中切换文字加粗（因 Cmd+B 已用于切换侧边栏）",
    "Ctrl+B",
    "",
    "edit",
    "readonly",
  ),
  shortcut("editor-strikethrough", "删除线 / 取消删除线", "输入框中切换文字删除线", "Ctrl+S", "", "edit", "readonly"),
  shortcut("clear-context", "打开工作查找面板", "查找工作、成果与偏好，也可以直接改开关。", "Cmd+K", "Ctrl+K", "edit"),
  shortcut(
    "stop-generation",
    uiCopy.stopShortcut,
    "中断当前 AI 响应",
    "Cmd+Shift+Backspace",
    "Ctrl+Shift+Backspace",
    "edit",
  ),
  shortcut("close-tab", "关闭当前标签", "关闭当前工作或预览标签", "Cmd+W", "Ctrl+W", "app"),
  shortcut("toggle-preview-panel", "切换预览面板", "显示或隐藏右侧的文件预览", "Cmd+\\", "Ctrl+\\", "navigation"),
  shortcut("toggle-right-panel", "切换文件面板", "显示或隐藏右侧文件面板", "Cmd+Shift+B", "Ctrl+Shift+B", "app"),
  shortcut("quick-task", "快速任务", "唤起浮动快速任务输入窗口", "Alt+Space", "Alt+Space", "global", "global"),
  shortcut(
    "show-main-window",
    "显示主窗口",
    "显示并聚焦Velmora主窗口",
    "Cmd+Shift+P",
    "Ctrl+Shift+P",
    "global",
    "global",
  ),
  shortcut("voice-dictation", "语音输入", "唤起语音输入浮窗", "Ctrl+`", "Ctrl+`", "global", "global"),
];

function shortcut(
  id: string,
  name: string,
  description: string,
  defaultMac: string,
  defaultWin: string,
  category: ShortcutCategory,
  flag?: "readonly" | "global",
): ShortcutDefinition {
  return { id, name, description, defaultMac, defaultWin, category, ...(flag && { [flag]: true }) };
}
