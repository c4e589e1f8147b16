// The desktop host for real use: windows of an installed browser, and the services of the system's desktop.
import { join } from "node:path";
import { createApp } from "./app.ts";
import { createFakeHost } from "./fake/fake-host.ts";
import type { Host, HostOptions } from "./host.ts";
import { createSecrets, keyFiles, userKeyFolder, userKeyring } from "./secrets.ts";
import { utility } from "./utility/utility.ts";
import { createWindowParts } from "./window-host.ts";

export async function createHost(options: HostOptions): Promise<Host> {
  const { windows, channel, files, browser } = await createWindowParts(options);
  // A test leaves nothing in the person's own places.
  const testKeys = keyFiles(join(options.folder, "keys"));
  const keyPlaces = options.test
    ? { keyring: testKeys, "key-file": testKeys }
    : { keyring: userKeyring, "key-file": keyFiles(userKeyFolder()) };
  return {
    // The other services stand in until their real form is there.
    ...createFakeHost(),
    app: createApp(options, browser),
    windows,
    channel,
    files,
    utility,
    secrets: createSecrets(join(options.folder, "secrets.json"), keyPlaces),
  };
}
