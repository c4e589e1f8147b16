// What the prompt sidebar does to the stored prompts. The page's copy changes only when the core has agreed.
import { BUILTIN_DEFAULT_ID } from "@velmora/shared/config/builtin-system-prompt.ts";
import type { SystemPromptConfig, SystemPromptInput } from "@velmora/shared/types/system-prompt.ts";
import type { Store } from "jotai/vanilla";
import { selectedSystemPromptIdAtom, systemPromptsAtom } from "./cells.ts";

const SAVE_DELAY_MS = 500;

export function createPromptChanges(store: Store) {
  const unsaved = new Map<string, Partial<SystemPromptInput>>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  const apply = (change: (config: SystemPromptConfig) => Partial<SystemPromptConfig>) =>
    store.set(systemPromptsAtom, (config) => ({ ...config, ...change(config) }));
  const attempt = (failure: string, work: () => Promise<void>) =>
    void work().catch((error) => console.error(`[提示词侧栏] ${failure}:`, error));

  function saveNow(): void {
    clearTimeout(timer);
    for (const [id, fields] of unsaved) {
      attempt("保存失败", async () => {
        const saved = await pageBridge.updateSystemPrompt(id, fields);
        apply(({ prompts }) => ({ prompts: prompts.map((prompt) => (prompt.id === id ? saved : prompt)) }));
      });
    }
    unsaved.clear();
  }

  return {
    saveNow,
    saveSoon(id: string, fields: Partial<SystemPromptInput>) {
      unsaved.set(id, { ...unsaved.get(id), ...fields });
      clearTimeout(timer);
      timer = setTimeout(saveNow, SAVE_DELAY_MS);
    },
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
