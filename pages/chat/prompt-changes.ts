// Saves the changes that are made in the prompt sidebar. The page only updates its own copy after the core has accepted
// a change. What couldn't be saved is tried again with the next change, and restored when the prompt is opened again.
import { BUILTIN_DEFAULT_ID } from "@velmora/shared/config/builtin-system-prompt.ts";
import type { SystemPromptConfig, SystemPromptInput } from "@velmora/shared/types/system-prompt.ts";
import type { Store } from "jotai/vanilla";
import { forgetKeptDraft, keepDraft, readKeptDraft } from "../state/kept-drafts.ts";
import { showTitledFailure } from "../ui/failures.ts";
import { selectedSystemPromptIdAtom, systemPromptsAtom } from "./cells.ts";

const SAVE_DELAY_MS = 500;

const placeOf = (id: string) => `system-prompt:${id}`;

export function createPromptChanges(store: Store) {
  const unsaved = new Map<string, Partial<SystemPromptInput>>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  const apply = (change: (config: SystemPromptConfig) => Partial<SystemPromptConfig>) =>
    store.set(systemPromptsAtom, (config) => ({ ...config, ...change(config) }));
  const attempt = (failure: string, work: () => Promise<void>) =>
    void work().catch((error) => console.error(`[提示词侧栏] ${failure}:`, error));

  async function save(id: string, fields: Partial<SystemPromptInput>): Promise<void> {
    try {
      const saved = await pageBridge.updateSystemPrompt(id, fields);
      apply(({ prompts }) => ({ prompts: prompts.map((prompt) => (prompt.id === id ? saved : prompt)) }));
      if (!unsaved.has(id)) forgetKeptDraft(placeOf(id));
    } catch (error) {
      unsaved.set(id, { ...fields, ...unsaved.get(id) });
      showTitledFailure("[提示词侧栏] 保存失败:", error, "提示词没能保存", "写下的内容留着，下次打开时还在");
    }
  }

  function saveNow(): void {
    clearTimeout(timer);
    const changed = [...unsaved];
    unsaved.clear();
    for (const [id, fields] of changed) void save(id, fields);
  }

  return {
    saveNow,
    saveSoon(id: string, fields: Partial<SystemPromptInput>) {
      unsaved.set(id, { ...unsaved.get(id), ...fields });
      keepDraft(placeOf(id), unsaved.get(id));
      clearTimeout(timer);
      timer = setTimeout(saveNow, SAVE_DELAY_MS);
    },
    findUnsaved: (id: string) => readKeptDraft(placeOf(id)) as Partial<SystemPromptInput> | null,
    create: () =>
      attempt("创建失败", async () => {
        const created = await pageBridge.createSystemPrompt({ name: "新提示词", content: "" });
        apply(({ prompts }) => ({ prompts: [...prompts, created] }));
        store.set(selectedSystemPromptIdAtom, created.id);
      }),
    remove: (id: string) =>
      attempt("删除失败", async () => {
        await pageBridge.deleteSystemPrompt(id);
        unsaved.delete(id);
        forgetKeptDraft(placeOf(id));
        const orBuiltin = (chosenId: string) => (chosenId === id ? BUILTIN_DEFAULT_ID : chosenId);
        apply(({ prompts, defaultPromptId }) => ({
          prompts: prompts.filter((prompt) => prompt.id !== id),
          defaultPromptId: orBuiltin(defaultPromptId),
        }));
        store.set(selectedSystemPromptIdAtom, orBuiltin);
      }),
    setDefault: (id: string) =>
      attempt("设置默认失败", async () => {
        await pageBridge.setDefaultPrompt(id);
        apply(() => ({ defaultPromptId: id }));
      }),
    setAppending: (isOn: boolean) =>
      attempt("更新追加设置失败", async () => {
        await pageBridge.updateAppendSetting(isOn);
        apply(() => ({ appendDateTimeAndUserName: isOn }));
      }),
  };
}
