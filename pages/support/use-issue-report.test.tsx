import type { ReportDraft } from "@velmora/shared/types/issue-report.ts";
import { parseHTML } from "linkedom";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, test, vi } from "vitest";
import { type IssueReportModel, useIssueReport } from "./use-issue-report.ts";

const CONTEXT = {};
let report: IssueReportModel;

function Report() {
  report = useIssueReport(CONTEXT);
  return null;
}

async function open() {
  const root = createRoot(window.document.createElement("div"));
  await act(async () => root.render(<Report />));
  return () => act(async () => root.unmount());
}

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("a report that couldn't be stored is still there when it is opened again, and stored as soon as there is room", async () => {
  vi.useFakeTimers();
  vi.stubGlobal("window", parseHTML("<html><body></body></html>").window);
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  let stored: ReportDraft | null = null;
  let isFull = true;
  const kestrun = {
    issueReportDraft: async () => stored,
    prepareIssueReport: async () => ({ id: "new", description: "" }),
    async saveIssueReportDraft(draft: ReportDraft) {
      if (isFull) throw new Error("磁盘已满");
      stored = draft;
    },
  };
  vi.stubGlobal("pageBridge", { kestrun });
  vi.stubGlobal("personalAPI", { request: async () => ({ snapshot: { origin: "https://cloud.test" } }) });

  const close = await open();
  await act(async () => report.change({ ...report.draft!, description: "点了没反应" }, { isTyping: true }));
  await act(async () => vi.advanceTimersByTimeAsync(1000));
  expect(report.error).toContain("未能保存");
  await close();
  await open();
  expect(report.draft?.description).toBe("点了没反应");
  expect(report.texts?.place).not.toContain("这台电脑");
  isFull = false;
  await act(async () => vi.advanceTimersByTimeAsync(10_000));
  expect(stored).toMatchObject({ description: "点了没反应" });
});
