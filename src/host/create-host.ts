// The desktop host for real use: windows of an installed browser, and the services of the system's desktop.

import { dirname, join } from "node:path";
import { createApp, quitWhenAsked } from "./app.ts";
import { applicationMenu } from "./application-menu.ts";
import { createBadge } from "./badge.ts";
import { createCapture } from "./capture.ts";
import { createPageClipboard, systemClipboard } from "./clipboard.ts";
import { watchColorScheme } from "./color-scheme.ts";
import { createDialogs } from "./dialogs/dialogs.ts";
import { createSystemDialogs } from "./dialogs/system-dialogs.ts";
import { createDisplays } from "./displays.ts";
import { createFolders } from "./folders.ts";
import type { Host, HostOptions } from "./host.ts";
import { createNotify } from "./notify.ts";
import { createPanels } from "./panels/panels.ts";
import { createPaste } from "./paste.ts";
import { createPointer } from "./pointer.ts";
import { createPower } from "./power.ts";
import { runProgram } from "./run-program.ts";
import { createSecrets, keyFiles, userKeyFolder, userKeyring } from "./secrets.ts";
import { createShell } from "./shell.ts";
import { createShortcuts } from "./shortcuts/shortcuts.ts";
import { createTray } from "./tray/tray.ts";
import { utility } from "./utility/utility.ts";
import { createWindowParts } from "./window-host.ts";

export async function createHost(options: HostOptions): Promise<Host> {
  const { windows, channel, files, browser, port, onScreen, visible, system } = await createWindowParts(options);
  // Tests must not change the person's own keys.
  const testKeys = keyFiles(join(options.folder, "keys"));
  const keyPlaces = options.test
    ? { keyring: testKeys, "key-file": testKeys }
    : { keyring: userKeyring, "key-file": keyFiles(userKeyFolder()) };
  const folders = createFolders(options.test ? { run: null, home: dirname(options.folder) } : { run: runProgram });
  const dialogs = createDialogs(browser, onScreen ? createSystemDialogs(process.platform, runProgram) : null);
  const clipboard = visible ? systemClipboard : createPageClipboard(browser);
  const anyPage = { page: () => browser.page() ?? browser.panelPage?.() ?? null };
  const displays = createDisplays(anyPage);
  let partitions: ReturnType<typeof loadPartitions> | undefined;
  async function loadPartitions() {
    const { createPartitions } = await import("./partitions/partitions.ts");
    return createPartitions({ ...options, channel, files, dialogs, clipboard, folders, port, windowBrowser: browser });
  }
  const app = createApp(options, {
    closePages: browser.closePages,
    end: async () => void (await Promise.all([browser.end(), partitions?.then(({ end }) => end())])),
  });
  quitWhenAsked(app);
  return {
    app,
    windows,
    channel,
    files,
    utility,
    capture: createCapture(port),
    secrets: createSecrets(join(options.folder, "secrets.json"), keyPlaces),
    dialogs,
    clipboard,
    notify: createNotify(anyPage),
    displays,
    shell: createShell({
      browser,
      run: runProgram,
      scheme: watchColorScheme(browser, onScreen ? runProgram : null),
    }),
    folders,
    partitions: () => (partitions ??= loadPartitions()),
    power: createPower(browser),
    menu: applicationMenu,
    tray: createTray(process.platform, visible ? system : null),
    badge: createBadge(process.platform, visible ? system : null),
    panels: createPanels(system, windows),
    shortcuts: createShortcuts(system),
    pointer: createPointer(system, displays),
    paste: createPaste(system),
  };
}
