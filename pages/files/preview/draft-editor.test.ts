import type { TextToSave } from "@velmora/shared/types/files.ts";
import { toast } from "sonner";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { stubLocalStorage } from "../../testing/fake-storage.ts";
import { purgeSessionPreviewCaches } from "../preview-editors.ts";
import { getUnsavedText } from "../unsaved-drafts.ts";
import { openDraftEditor } from "./draft-editor.ts";
import { toEditorText, toFileText } from "./text-shape.ts";

vi.mock("sonner", () => ({ toast: { warning: vi.fn(), dismiss: vi.fn() } }));

const PATH = "/project/a.md";
/** By default, the content is also used as the stamp. */
let disk: { content: string; isNotUtf8?: true; stamp?: string };
let kept: Map<string, string>;
let writes: string[];
let isFull: boolean;
let isGone: boolean;
let page: EventTarget;

beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
  [disk, writes, isFull, isGone, page] = [{ content: "旧" }, [], false, false, new EventTarget()];
  kept = stubLocalStorage();
  const found = () => ({ resolvedPath: PATH, stamp: disk.content, ...disk });
  const write = ({ content, mayCreate, stamp }: Omit<TextToSave, "filePath">) => {
    if (isFull || (isGone ? !mayCreate : stamp !== found().stamp)) return false;
    [disk, isGone] = [{ content }, false];
    writes.push(content);
    return content;
  };
  vi.stubGlobal("addEventListener", page.addEventListener.bind(page));
  vi.stubGlobal("pageBridge", {
    resolveAndReadFile: async () => (isGone ? null : found()),
    filterMissingFilePaths: async (paths: string[]) => (isGone ? paths : []),
    writeTextFile: (_path: string, content: string, _access: unknown, mayCreate?: boolean, stamp?: string) =>
      new Promise((resolve) => setTimeout(() => resolve(write({ content, mayCreate, stamp })), 10)),
  });
});
afterEach(async () => {
  purgeSessionPreviewCaches("s");
  await wait(100);
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

function mount() {
  const [onFileChanged, onUnseenFailure] = [vi.fn(), vi.fn()];
  const editor = openDraftEditor("s", PATH, { onFileChanged, onUnseenFailure });
  const enter = () => editor.enterEdit({ path: PATH, stamp: "旧" }, { top: 0, left: 0 });
  return { editor, enter, onFileChanged, onUnseenFailure, unmount: editor.subscribe(() => {}) };
}

/** Answers the question of which text to keep. */
function answer(choice: "action" | "cancel"): void {
  const question = vi.mocked(toast.warning).mock.lastCall![1] as unknown as Record<string, { onClick(): void }>;
  question[choice]!.onClick();
}

const loaded = (content: string) => ({ resolvedPath: PATH, content, stamp: content });
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const outcomeOf = async (saving: Promise<unknown>) => (await Promise.all([saving, wait(50)]))[0];

it("saves once after a pause in the typing, and not at all without changes", async () => {
  const { editor, enter, onFileChanged } = mount();
  await enter();
  editor.exitEdit();
  await enter();
  for (const text of ["一", "一二", "一二三"]) {
    editor.changeDraft(text);
    await wait(1400);
  }
  expect([writes, getUnsavedText(PATH)]).toEqual([[], "一二三"]);
  await wait(200);
  expect([writes, editor.getView().saveStatus, getUnsavedText(PATH)]).toEqual([["一二三"], "saved", undefined]);
  expect(onFileChanged.mock.calls).toEqual([[loaded("一二三")]]);
});

it("saves a change that was undone while it was being saved", async () => {
  const { editor, enter } = mount();
  await enter();
  editor.changeDraft("新");
  await wait(1505);
  editor.changeDraft("旧");
  editor.exitEdit();
  await wait(100);
  expect(writes).toEqual(["新", "旧"]);
});

it("reports the result of a save to everyone who asks while it is running", async () => {
  const { editor, enter } = mount();
  await enter();
  editor.changeDraft("新");
  isFull = true;
  const outcomes = Promise.all([editor.saveNow(), editor.saveNow()]);
  await wait(200);
  expect(await outcomes).toEqual(["failed", "failed"]);
});

it("never overwrites a newer file with an old draft", async () => {
  const first = mount();
  await first.enter();
  first.editor.changeDraft("我的");
  first.unmount();
  const { editor, enter, onFileChanged } = mount();
  await wait(100);
  expect(onFileChanged.mock.calls).toEqual([[loaded("我的")]]);
  disk = { content: "改过的" };
  await editor.adoptLoadedContent(loaded(disk.content));
  expect(editor.getView()).toMatchObject({ editing: true, draft: "改过的" });

  editor.exitEdit();
  disk = { content: "又改过的" };
  await enter();
  await wait(5000);
  page.dispatchEvent(new Event("beforeunload"));
  expect([editor.getView().draft, writes]).toEqual(["又改过的", ["我的"]]);
});

it.each([
  ["action", "我的", ["我的"]],
  ["cancel", "别人的", []],
] as const)("asks before it overwrites the changes of another program: %s", async (way, draft, written) => {
  const { editor, enter } = mount();
  await enter();
  disk = { content: "别人的" };
  editor.changeDraft("我的");
  await wait(1600);
  expect([writes, await outcomeOf(editor.saveNow())]).toEqual([[], "asked"]);
  answer(way);
  await editor.adoptLoadedContent(loaded("别人的"));
  await wait(100);
  expect([writes, editor.getView().draft, editor.hasChanges]).toEqual([written, draft, false]);
});

it("shows the other program's text if the person has chosen it while another file was shown", async () => {
  const { editor, enter, unmount } = mount();
  await enter();
  disk = { content: "别人的" };
  editor.changeDraft("我的");
  expect(editor.getView().draft).toBe("我的");
  unmount();
  await wait(100);
  answer("cancel");
  expect(mount().editor.getView()).toMatchObject({ editing: true, draft: "别人的", saveStatus: "idle" });
});

it.each([
  ["the page closes", () => page.dispatchEvent(new Event("beforeunload"))],
  ["its session is archived", () => purgeSessionPreviewCaches("s")],
])("keeps an open question when %s, and asks it again the next time", async (_what, leave) => {
  const { editor, enter, unmount } = mount();
  await enter();
  disk = { content: "别人的" };
  editor.changeDraft("我的");
  await wait(1600);
  leave();
  expect([disk.content, writes]).toEqual(["别人的", []]);

  purgeSessionPreviewCaches("s");
  unmount();
  const next = mount();
  await next.editor.adoptLoadedContent(loaded("别人的"));
  expect(next.editor.getView()).toMatchObject({ editing: true, draft: "我的" });
  await wait(1600);
  answer("action");
  await wait(100);
  expect([writes, kept.size]).toEqual([["我的"], 0]);
});

it.each([
  ["looks at the file again", ({ editor }: ReturnType<typeof mount>) => editor.adoptLoadedContent(loaded("别人的"))],
  ["edits it again", ({ enter }: ReturnType<typeof mount>) => enter()],
])("continues with the draft of a closed window when the person %s", async (_what, goOn) => {
  const reader = mount();
  await reader.enter();
  reader.editor.exitEdit();
  disk = { content: "别人的" };
  kept.set(`velmora-draft:file:s:${PATH}`, JSON.stringify({ read: "旧", typed: "我的", page: "closed" }));
  await goOn(reader);
  await wait(1600);
  expect(reader.editor.getView()).toMatchObject({ editing: true, draft: "我的" });
  answer("action");
  await wait(100);
  expect([writes, kept.size]).toEqual([["我的"], 0]);
});

it("asks nothing if another program has saved the file with the same text", async () => {
  const { editor, enter } = mount();
  await enter();
  disk = { content: "旧", stamp: "later" };
  editor.changeDraft("我的");
  await wait(1600);
  expect([writes, vi.mocked(toast.warning).mock.calls]).toEqual([["我的"], []]);
});

it("asks before it restores a file that another program has deleted, unless the page closes", async () => {
  const { editor, enter } = mount();
  await enter();
  isGone = true;
  editor.changeDraft("我的");
  await wait(1600);
  expect([writes, await outcomeOf(editor.saveNow())]).toEqual([[], "asked"]);
  expect(vi.mocked(toast.warning).mock.lastCall![0]).toContain("被移走或删除了");
  answer("action");
  await wait(100);
  expect([writes, editor.hasChanges]).toEqual([["我的"], false]);
  isGone = true;
  editor.changeDraft("更多");
  page.dispatchEvent(new Event("beforeunload"));
  await wait(100);
  expect(writes).toEqual(["我的", "更多"]);
});

it("keeps a text that couldn't be saved, even if the file has changed, and saves it when the page closes", async () => {
  const { editor, enter, onUnseenFailure } = mount();
  await enter();
  isFull = true;
  editor.changeDraft("新");
  await wait(1600);
  await editor.adoptLoadedContent(loaded("别人的"));
  expect(editor.getView()).toMatchObject({ saveStatus: "error", draft: "新" });
  editor.exitEdit();
  await wait(100);
  expect(onUnseenFailure).toHaveBeenCalledOnce();
  await enter();
  isFull = false;
  page.dispatchEvent(new Event("beforeunload"));
  await wait(100);
  expect(writes).toEqual(["新"]);
});

it.each([1, 2, 3, 4, 5])("loses no word while a person and an agent write at once: %s", async (seed) => {
  const random = (below: number) => {
    seed = (seed * 48271) % 2147483647;
    return seed % below;
  };
  const lines = new Map(["甲", "我一", "乙", "- 丙", "- 我二", "- 丁", "我三", "戊"].map((line) => [line, line]));
  disk = { content: [...lines.keys()].join("\n\n").replaceAll("\n\n-", "\n-") };
  const { editor, enter } = mount();
  await enter();
  const add = (text: string, name: string, word: string) => {
    const line = lines.get(name)!;
    lines.set(name, line + word);
    expect(text.split("\n").filter((one) => one === line)).toHaveLength(1);
    return text.replace(new RegExp(`^${line}$`, "m"), line + word);
  };
  for (let step = 0; step < 900; step++) {
    await wait(40);
    if (random(3) === 0) editor.changeDraft(add(editor.getView().draft, ["我一", "- 我二", "我三"][random(3)]!, "我"));
    if (random(5) === 0) disk = { content: add(disk.content, ["甲", "乙", "- 丙", "- 丁", "戊"][random(5)]!, "他") };
    if (random(9) === 0) {
      const paragraph = `新${step}`;
      disk = { content: disk.content.replace(/^(甲|乙|戊)他*$/m, `$&\n\n${paragraph}`) };
      lines.set(paragraph, paragraph);
    }
    if (random(12) === 0) {
      const [, gone] = /\n\n(新\d+)$/m.exec(disk.content) ?? [];
      disk = { content: disk.content.replace(`\n\n${gone}`, "") };
      lines.delete(gone!);
    }
    if (random(5) === 0) await editor.adoptLoadedContent(loaded(disk.content));
    // She thinks, so that her text is saved.
    if (random(30) === 0) await wait(1600);
  }
  await wait(5000);
  expect(disk.content.split("\n").filter(Boolean).sort()).toEqual([...lines.values()].sort());
  expect([editor.getView().draft, vi.mocked(toast.warning).mock.calls]).toEqual([disk.content, []]);
});

it("doesn't use another file with the same name, nor one that isn't UTF-8 any more", async () => {
  const { editor, enter } = mount();
  await enter();
  await editor.adoptLoadedContent({ ...loaded("别的文件"), resolvedPath: "/project/docs/a.md" });
  expect(editor.getView().draft).toBe("旧");
  editor.exitEdit();
  disk = { content: "旧", isNotUtf8: true };
  await enter();
  expect(editor.getView().editing).toBe(false);
});

it.each([
  ["\uFEFFa\r\nb\r\n", "a\nx\nb\n", "\uFEFFa\r\nx\r\nb\r\n"],
  ["a\r\nb", "a\nb\nc", "a\r\nb\r\nc"],
  ["a\nb\r\nc\rd\n", "a\nB\nc\nd\n", "a\nB\r\nc\rd\n"],
  ["a\r\nb\nc\nd\r\ne\n", "a\nx\nb\nc\nd\ne\n", "a\r\nx\nb\nc\nd\r\ne\n"],
  ["a\r\nb\r\n", "", ""],
])("keeps the byte-order mark and the line endings of %j", (raw, edited, written) => {
  expect(toFileText(toEditorText(raw), raw)).toBe(raw);
  expect(toFileText(edited, raw)).toBe(written);
});
