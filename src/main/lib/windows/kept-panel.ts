// A panel that is created when it is first needed and then only hidden. If it was lost, it is created again.
import type { Host, Panel, PanelKind, Rect } from "../../../host/host.ts";
import { getSettings } from "../settings/settings-service.ts";
import { BRIDGE_SCRIPT, pageBackground, startsDark } from "./window-rules.ts";

export type PanelHost = Pick<Host, "panels" | "pointer" | "shell">;

export interface KeptPanelOptions {
  kind: PanelKind;
  /** The kind of window, which is part of the page's address. */
  window: string;
  width: number;
  height: number;
  /** The position of its upper edge, on the display with the pointer. */
  top(workArea: Rect): number;
}

export interface KeptPanel {
  get(): Panel | null;
  /** Null if it was hidden again before it was visible. */
  show(): Promise<Panel | null>;
  hide(): void;
  /** Also true while it is being created. */
  isShown(): boolean;
  destroy(): void;
}

export function keepPanel(host: PanelHost, { kind, window, width, height, top }: KeptPanelOptions): KeptPanel {
  let panel: Panel | null = null;
  let making: Promise<Panel> | null = null;
  /** The present call of `show`. Another object or null means that it was replaced or hidden. */
  let wish: object | null = null;
  const get = () => (panel?.alive() ? panel : null);

  async function make(): Promise<Panel> {
    const dark = startsDark(getSettings(), host.shell.prefersDark());
    const look = { background: pageBackground(dark), color: pageBackground(!dark) };
    const url = `/index.html?window=${window}`;
    try {
      panel = await host.panels.create({ kind, url, width, height, bridgeScript: BRIDGE_SCRIPT, ...look });
      return panel;
    } finally {
      making = null;
    }
  }

  async function place(): Promise<Rect> {
    const area = (await host.pointer.display())?.workArea ?? { x: 0, y: 0, width, height };
    return { x: Math.round(area.x + (area.width - width) / 2), y: Math.round(top(area)), width, height };
  }

  return {
    get,
    async show() {
      const mine = {};
      wish = mine;
      try {
        if (!get() && !making) making = make();
        const shown = get() ?? (await making!);
        const bounds = await place();
        if (wish !== mine) return null;
        await shown.show(bounds);
        return shown;
      } finally {
        if (wish === mine) wish = null;
      }
    },
    hide() {
      wish = null;
      get()?.hide();
    },
    isShown: () => wish !== null || (get()?.isVisible() ?? false),
    destroy() {
      wish = null;
      get()?.destroy();
    },
  };
}
