import type { BrowserState } from "@velmora/shared/types/managed-browser.ts";
import { createStore } from "jotai";
import { expect, test } from "vitest";
import { applyBrowserChangeAtom, isBrowserOpen, minimizeBrowserAtom, showBrowserAtom } from "./cells.ts";

test("a minimised browser stays hidden until the person opens it or a new browser starts", () => {
  const store = createStore();
  const tell = (change: object) => store.set(applyBrowserChangeAtom, { sessionId: "a", ...change } as BrowserState);
  const isOpen = () => isBrowserOpen(store.get, "a");
  tell({ title: "一" });
  expect(isOpen()).toBe(true);
  store.set(minimizeBrowserAtom, "a", true);
  tell({ title: "二" });
  expect(isOpen()).toBe(false);
  store.set(showBrowserAtom, "a");
  expect(isOpen()).toBe(true);
  store.set(minimizeBrowserAtom, "a", true);
  tell({ closed: true });
  tell({ title: "三" });
  expect(isOpen()).toBe(true);
});
