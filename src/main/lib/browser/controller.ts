// Everything that the agent's tools and the panel can do with the managed browser, on one shared state. Each operation takes
// the id of an agent session first.
import { close, closeTab, dispose } from "./closing.ts";
import { act, click, drag, fill, hover, press, upload } from "./input.ts";
import type { BrowserNeeds } from "./managed-browser.ts";
import type { Browser } from "./model.ts";
import {
  goBackDisplay,
  goForwardDisplay,
  navigate,
  navigateDisplay,
  open,
  previewOpen,
  reloadDisplay,
} from "./navigation.ts";
import { find, observe } from "./observation.ts";
import { minimize, setLayout } from "./presentation.ts";
import { cancelSession } from "./queue.ts";
import { SEARCH_ORIGINS } from "./rules/destinations.ts";
import { screenshot } from "./screenshot.ts";
import { domAction, evaluate, extract, scroll, selectOption } from "./scripts.ts";
import { getState } from "./state.ts";
import { createDisplayTab, createNewTab, listTabs, selectAgentTab, selectTab } from "./tab-operations.ts";
import { waitFor } from "./waiting.ts";

const OPERATIONS = {
  ...{ getState, listTabs, createNewTab, createDisplayTab, selectAgentTab, selectTab, closeTab, close, dispose },
  ...{ open, navigate, navigateDisplay, previewOpen, goBackDisplay, goForwardDisplay, reloadDisplay },
  ...{ setLayout, minimize, cancelSession },
  ...{ observe, find, click, hover, drag, fill, press, waitFor, act },
  ...{ domAction, scroll, extract, selectOption, evaluate, upload, screenshot },
};

type Bound<Operation> = Operation extends (browser: Browser, ...args: infer Args) => infer Result
  ? (...args: Args) => Result
  : never;

export type BrowserController = { [Name in keyof typeof OPERATIONS]: Bound<(typeof OPERATIONS)[Name]> };

export async function createBrowserController(needs: BrowserNeeds): Promise<BrowserController> {
  const testOrigins = (needs.host.app.test && process.env.VELMORA_SEARCH_ORIGINS) || "";
  const [primary, fallback] = testOrigins.split(",").map((origin) => URL.parse(origin)?.origin);
  const browser: Browser = {
    partitions: await needs.host.partitions(),
    version: needs.host.app.version,
    platform: needs.host.app.platform,
    searchOrigins: primary && fallback ? [primary, fallback] : SEARCH_ORIGINS,
    getOwner: needs.getMainWindow,
    sessions: new Map(),
    presentation: null,
    latestPresentationRevision: 0,
  };
  const bound = Object.entries(OPERATIONS).map(([name, operation]) => [
    name,
    (...args: unknown[]) => Reflect.apply(operation, undefined, [browser, ...args]),
  ]);
  return Object.fromEntries(bound);
}
