// The process that shows the icon on Windows. It ends with the core.
import { native } from "../system/native.ts";
import { connectToParent } from "../utility/parent.ts";
import type { ToTray } from "./helper-tray.ts";
import { createNotifyIcon } from "./notify-icon.ts";

const take = createNotifyIcon(native, (message): void => parent?.post(message));
// Before the line's own listener ends this process: an icon that is left behind stays until the pointer touches it.
process.on("disconnect", () => take({ close: true }));
const parent = connectToParent((message) => take(message as ToTray));
