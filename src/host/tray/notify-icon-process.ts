// The process that shows the icon on Windows. It ends with the core.
import { native } from "../system/native.ts";
import { connectToParent } from "../utility/parent.ts";
import type { ToTray } from "./helper-tray.ts";
import { createNotifyIcon } from "./notify-icon.ts";

const take = createNotifyIcon(native, (message): void => parent?.post(message));
// Added before the listener that ends this process. If the icon isn't removed, it stays until the pointer touches it.
process.on("disconnect", () => take({ close: true }));
const parent = connectToParent((message) => take(message as ToTray));
