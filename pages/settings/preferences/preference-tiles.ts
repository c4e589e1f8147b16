// The pages of the preferences that exist, as tiles that can be searched. A new page is a line here.

import { Bell, type LucideIcon, MessageSquareText, Palette, Smartphone } from "lucide-react";
import { type ComponentType, lazy } from "react";
import { PREFERENCE_TOGGLES } from "./preference-toggles.ts";

export interface PreferenceTile {
  id: string;
  label: string;
  description: string;
  icon: LucideIcon;
  /** Words to be found by, beside the texts of the tile and its switches. */
  keywords: string;
  /** Loaded when it is first shown. */
  page: ComponentType;
}

export const PREFERENCE_TILES: readonly PreferenceTile[] = [
  {
    id: "remind",
    label: "工作提醒",
    description: "通知与提示音",
    icon: Bell,
    keywords: "做完工作时 等我确认时 等我审批计划时 工作完成时提醒 桌面通知弹窗 窗口不在前台",
    page: lazy(() => import("./remind-page.tsx")),
  },
  {
    id: "input",
    label: "对话与输入",
    description: "粘贴、格式与工作预览",
    icon: MessageSquareText,
    keywords: "长文自动放进附件 输入时显示文字格式 把我的交代留在顶部 停留时预览工作",
    page: lazy(() => import("./input-page.tsx")),
  },
  {
    id: "appearance",
    label: "读写外观",
    description: "底色、字号与缩放",
    icon: Palette,
    keywords:
      "读写底色 阅读文字大小 整个界面的大小 明亮留白 纸面 夜读 随设备作息 紧凑阅读 舒适阅读 放大阅读 主题正文字号 界面缩放 恢复原大小",
    page: lazy(() => import("./reading-appearance-page.tsx")),
  },
  {
    id: "phone",
    label: "手机与消息",
    description: "微信、飞书、钉钉",
    icon: Smartphone,
    keywords:
      "给连接取个名字 App ID App Secret Client ID AppKey Client Secret AppSecret 微信消息 飞书消息 钉钉消息 手机消息连接情况 拿手机扫码连接 工作同步方式 消息与工作的关联 默认工作项目 消息处理习惯 连接测试 机器人用法 阻止电脑休眠",
    page: lazy(() => import("../connections/messaging-hub.tsx")),
  },
];

export function matchPreferenceTile(tile: PreferenceTile, search: string): boolean {
  const toggles = PREFERENCE_TOGGLES.filter((toggle) => toggle.page === tile.id);
  const text = [tile, ...toggles].flatMap(({ label, description }) => [label, description]);
  return [...text, tile.keywords].join(" ").toLocaleLowerCase().includes(search.trim().toLocaleLowerCase());
}

const PAGE_OF_SECTION: Record<string, string> = {
  appearance: "appearance",
  bots: "phone",
  shortcuts: "shortcuts",
  "voice-input": "input",
  migration: "storage",
  storage: "storage",
  about: "about",
};

/** The page that a section opens, as far as that page exists; null for the tiles. */
export function preferencePageForSection(section: string): string | null {
  const page = Object.hasOwn(PAGE_OF_SECTION, section) ? PAGE_OF_SECTION[section] : null;
  return PREFERENCE_TILES.find((tile) => tile.id === page)?.id ?? null;
}
