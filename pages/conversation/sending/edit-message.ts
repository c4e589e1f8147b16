import { createUserMessage } from "@velmora/shared/utils/user-message.ts";
import type { Store } from "jotai/vanilla";
import { composeMessage, type MessageParts } from "../../rules/message-parts.ts";
import { batch } from "../../state/batch.ts";
import { removeMapKey, setMember } from "../../state/collections.ts";
import { agentStreamErrorsAtom, sessionRunningAtomFamily, stoppedByUserAtom } from "../../state/runs.ts";
import { isRunControlPendingAtomFamily } from "../controls/pause-run.ts";
import { changeHistory, loadSessionHistory, sessionHistoryAtomFamily, showAhead } from "../history.ts";
import { sessionAtomFamily } from "../session.ts";
import { returnToComposer, toComposerContent } from "./composer-content.ts";
import { inOrder } from "./send-message.ts";
import { requestRun, runInput } from "./start-run.ts";
import { syncWithCore } from "./sync-with-core.ts";

/**
 * Replaces an earlier message and continues from there. The later messages are only removed once the new run has begun.
 * If the core refuses, this rejects with a message for the editor.
 */
export function resendEditedMessage(
  store: Store,
  sessionId: string,
  uuid: string,
  edited: MessageParts,
): Promise<void> {
  // A message that is sent directly after this one waits until the run has begun, and is then added to the queue.
  return inOrder(sessionId, () => resend(store, sessionId, uuid, edited));
}

async function resend(store: Store, sessionId: string, uuid: string, edited: MessageParts): Promise<void> {
  const session = store.get(sessionAtomFamily(sessionId));
  const { channelId, isInterrupted, isReadOnly } = session;
  const isBusy =
    store.get(sessionRunningAtomFamily(sessionId)).running || store.get(isRunControlPendingAtomFamily(sessionId));
  if (isBusy || isInterrupted || isReadOnly) throw new Error("请先结束当前任务再编辑消息");
  if (!channelId) throw new Error("请先选择模型渠道");
  const isKnown = () =>
    store.get(sessionHistoryAtomFamily(sessionId)).messages.some((message) => message.uuid === uuid);
  if (!isKnown()) throw new Error("原消息不存在，请重新打开这项工作后再试");

  const order = composeMessage(edited);
  const newUuid = crypto.randomUUID();
  const outcome = await requestRun({
    ...runInput({ ...session, channelId }, Date.now()),
    editOfMessageUuid: uuid,
    ...order,
    userMessageUuid: newUuid,
  });
  if (outcome.isTaken) {
    batch(store, (get, set) => {
      set(stoppedByUserAtom, (ids) => setMember(ids, sessionId, false));
      set(agentStreamErrorsAtom, (errors) => removeMapKey(errors, sessionId));
      changeHistory({ get, set }, sessionId, (messages) =>
        messages.slice(
          0,
          messages.findIndex((message) => message.uuid === uuid),
        ),
      );
      showAhead({ get, set }, sessionId, createUserMessage(order.rawUserMessage!, newUuid));
    });
    return;
  }
  await Promise.all([syncWithCore(store, sessionId), loadSessionHistory(store, sessionId)]);
  // The core may have removed the message before it failed. Then its editor is gone too, so the text is returned to the
  // composer.
  if (!isKnown()) batch(store, (get, set) => returnToComposer({ get, set }, sessionId, toComposerContent(edited)));
  throw new Error(outcome.reason || "重新发送失败");
}
