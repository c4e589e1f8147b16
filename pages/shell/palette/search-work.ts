import { atom } from "jotai";
import { pendingAutoSendAtom } from "../../state/composer.ts";
import { modelChannelsAtom } from "../../state/models.ts";
import { createWorkAtom } from "../tabs/create-work.ts";

const QUICK_MODEL = "deepseek-v4-flash";

/** Starts a work whose agent looks through the transcripts. False when none could be made. */
export const startSearchWorkAtom = atom(null, async (get, set, description: string): Promise<boolean> => {
  const { works, chats } = await pageBridge.getTranscriptFolders();
  const channel = get(modelChannelsAtom).find(
    ({ enabled, models }) => enabled && models.some((model) => model.enabled && model.id === QUICK_MODEL),
  );
  const sessionId = await set(createWorkAtom, channel && { channelId: channel.id, modelId: QUICK_MODEL });
  if (!sessionId) return false;
  const instruction = `从 ${works}/ 和 ${chats}/ 的 .jsonl 记录中查找。请理解描述的含义，按相关程度列出工作的标题、内容摘要和记录路径。`;
  set(pendingAutoSendAtom, {
    sessionId,
    message: `请按这段描述查找Velmora的历史工作：\n${description}\n\n${instruction}`,
  });
  return true;
});
