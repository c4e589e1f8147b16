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
import { inTurn } from "./send-message.ts";
import { requestRun, runInput } from "./start-run.ts";
import { syncWithCore } from "./sync-with-core.ts";

/**
 * Replaces an earlier message and goes on from there. The conversation is cut only when the new run has begun. A
 * refusal is thrown, for the editor to show.
 */
export function resendEditedMessage(
  store: Store,
  sessionId: string,
  uuid: string,
  edited: MessageParts,
): Promise<void> {
  // What is sent right after it waits until the run has begun, and then behind that.
  return inTurn(sessionId, () => resend(store, sessionId, uuid, edited));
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
  // The core may have cut the conversation before it gave up. Then the editor is gone, too.
  if (!isKnown()) batch(store, (get, set) => returnToComposer({ get, set }, sessionId, toComposerContent(edited)));
  throw new Error(outcome.reason || "重新发送失败");
}
