import { atom } from "jotai";
import { createSessionAtom } from "../../conversation/create-session.ts";
import { pendingAutoSendAtom } from "../../state/composer.ts";
import { modelChannelsAtom } from "../../state/models.ts";

const QUICK_MODEL = "deepseek-v4-flash";

/** Starts a session in which an agent searches the transcripts. Returns false if the session couldn't be created. */
export const startSearchSessionAtom = atom(null, async (get, set, description: string): Promise<boolean> => {
  const channel = get(modelChannelsAtom).find(
    ({ enabled, models }) => enabled && models.some((model) => model.enabled && model.id === QUICK_MODEL),
  );
  const sessionId = await set(createSessionAtom, channel && { channelId: channel.id, modelId: QUICK_MODEL });
  if (!sessionId) return false;
  const instruction =
    '用命令行工具查找：`"$VELMORA_CLI" session search 文字` 同时找标题和内容，换几个说法多试几次，再用 outline 和 export 确认。请理解描述的含义，按相关程度列出工作的标题、日期和内容摘要。';
  set(pendingAutoSendAtom, {
    sessionId,
    message: `请按这段描述查找Velmora的历史工作：\n${description}\n\n${instruction}`,
  });
  return true;
});
