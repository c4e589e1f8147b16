import { createStore } from "jotai";
import { toast } from "sonner";
import { beforeEach, expect, it, vi } from "vitest";
import { pendingAutoSendAtomFamily } from "../../state/composer.ts";
import { followSessions } from "../../state/follow-sessions.ts";
import { agentSessionsAtom, currentWorkspaceIdAtom, workspacesAtom } from "../../state/sessions.ts";
import { activeTabAtom } from "../../state/tabs.ts";
import { createFakeCore, type FakeCore, publishFakeCore } from "../../testing/fake-core.ts";
import { openQuickTask } from "./quick-task.ts";

let core: FakeCore;
let store: ReturnType<typeof createStore>;

beforeEach(() => {
  core = createFakeCore();
  publishFakeCore(core);
  store = createStore();
  followSessions(store);
  store.set(workspacesAtom, core.data.workspaces);
  store.set(currentWorkspaceIdAtom, "default");
});

const handedOver = () =>
  store.get(agentSessionsAtom).map((session) => store.get(pendingAutoSendAtomFamily(session.id))?.message);
/** Simulates the view of the open session, which sends the message. */
const send = () => store.set(pendingAutoSendAtomFamily(store.get(activeTabAtom)!.sessionId), null);

it("opens two tasks one after another, the second after the session of the first has sent its message", async () => {
  const first = openQuickTask(store, { mode: "chat", text: "第一件" });
  const files = [{ filename: "a.md", sourcePath: "/docs/a.md" }];
  const second = openQuickTask(store, { mode: "agent", text: "第二件".repeat(20), files });
  await first;
  expect(handedOver()).toEqual(["第一件"]);
  send();
  await second;
  expect(handedOver()).toHaveLength(2);
  expect(handedOver()).toContain(`<attached_files>\n- a.md: /docs/a.md\n</attached_files>\n\n${"第二件".repeat(20)}`);
  const tab = store.get(activeTabAtom)!;
  expect(tab.title).toHaveLength(30);
  expect(store.get(pendingAutoSendAtomFamily(tab.sessionId))?.additionalDirectories).toEqual(["/docs"]);
  send();
});

it("a task that only consists of a file isn't sent if the file can't be attached, and files can be sent without a workspace", async () => {
  const show = vi.spyOn(toast, "error").mockReturnValue("");
  vi.spyOn(console, "error").mockImplementation(() => {});
  const task = { mode: "agent" as const, text: "", files: [{ filename: "a.md", sourcePath: "/docs/a.md" }] };
  core.refuseNext("attachFile", "文件不存在");
  await openQuickTask(store, task);
  expect(handedOver()).toEqual([]);
  expect(core.data.sessions).toEqual([]);
  expect(show.mock.calls[0]![1]!.description).toBe("文件不存在\n\na.md");

  store.set(currentWorkspaceIdAtom, null);
  await openQuickTask(store, task);
  expect(handedOver()).toEqual(["<attached_files>\n- a.md: /docs/a.md\n</attached_files>\n\n"]);
  send();
});

it("keeps the text in the notice if the core refuses, and tries again on request", async () => {
  const show = vi.spyOn(toast, "error").mockReturnValue("");
  vi.spyOn(console, "error").mockImplementation(() => {});
  core.refuseNext("createAgentSession", "磁盘已满");
  await openQuickTask(store, { mode: "agent", text: "买票" });
  const notice = show.mock.calls[0]![1]!;
  expect(notice.description).toBe("磁盘已满\n\n买票");
  expect(notice.duration).toBe(Number.POSITIVE_INFINITY);

  (notice.action as unknown as { onClick: () => void }).onClick();
  await expect.poll(() => handedOver()).toEqual(["买票"]);
});
