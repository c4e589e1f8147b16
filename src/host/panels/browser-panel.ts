// A panel that is made from a normal window of the browser. The window is found by a unique title, changed with
// functions of the system, and cut to the area of its page.
import { randomUUID } from "node:crypto";
import { oneAtATime } from "@velmora/shared/utils/one-at-a-time.ts";
import { BrowserGoneError } from "../browser/pipe.ts";
import type { HostWindow, Panel, PanelOptions, Rect, Windows } from "../host.ts";
import { type SystemWindows, waitFor } from "./system-windows.ts";

/**
 * The smallest window that the browser allows. If a panel is smaller, only the top left corner of such a window is
 * visible.
 */
const SMALLEST = { width: 240, height: 100 };
const FIND_LIMIT_MS = 5000;
const FOLLOW_LIMIT_MS = 1000;
/** Some time after a change of size, the browser draws its frame again, which makes the whole window visible. */
const CUT_AGAIN_MS = [100, 400];

const MEASURE = `({ width: outerWidth, page: [innerWidth, innerHeight].map((side) => side * devicePixelRatio) })`;

export async function createBrowserPanel(
  windows: Windows,
  system: SystemWindows | null,
  { kind, url, width, height, background, bridgeScript }: PanelOptions,
): Promise<Panel> {
  const title = `Velmora ${randomUUID()}`;
  const foreground = system?.foreground() ?? 0;
  const window = await windows.create({
    url: `data:text/html,${encodeURIComponent(`<html style="background:${background}"><title>${title}</title>`)}`,
    width: Math.max(width, SMALLEST.width),
    height: Math.max(height, SMALLEST.height),
    panel: true,
    title,
    background,
    bridgeScript,
  });
  const isLoaded = firstLoad(window);
  try {
    const id = system ? await find(system, title, isLoaded) : 0;
    if (system && id) await system.hide(id);
    const isPanel = system !== null && id !== 0 && system.makePanel(id, kind);
    if (system && foreground) await giveFocusBack(system, foreground);
    if (!isPanel && kind === "indicator") throw new Error("this desktop cannot show a window without the focus");
    await isLoaded;
    await window.page.load(url);
    if (system && id && !isPanel) system.show(id);
    return panelOf(window, isPanel ? frameless(window, system, id, kind) : framed(window));
  } catch (error) {
    window.destroy();
    throw error;
  }
}

/**
 * Finds the window's number. The time limit begins only when the page has loaded, since a browser that is just starting
 * on a busy machine may take very long.
 */
async function find(system: SystemWindows, title: string, isLoaded: Promise<void>): Promise<number> {
  let isOver = false;
  const end = () => {
    isOver = true;
  };
  isLoaded.then(end, end);
  await waitFor(() => system.find(title) || isOver, Number.POSITIVE_INFINITY);
  if (isOver) await isLoaded;
  return waitFor(() => system.find(title), FIND_LIMIT_MS);
}

interface Appearance {
  show(place: Rect): Promise<void>;
  hide(): Promise<void>;
}

function panelOf(window: HostWindow, appearance: Appearance): Panel {
  let isVisible = false;
  let isDestroyed = false;
  const alive = () => !isDestroyed && window.alive();
  function destroy(): void {
    isDestroyed = true;
    window.destroy();
  }
  // The changes that made the window a panel are lost when the browser ends. The owner then creates another panel.
  window.page.on("gone", destroy);
  // If the window has kept its frame, people can show it again from the system's bar.
  window.on("show", () => {
    isVisible = true;
  });
  /** One after another, since showing and hiding take some time. */
  const inOrder = oneAtATime();
  const change = (step: () => Promise<void>) => inOrder(() => (alive() ? step() : undefined));
  return {
    page: window.page,
    show(place) {
      isVisible = true;
      return change(async () => (isVisible ? appearance.show(place) : undefined));
    },
    hide() {
      if (isVisible) {
        change(appearance.hide).catch((error) => console.warn("[host] a panel could not be hidden:", error));
      }
      isVisible = false;
    },
    setText() {},
    isVisible: () => isVisible && alive(),
    alive,
    destroy,
  };
}

/** For systems on which the window can't be changed. It keeps its frame, and is minimised instead of hidden. */
function framed(window: HostWindow): Appearance {
  return {
    async show(place) {
      window.setBounds(place);
      window.show();
    },
    hide: async () => window.hide(),
  };
}

function frameless(window: HostWindow, system: SystemWindows, id: number, kind: PanelOptions["kind"]): Appearance {
  let placed: { place: string; area: Rect; at: { x: number; y: number } } | undefined;

  /**
   * The browser's own frame around the page, in pixels of the screen, and the number of these pixels for each unit of
   * the page.
   */
  async function measure() {
    const { width, page } = (await window.page.run(MEASURE)) as { width: number; page: [number, number] };
    const size = system.size(id);
    const side = Math.max(0, Math.round((size.width - page[0]) / 2));
    // Rounded, since the browser may still include the system's thin frame, which is already gone.
    const scale = Math.round((size.width / width) * 20) / 20 || 1;
    return { side, top: Math.max(0, Math.round(size.height - page[1] - side)), scale };
  }

  async function moveTo(place: Rect) {
    const { side, top, scale } = await measure();
    const bounds = {
      x: Math.round(place.x - side / scale),
      y: Math.round(place.y - top / scale),
      width: Math.round(Math.max(place.width, SMALLEST.width) + (2 * side) / scale),
      height: Math.round(Math.max(place.height, SMALLEST.height) + (top + side) / scale),
    };
    window.setBounds(bounds);
    await waitFor(() => Math.abs(system.size(id).height - bounds.height * scale) < 2, FOLLOW_LIMIT_MS);
    const pixels = (units: number) => Math.round(units * scale);
    return {
      place: JSON.stringify(place),
      area: { x: side, y: top, width: pixels(place.width), height: pixels(place.height) },
      at: { x: pixels(bounds.x), y: pixels(bounds.y) },
    };
  }

  const cut = () => placed && window.alive() && system.cut(id, placed.area, kind);

  return {
    async show(place) {
      if (placed?.place !== JSON.stringify(place)) placed = await moveTo(place);
      cut();
      system.show(id, placed);
      for (const delay of CUT_AGAIN_MS) setTimeout(cut, delay).unref();
      if (kind === "indicator") return;
      system.activate(id);
      // Otherwise only the window would have the focus, but not its page.
      window.focus();
    },
    hide: () => system.hide(id),
  };
}

/** A new window gets the focus, so that must be given back to the window that had it before. */
async function giveFocusBack(system: SystemWindows, window: number): Promise<void> {
  if (system.foreground() !== window) system.activate(window);
  await waitFor(() => system.foreground() === window, FOLLOW_LIMIT_MS);
}

/** Rejects if the browser ends first. Resolves even if loading has failed, since the next step reports that. */
function firstLoad(window: HostWindow): Promise<void> {
  const load = new Promise<void>((resolve, reject) => {
    window.page.on("loaded", resolve);
    window.page.on("failed", () => resolve());
    window.page.on("closed", resolve);
    window.page.on("gone", () => reject(new BrowserGoneError()));
  });
  // Avoids an unhandled rejection, since the promise is only awaited later.
  load.catch(() => {});
  return load;
}
