// The tools of a run, on services of their own over a fake desktop.
import { createFakeHost } from "../../../host/fake/fake-host.ts";
import { ManagedBrowser } from "../browser/managed-browser.ts";
import { createRunTools } from "./run-tools.ts";

export function createTestRunTools(host = createFakeHost()) {
  return createRunTools({ browser: new ManagedBrowser({ host, getMainWindow: () => null }) });
}
