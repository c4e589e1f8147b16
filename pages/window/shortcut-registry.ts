// Keyboard shortcuts inside the window: components register for an id, and one listener finds out which id a key press
// belongs to. It hears keys before any editor does.
import type { ShortcutOverride } from "@velmora/shared/types/settings.ts";
import { useEffect, useEffectEvent } from "react";
import { settingAtom } from "../state/settings.ts";
import { isMac, type KeyCombo, matchesCombo, parseKeyCombo, sameCombo } from "./key-combos.ts";
import { SHORTCUT_DEFINITIONS } from "./shortcut-table.ts";

export type ShortcutOverrides = Record<string, ShortcutOverride>;

/** What the person changed. */
export const shortcutOverridesAtom = settingAtom("shortcutOverrides");
/** Composers send with the command or control key and Enter, instead of Enter alone. */
export const sendWithCmdEnterAtom = settingAtom("sendWithCmdEnter");

interface Handler {
  callback: () => void;
  /** While this handler is registered, the others are not called. */
  exclusive: boolean;
}

const handlers = new Map<string, Set<Handler>>();
let overrides: ShortcutOverrides = {};
let combos: [id: string, combo: KeyCombo][] = [];
let installed = false;
let recorders = 0;
let covers = 0;

/** The keys that count right now; null when the person switched the shortcut off. */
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

/** Calling it again changes nothing. */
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

/** No key runs a command until the returned function is called: the person is recording a new combination. */
export function restShortcuts(): () => void {
  recorders++;
  return () => {
    recorders--;
  };
}

/**
 * Call this when something covers the page: until the returned function is called, keys can close it, but open nothing
 * behind it.
 */
export function coverShortcuts(): () => void {
  covers++;
  return () => {
    covers--;
  };
}

/** For those who listen to keys themselves. */
export function areShortcutsResting(): boolean {
  return recorders + covers > 0;
}

/** Another shortcut that has the same keys. Global and fixed ones count too. */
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
 * Runs the first row of the table that matches, even if nobody listens to it. So the same keys always mean the same
 * thing.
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

/**
 * An editable text names in `data-own-keys` the letters that it keeps for itself when they come with the command key.
 */
export function isKeyOfEditor({ target, key, metaKey, ctrlKey, shiftKey, altKey }: KeyboardEvent): boolean {
  const element = target as HTMLElement | null;
  if (!element?.isContentEditable || !(metaKey || ctrlKey) || shiftKey || altKey) return false;
  return element.dataset.ownKeys?.split(" ").includes(key.toLowerCase()) ?? false;
}
