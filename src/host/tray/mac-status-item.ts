// The script that shows the icon in the menu bar of macOS. Its messages are `ToTray` and `FromTray`.

export const STATUS_ITEM_SCRIPT = `
const SQUARE = -2, ICON_SIZE = 18;
ObjC.registerSubclass({
  name: "VelmoraTray",
  methods: {
    "open:": { types: ["void", ["id"]], implementation: () => tell({ opening: true }) },
    "choose:": { types: ["void", ["id"]], implementation: (entry) => tell({ chosen: Number(entry.tag) }) },
  },
});
const target = $.VelmoraTray.alloc.init;
const item = $.NSStatusBar.systemStatusBar.statusItemWithLength(SQUARE);
function menuOf(lines) {
  const menu = $.NSMenu.alloc.init;
  menu.autoenablesItems = false;
  for (const { id, label, disabled, entries } of lines) {
    if (label === undefined) {
      menu.addItem($.NSMenuItem.separatorItem);
      continue;
    }
    const entry = $.NSMenuItem.alloc.initWithTitleActionKeyEquivalent(label, "choose:", "");
    entry.target = target;
    entry.tag = id;
    entry.enabled = !disabled;
    if (entries) entry.submenu = menuOf(entries);
    menu.addItem(entry);
  }
  return menu;
}
function onMessage({ show, menu, close }) {
  if (close) $.exit(0);
  if (menu) return item.popUpStatusItemMenu(menuOf(menu));
  const image = $.NSImage.alloc.initWithContentsOfFile(show.icon);
  image.size = $.NSMakeSize(ICON_SIZE, ICON_SIZE);
  image.template = true;
  item.button.image = image;
  item.button.toolTip = show.title;
  item.button.target = target;
  item.button.action = "open:";
  item.button.sendActionOn($.NSEventMaskLeftMouseUp | $.NSEventMaskRightMouseUp);
  tell({ ready: true });
}`;
