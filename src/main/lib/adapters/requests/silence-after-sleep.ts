// While the computer sleeps, the connection of a model request may die without a word, and the request would wait for
// minutes. If the model says nothing for a while after the waking, the request fails like one without a network, and is
// made again.
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { watchWaking } from "../../../../host/waking.ts";
import type { AgentLoop, StreamFn } from "../../agent-loop/agent-loop.ts";
import { failedMessage } from "./failed-message.ts";

const PATIENCE_MS = 30_000;
/** By these words the failure is known as one of the network. */
const SILENT = "fetch failed: no answer after the computer has slept";

export function endSilenceAfterSleep(
  stream: StreamFn,
  createEventStream: AgentLoop["createAssistantMessageEventStream"],
): StreamFn {
  return (model, context, options) => {
    const output = createEventStream();
    const silence = new AbortController();
    const signal = options?.signal ? AbortSignal.any([options.signal, silence.signal]) : silence.signal;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const endWatch = watchWaking(() => {
      clearTimeout(timer);
      timer = setTimeout(() => silence.abort(), PATIENCE_MS);
    });
    const forward = async () => {
      const inner = await stream(model, context, { ...options, signal });
      for await (const event of inner) {
        clearTimeout(timer);
        if (event.type === "error" && silence.signal.aborted) break;
        output.push(event);
      }
      return inner.result();
    };
    const failed = (reason: string) => {
      const error = failedMessage(model, "error", reason);
      output.push({ type: "error", reason: "error", error });
      output.end(error);
    };
    forward()
      .then(
        (message) => (silence.signal.aborted ? failed(SILENT) : output.end(message)),
        (error) => failed(silence.signal.aborted ? SILENT : errorMessage(error)),
      )
      .finally(() => {
        clearTimeout(timer);
        endWatch();
      });
    return output;
  };
}
