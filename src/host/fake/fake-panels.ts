// Panels, global shortcuts and pasting of the fake host.
import type { Panel, PanelOptions, Panels, Paste, Rect, Shortcuts } from "../host.ts";
import { parseAccelerator } from "../shortcuts/accelerator.ts";
import type { Recorder } from "./fake-host.ts";
import type { FakePage, FakeWindows } from "./fake-windows.ts";

export interface FakePanel extends Panel {
  readonly options: PanelOptions;
  readonly page: FakePage;
  /** Where it is shown; null while it is hidden. */
  place: Rect | null;
  text: string;
}

export interface FakePanels extends Panels {
  /** Every panel so far, also those that are gone. */
  readonly made: FakePanel[];
}

export function createFakePanels(windows: FakeWindows): FakePanels {
  const made: FakePanel[] = [];
  return {
    made,
    available: () => true,
    async create(options) {
      const window = await windows.create({ ...options, panel: true });
      const panel: FakePanel = {
        options,
        page: window.page,
        place: null,
        text: "",
        async show(place) {
          panel.place = place;
        },
        hide() {
          panel.place = null;
        },
        setText(text) {
          panel.text = text;
        },
        isVisible: () => window.alive() && panel.place !== null,
        alive: window.alive,
        destroy: window.destroy,
      };
      made.push(panel);
      return panel;
    },
  };
}

export interface FakeShortcuts extends Shortcuts {
  /** What a press does, by the text of each combination that is held. One that is put here counts as taken. */
  readonly held: Map<string, () => unknown>;
}

export function createFakeShortcuts(): FakeShortcuts {
  const held: FakeShortcuts["held"] = new Map();
  return {
    held,
    available: () => true,
    async register(accelerator, onPress) {
      parseAccelerator(accelerator, false);
      if (held.has(accelerator)) return null;
      held.set(accelerator, onPress);
      return () => void held.delete(accelerator);
    },
  };
}

export interface FakePaste extends Paste {
  /** While it is set, pasting fails with it. */
  failure: Error | null;
}

export function createFakePaste(record: Recorder): FakePaste {
  const paste: FakePaste = {
    failure: null,
    available: () => true,
    async press() {
      if (paste.failure) throw paste.failure;
      record("paste.press");
    },
  };
  return paste;
}
