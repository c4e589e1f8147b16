// Tests the drafts of forms, with different ways of loading and writing.

import { parseHTML } from "linkedom";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { toast } from "sonner";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { setDraftOwner } from "../state/kept-drafts.ts";
import { stubLocalStorage } from "../testing/fake-storage.ts";
import { type Draft, saveDraft, useDraft } from "./use-draft.ts";

vi.mock("sonner", () => ({ toast: { info: vi.fn(), warning: vi.fn() } }));

interface Person {
  name: string;
  key: string;
}

const STORED: Person = { name: "旧", key: "" };
let storage: Map<string, string>;
let form: Draft<Person>;

beforeEach(() => {
  vi.clearAllMocks();
  const { window } = parseHTML("<html><body></body></html>");
  storage = stubLocalStorage();
  vi.stubGlobal("window", window);
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  onTestFinished(() => void vi.unstubAllGlobals());
});

function Form({ place, stored }: { place: string; stored: Person }) {
  form = useDraft(place, stored, { secrets: ["key"] });
  return null;
}

async function open(place: string, first = STORED) {
  const root = createRoot(window.document.createElement("div"));
  const show = (stored: Person) => act(async () => root.render(<Form place={place} stored={stored} />));
  await show(first);
  return { show, close: () => act(async () => root.unmount()) };
}

const type = (value: Person) => act(async () => form.change(value));

test("an unsaved text is announced on closing, and restored until it is saved or discarded; keys are never written to disk", async () => {
  const typed = { name: "新", key: "secret" };
  const first = await open("a");
  await type(typed);
  expect([...storage.values()].join()).toMatch(/^(?!.*secret).*新/);
  await first.close();
  await vi.waitFor(() => expect(toast.info).toHaveBeenCalledOnce());

  const second = await open("a");
  expect(form).toMatchObject({ value: typed, isRestored: true });
  await act(async () => form.end());
  expect([form.value, storage.size]).toEqual([STORED, 0]);
  await second.close();
  await open("a");
  expect(form.isTyped).toBe(false);
});

test("after a reload, the page restores the text without its keys", async () => {
  const kept = JSON.stringify({ read: { name: "旧" }, typed: { name: "新" } });
  setDraftOwner("lin");
  storage.set("velmora-draft:lin:b", kept);
  storage.set("velmora-draft:wang:c", kept);
  await open("b");
  expect(form.value).toEqual({ name: "新", key: "" });
  await open("c");
  expect(form.isTyped).toBe(false);
});

test.each([
  ["no change elsewhere", undefined],
  ["changed elsewhere, and the person keeps their text", "action"],
  ["changed elsewhere, and the person uses the other text", "cancel"],
  ["deleted elsewhere, and the person restores it", "action"],
])("saves a draft: %s", async (what, choice) => {
  let stored: Person | undefined = STORED;
  const save = () =>
    saveDraft(form, {
      id: "c",
      name: "c",
      load: async () => stored,
      async write(typed, expected) {
        if (JSON.stringify(stored) !== JSON.stringify(expected)) return false;
        stored = typed;
        return true;
      },
      again: () => void save(),
    });
  const { show } = await open(`c ${what}`, { ...STORED, name: "更旧" });
  await show(STORED);
  expect(form.value).toBe(STORED);
  await type({ name: "我的", key: "" });
  const theirs = what.includes("deleted") ? undefined : { name: "他的", key: "" };
  if (choice) stored = theirs;
  await act(save);
  if (choice) {
    expect([stored, form.value.name]).toEqual([theirs, "我的"]);
    const question = vi.mocked(toast.warning).mock.lastCall![1] as Record<string, { onClick(): void }>;
    await act(async () => question[choice]!.onClick());
  }
  expect([stored?.name, form.isTyped]).toEqual([choice === "cancel" ? "他的" : "我的", false]);
});
