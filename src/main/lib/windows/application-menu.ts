// The application menu, for systems on which programs have one, with the program's own command.
import type { Host, Menu, MenuItem } from "../../../host/host.ts";

const SEPARATOR: MenuItem = { role: "separator" };

export function installApplicationMenu({ app, channel, menu }: Pick<Host, "app" | "channel" | "menu">): void {
  if (menu.available()) menu.set(createApplicationMenu(app.platform));
  // The page handles the menu's shortcut first. It only gets this command if it hasn't used the keys itself.
  channel.on("menu:key", ({ page }) => page.send("menu:close-tab"));
}

export function createApplicationMenu(platform: NodeJS.Platform): Menu[] {
  const isMac = platform === "darwin";
  const onMac = (...items: MenuItem[]) => (isMac ? items : []);
  const elsewhere = (...items: MenuItem[]) => (isMac ? [] : items);
  const own: Menu = {
    label: "Velmora个人版",
    items: [
      { role: "about", label: "关于Velmora个人版" },
      SEPARATOR,
      { role: "services", label: "服务" },
      SEPARATOR,
      { role: "hide", label: "隐藏Velmora" },
      { role: "hideOthers", label: "隐藏其他" },
      { role: "unhide", label: "显示全部" },
      SEPARATOR,
      { role: "quit", label: "退出Velmora" },
    ],
  };
  const common: Menu[] = [
    {
      label: "文件",
      items: [
        { event: "menu:close-tab", label: "关闭标签页", accelerator: "CmdOrCtrl+W" },
        ...elsewhere(SEPARATOR, { role: "quit", label: "退出" }),
      ],
    },
    {
      label: "编辑",
      items: [
        { role: "undo", label: "撤销" },
        { role: "redo", label: "重做" },
        SEPARATOR,
        { role: "cut", label: "剪切" },
        { role: "copy", label: "复制" },
        { role: "paste", label: "粘贴" },
        ...onMac({ role: "pasteAndMatchStyle", label: "粘贴并匹配样式" }),
        { role: "delete", label: "删除" },
        ...elsewhere(SEPARATOR),
        { role: "selectAll", label: "全选" },
      ],
    },
    {
      label: "视图",
      items: [
        { role: "reload", label: "重新加载" },
        { role: "forceReload", label: "强制重新加载" },
        { role: "toggleDevTools", label: "切换开发者工具" },
        SEPARATOR,
        { role: "resetZoom", label: "重置缩放" },
        { role: "zoomIn", label: "放大" },
        { role: "zoomOut", label: "缩小" },
        SEPARATOR,
        { role: "toggleFullScreen", label: "切换全屏" },
      ],
    },
    {
      label: "窗口",
      items: [
        { role: "minimize", label: "最小化" },
        { role: "zoom", label: "缩放" },
        ...onMac(SEPARATOR, { role: "front", label: "前置全部窗口" }, SEPARATOR, { role: "window", label: "窗口" }),
        ...elsewhere({ role: "close", label: "关闭" }),
      ],
    },
  ];
  return isMac ? [own, ...common] : common;
}
