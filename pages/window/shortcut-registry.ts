// Keyboard shortcuts inside the window. Components register handlers for the id of a shortcut, and one listener
// determines the id for each key press. It runs before the handlers of editors.
import type { ShortcutOverride } from "@velmora/shared/types/settings.ts";
import { useEffect, useEffectEvent } from "react";
import { settingAtom } from "../state/settings.ts";
import { isMac, type KeyCombo, matchesCombo, parseKeyCombo, sameCombo } from "./key-combos.ts";
import { SHORTCUT_DEFINITIONS } from "./shortcut-table.ts";

export type ShortcutOverrides = Record<string, ShortcutOverride>;

/** The key combinations that the person has changed. */
export const shortcutOverridesAtom = settingAtom("shortcutOverrides");
/** Whether messages are sent with Command+Enter or Ctrl+Enter instead of Enter. */
export const sendWithCmdEnterAtom = settingAtom("sendWithCmdEnter");

interface Handler {
  callback: () => void;
  /** While an exclusive handler is registered, the others aren't called. */
  exclusive: boolean;
}

const handlers = new Map<string, Set<Handler>>();
let overrides: ShortcutOverrides = {};
let combos: [id: string, combo: KeyCombo][] = [];
let installed = false;
let recorders = 0;
let covers = 0;

/** Returns the current key combination, or null if the person has disabled the shortcut. */
export function getShortcutCombo(id: string): string | null {
  const system = isMac() ? "mac" : "win";
  const own = overrides[id]?.[system];
  if (own === null) return null;
  if (own) return own;
  const definition = SHORTCUT_DEFINITIONS.find((candidate) => candidate.id === id);
  return (system === "mac" ? definition?.defaultMac : definition?.defaultWin) ?? "";
}

export function setShortcutOverrides(next: ShortcutOverrides): void {
  overrides = next;
  indexCombos();
}

export function registerShortcutHandler(id: string, callback: () => void, options: { exclusive?: boolean } = {}) {
  const handler: Handler = { callback, exclusive: options.exclusive ?? false };
  const registered = handlers.get(id) ?? new Set();
  handlers.set(id, registered.add(handler));
  return () => {
    registered.delete(handler);
    if (registered.size === 0 && handlers.get(id) === registered) handlers.delete(id);
  };
}

/** Further calls have no effect. */
export function installShortcutDispatcher(): void {
  if (installed) return;
  installed = true;
  indexCombos();
  window.addEventListener("keydown", dispatchShortcut, { capture: true });
}

export function useShortcut(
  id: string,
  callback: () => void,
  enabled = true,
  { exclusive = false }: { exclusive?: boolean } = {},
): void {
  const run = useEffectEvent(callback);
  useEffect(() => {
    if (enabled) return registerShortcutHandler(id, () => run(), { exclusive });
  }, [id, enabled, exclusive]);
}

/** Disables all shortcuts until the returned function is called. Used while a new combination is being recorded. */
export function disableShortcuts(): () => void {
  recorders++;
  return () => {
    recorders--;
  };
}

/**
 * For components that cover the page. Until the returned function is called, shortcuts can close the component, but
 * don't open anything behind it.
 */
export function coverShortcuts(): () => void {
  covers++;
  return () => {
    covers--;
  };
}

/** For components with their own key listeners. */
export function areShortcutsBlocked(): boolean {
  return recorders + covers > 0;
}

/** Returns the id of another shortcut with the same keys, including global and fixed ones. */
export function findShortcutConflict(combo: string, skipId: string): string | null {
  const wanted = parseKeyCombo(combo);
  const clash = SHORTCUT_DEFINITIONS.find(({ id }) => {
    const own = id !== skipId && getShortcutCombo(id);
    return own && sameCombo(parseKeyCombo(own), wanted);
  });
  return clash?.id ?? null;
}

function indexCombos(): void {
  combos = SHORTCUT_DEFINITIONS.flatMap(({ id, global }) => {
    const combo = global ? null : getShortcutCombo(id);
    return combo ? [[id, parseKeyCombo(combo)]] : [];
  });
}

/**
 * Only the first matching row of the table is used, even if it has no handler, so that a key combination always has the
 * same meaning.
 */
export function dispatchShortcut(event: KeyboardEvent): void {
  if (event.isComposing || recorders > 0 || isKeyOfEditor(event)) return;
  const id = combos.find(([, combo]) => matchesCombo(event, combo))?.[0];
  const registered = id && handlers.get(id);
  if (!registered) return;
  event.preventDefault();
  event.stopPropagation();
  if (covers > 0 && id !== "close-tab") return;
  const exclusive = [...registered].findLast((handler) => handler.exclusive);
  for (const handler of exclusive ? [exclusive] : [...registered]) handler.callback();
}

/** Editable elements list the letters in `data-own-keys` for which they handle Ctrl or Command themselves. */
export function isKeyOfEditor({ target, key, metaKey, ctrlKey, shiftKey, altKey }: KeyboardEvent): boolean {
  const element = target as HTMLElement | null;
  if (!element?.isContentEditable || !(metaKey || ctrlKey) || shiftKey || altKey) return false;
  return element.dataset.ownKeys?.split(" ").includes(key.toLowerCase()) ?? false;
}
