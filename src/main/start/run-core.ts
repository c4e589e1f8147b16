// Starts the services, after it is certain that no other program runs on the data root. All imports of services begin
// here.
import type { Host } from "../../host/host.ts";
import { installNetwork } from "../lib/models/network.ts";
import type { FirstWindow } from "./first-window.ts";
import { openHandedFile } from "./handed-file.ts";
import { openInvitation } from "./invitation-link.ts";
import { QUIT_STEPS } from "./quit-steps.ts";
import { runStart } from "./run-start.ts";
import { createStartContext } from "./start-context.ts";
import { START_STEPS } from "./start-steps.ts";

export async function runCore(host: Host, dataRoot: string, first: FirstWindow): Promise<void> {
  installNetwork();
  const context = createStartContext(host, dataRoot, first);
  context.quitting.use(QUIT_STEPS, context);
  await runStart(START_STEPS, context);
  // Also called for starts that came before this line.
  host.app.onSecondStart(async ({ argv, cwd }) => {
    await context.mainWindow.showAndFocus();
    await openInvitation(argv, context);
    await openHandedFile(argv, cwd, context);
  });
}
