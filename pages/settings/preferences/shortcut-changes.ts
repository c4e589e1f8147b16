// Changes keyboard shortcuts. Each change is first saved in the settings, then applied in this window, and then
// registered with the operating system if the shortcut also works outside the window.
import type { SettingValues } from "@velmora/shared/config/settings.ts";
import type { GlobalShortcutStatus } from "@velmora/shared/types/quick-task.ts";
import type { Store } from "jotai/vanilla";
import { toast } from "sonner";
import { isMac } from "../../window/key-combos.ts";
import { type ShortcutOverrides, sendWithCmdEnterAtom, shortcutOverridesAtom } from "../../window/shortcut-registry.ts";
import type { ShortcutDefinition } from "../../window/shortcut-table.ts";

type Notice = readonly [title: string, description?: string];

/** The notices for the possible results of a change. */
interface Notices {
  notStored: Notice;
  /** Shown if the operating system has rejected the shortcut. Undefined if none has to be registered. */
  refused?: Notice;
  notRegistered: Notice;
  done: Notice;
}

const RECORDED: Notices = {
  notStored: ["按键没能记下"],
  refused: ["新按键已记下，窗口外暂时还不能用", "请看看对应功能是否打开，以及这个组合是否已被其他应用占用。"],
  notRegistered: ["新按键已记下，窗口外暂时还不能用", "窗口外使用暂时没能启用，请再试一次或换个按键组合。"],
  done: ["新按键已记下"],
};

const RESET: Notices = {
  notStored: ["原来的按键没能恢复"],
  refused: ["原按键已恢复，窗口外暂时还不能用", "请看看对应功能是否打开，以及原来的组合是否已被其他应用占用。"],
  notRegistered: ["原按键已恢复，窗口外使用没能启用"],
  done: ["已经用回原来的按键"],
};

const PAUSED: Notices = {
  notStored: ["这个按键没能暂停"],
  notRegistered: ["按键已暂停，窗口外使用的同步遇到了问题"],
  done: ["这个按键已暂停"],
};

const ALL_RESET: Notices = {
  notStored: ["所有原来的按键没能恢复"],
  refused: ["原来的按键已恢复，部分窗口外按键还不能用", "检查相关功能和系统按键后，再试一次原来的组合。"],
  notRegistered: ["原来的按键已恢复，但窗口外按键没能重新启用"],
  done: ["已经用回所有原来的按键"],
};

/** The key under which the shortcuts of this operating system are stored. */
export function shortcutPlatform(): "mac" | "win" {
  return isMac() ? "mac" : "win";
}

/** A `combo` of null disables the shortcut. Returns whether the change was saved. */
export function setShortcut(store: Store, shortcut: ShortcutDefinition, combo: string | null): Promise<boolean> {
  const overrides = store.get(shortcutOverridesAtom);
  const own = { ...overrides[shortcut.id], [shortcutPlatform()]: combo };
  return change({ ...overrides, [shortcut.id]: own }, combo === null ? PAUSED : RECORDED, shortcut);
}

export function resetShortcut(store: Store, shortcut: ShortcutDefinition): Promise<boolean> {
  const { [shortcut.id]: _own, ...others } = store.get(shortcutOverridesAtom);
  return change(others, RESET, shortcut);
}

export function resetAllShortcuts(store: Store): Promise<boolean> {
  const hadPaused = Object.values(store.get(shortcutOverridesAtom)).some(
    ({ mac, win }) => mac === null || win === null,
  );
  return change({}, hadPaused ? { ...ALL_RESET, done: [ALL_RESET.done[0], "曾暂停的按键也重新可用了"] } : ALL_RESET);
}

export async function setSendKey(store: Store, sendWithCmdEnter: boolean): Promise<void> {
  if (store.get(sendWithCmdEnterAtom) === sendWithCmdEnter) return;
  if (await save({ sendWithCmdEnter }, ["发送按键没能记下"])) tell("success", ["发送按键已记下"]);
}

async function save(changes: Partial<SettingValues>, notStored: Notice): Promise<boolean> {
  try {
    await pageBridge.updateSettings(changes);
    return true;
  } catch (error) {
    console.error("[快捷键] 保存失败:", error);
    tell("error", notStored);
    return false;
  }
}

/** Without `only`, the change affects all shortcuts. */
async function change(shortcutOverrides: ShortcutOverrides, notices: Notices, only?: ShortcutDefinition) {
  if (!(await save({ shortcutOverrides }, notices.notStored))) return false;
  const warning = !only || only.global ? await registerGlobally(notices, only?.id) : undefined;
  tell(warning ? "warning" : "success", warning ?? notices.done);
  return true;
}

/** Returns a warning, if there is one. */
async function registerGlobally(notices: Notices, onlyId?: string): Promise<Notice | undefined> {
  let status: GlobalShortcutStatus;
  try {
    status = await pageBridge.reregisterGlobalShortcuts();
  } catch (error) {
    console.error("[快捷键] 重新注册全局快捷键失败:", error);
    return notices.notRegistered;
  }
  const isRefused = Object.entries(status).some(
    ([id, isRegistered]) => isRegistered === false && id === (onlyId ?? id),
  );
  return isRefused ? notices.refused : undefined;
}

function tell(tone: "success" | "warning" | "error", [title, description]: Notice): void {
  toast[tone](title, { id: `shortcut-save-${tone}`, description });
}
