// A menu that is drawn by the desktop. It requests the entries when the menu is opened, and reports the one that was
// chosen.
import type { TrayEntry } from "../host.ts";
import type { BusInterface, SessionBus } from "./session-bus.ts";

const NAME = "com.canonical.dbusmenu";

const DESCRIPTION: BusInterface = {
  name: NAME,
  methods: {
    GetLayout: ["iias", "u(ia{sv}av)"],
    GetGroupProperties: ["aias", "a(ia{sv})"],
    GetProperty: ["is", "v"],
    Event: ["isvu", ""],
    EventGroup: ["a(isvu)", "ai"],
    AboutToShow: ["i", "b"],
    AboutToShowGroup: ["ai", "aiai"],
  },
  properties: { Version: "u", Status: "s", TextDirection: "s", IconThemePath: "as" },
  signals: { LayoutUpdated: ["ui"], ItemsPropertiesUpdated: ["a(ia{sv})a(ias)"] },
};

type Variant = [signature: string, value: unknown];
type Properties = [name: string, value: Variant][];
/** The format of the protocol: id, properties, and the entries of the submenu. */
type Layout = [id: number, properties: Properties, children: Variant[]];

export function exportMenu(bus: SessionBus, path: string, readEntries: () => TrayEntry[]): void {
  /** The entries by their id. The first one is the menu itself. */
  let known: TrayEntry[] = [];
  let revision = 0;

  function refresh(): void {
    known = [{ entries: readEntries() }];
    revision++;
    // Submenus come after their parents, so that the ids of each level are consecutive.
    for (const entry of known) known.push(...(entry.entries ?? []));
  }

  function layoutOf(id: number, depth: number): Layout {
    const entry = known[id] ?? {};
    const below = depth === 0 ? [] : (entry.entries ?? []);
    const children = below.map((child): Variant => ["(ia{sv}av)", layoutOf(known.indexOf(child), depth - 1)]);
    return [id, propertiesOf(entry), children];
  }

  const menu = {
    Version: 3,
    Status: "normal",
    TextDirection: "ltr",
    IconThemePath: [],
    GetLayout(parent: number, depth: number) {
      if (revision === 0) refresh();
      return [revision, layoutOf(parent, depth)];
    },
    GetGroupProperties: (ids: number[]) =>
      (ids.length > 0 ? ids : [...known.keys()]).map((id) => [id, propertiesOf(known[id] ?? {})]),
    GetProperty: (id: number, name: string) =>
      propertiesOf(known[id] ?? {}).find(([property]) => property === name)?.[1] ?? ["s", ""],
    Event(id: number, event: string) {
      if (event === "clicked") known[id]?.onClick?.();
    },
    EventGroup(events: [id: number, event: string][]) {
      for (const [id, event] of events) menu.Event(id, event);
      return [];
    },
    /** True tells the desktop to request the entries again. */
    AboutToShow(id: number) {
      if (id !== 0) return false;
      refresh();
      bus.sendSignal(path, NAME, "LayoutUpdated", "ui", [revision, 0]);
      return true;
    },
    AboutToShowGroup: (ids: number[]) => [ids.filter((id) => menu.AboutToShow(id)), []],
  };
  bus.exportInterface(menu, path, DESCRIPTION);
}

function propertiesOf({ label, disabled, entries }: TrayEntry): Properties {
  if (label === undefined) return entries ? [["children-display", ["s", "submenu"]]] : [["type", ["s", "separator"]]];
  return [
    // A single underscore would mark a shortcut key.
    ["label", ["s", label.replaceAll("_", "__")]],
    ["enabled", ["b", !disabled]],
    ...(entries ? ([["children-display", ["s", "submenu"]]] satisfies Properties) : []),
  ];
}
