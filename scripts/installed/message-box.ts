// Tells a person something without a terminal and without our own windows.
import { spawnSync } from "node:child_process";

const TITLE = "Velmora";

/** Returns when it was closed. The text is never part of a script. */
export function showMessageBox(text: string): void {
  const boxes: Partial<Record<NodeJS.Platform, string[][]>> = {
    win32: [
      [
        "powershell",
        "-NoProfile",
        "-Command",
        `(New-Object -ComObject WScript.Shell).Popup($env:VELMORA_MESSAGE, 0, '${TITLE}', 16)`,
      ],
    ],
    darwin: [
      ["osascript", "-e", "on run {reason}", "-e", `display alert "${TITLE}" message reason`, "-e", "end run", text],
    ],
    linux: [
      ["zenity", "--error", "--no-markup", `--title=${TITLE}`, `--text=${text}`],
      ["kdialog", "--title", TITLE, "--error", text],
      ["xmessage", "-center", text],
    ],
  };
  const options = { env: { ...process.env, VELMORA_MESSAGE: text }, stdio: "ignore", windowsHide: true } as const;
  boxes[process.platform]?.some(([program, ...args]) => !spawnSync(program!, args, options).error);
}
