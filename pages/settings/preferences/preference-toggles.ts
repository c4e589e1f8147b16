// Every switch of the preferences: its page, its words, the cell it sets and the setting that remembers it.
import type { AppSettings } from "@velmora/shared/types/settings.ts";
import type { PrimitiveAtom } from "jotai";
import {
  longPasteAsAttachmentAtom,
  notificationSoundEnabledAtom,
  notificationsEnabledAtom,
  richTextRenderingAtom,
  sessionHoverPreviewAtom,
  stickyUserMessageAtom,
} from "../../state/preferences.ts";
import { savePreference } from "./save-preference.ts";

type BooleanSetting = {
  [Key in keyof AppSettings]-?: AppSettings[Key] extends boolean | undefined ? Key : never;
}[keyof AppSettings];

export interface PreferenceToggle {
  id: string;
  /** The tile whose page shows it. */
  page: "remind" | "input";
  label: string;
  description: string;
  cell: PrimitiveAtom<boolean>;
  setting: BooleanSetting;
  /** The value while the setting was never written. */
  fallback: boolean;
  persist: (value: boolean) => Promise<void>;
}

function toggle(definition: Omit<PreferenceToggle, "persist"> & { failure: string }): PreferenceToggle {
  const { failure, ...rest } = definition;
  return { ...rest, persist: (value) => savePreference({ [rest.setting]: value }, failure) };
}

export const PREFERENCE_TOGGLES: readonly PreferenceToggle[] = [
  toggle({
    id: "notifications",
    page: "remind",
    label: "完成或需要我处理时提醒",
    description: "窗口不在前台，也能收到工作提醒。",
    cell: notificationsEnabledAtom,
    setting: "notificationsEnabled",
    fallback: true,
    failure: "[通知] 更新设置失败",
  }),
  toggle({
    id: "sound",
    page: "remind",
    label: "需要我处理时响一声",
    description: "Velmora做完工作，或停下来等你确认时，用声音提醒。",
    cell: notificationSoundEnabledAtom,
    setting: "notificationSoundEnabled",
    fallback: true,
    failure: "[通知] 更新提示音设置失败",
  }),
  toggle({
    id: "attachment",
    page: "input",
    label: "长文自动放进附件",
    description: "粘贴超过 2000 字时，收成一份可阅读、可编辑的资料。",
    cell: longPasteAsAttachmentAtom,
    setting: "longTextPasteAsAttachmentEnabled",
    fallback: false,
    failure: "[UI偏好] 更新长文本粘贴附件设置失败",
  }),
  toggle({
    id: "format",
    page: "input",
    label: "输入时显示文字格式",
    description: "边写边看标题、粗体等格式；关闭后用纯文字输入，仍可引用资料。",
    cell: richTextRenderingAtom,
    setting: "richTextRenderingEnabled",
    fallback: false,
    failure: "[UI偏好] 更新输入框 Markdown 渲染设置失败",
  }),
  toggle({
    id: "sticky",
    page: "input",
    label: "把我的交代留在顶部",
    description: "向上翻阅时，在顶部保留最近一次交代的摘要。",
    cell: stickyUserMessageAtom,
    setting: "stickyUserMessageEnabled",
    fallback: true,
    failure: "[UI偏好] 更新悬浮置顶条设置失败",
  }),
  toggle({
    id: "hover",
    page: "input",
    label: "停留时预览工作",
    description: "鼠标停在工作列表上，先看一眼内容再打开。",
    cell: sessionHoverPreviewAtom,
    setting: "sessionHoverPreviewEnabled",
    fallback: false,
    failure: "[UI偏好] 更新会话悬浮预览设置失败",
  }),
];
