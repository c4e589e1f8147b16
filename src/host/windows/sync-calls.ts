// Questions that block a page until the core has answered. The question is sent through a function of the protocol, and
// the debugger pauses the page. This also works while a page is being closed.
import { ASK_BINDING } from "../bridge/script.ts";
import type { PageSession } from "../browser/window-browser.ts";

interface PausedFrame {
  callFrameId: string;
}

/** `answerBlocking` returns its answer as a text. Questions about files' paths are answered here. */
export async function answerSyncCalls(
  session: PageSession,
  answerBlocking: (question: string) => Promise<string | undefined>,
): Promise<void> {
  const mainContexts = new Set<number>();
  let question: string | null = null;

  session.on("Runtime.executionContextCreated", ({ context }) => {
    const { id, auxData } = context as { id: number; auxData: { frameId: string; isDefault: boolean } };
    if (auxData.frameId === session.targetId && auxData.isDefault) mainContexts.add(id);
  });
  session.on("Runtime.executionContextDestroyed", ({ executionContextId }) => {
    mainContexts.delete(executionContextId as number);
  });
  session.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
    // Frames inside the page may find the function too, but get no answer.
    if (name === ASK_BINDING && mainContexts.has(executionContextId as number)) question = payload as string;
  });
  session.on("Debugger.paused", async ({ callFrames }) => {
    const asked = question;
    question = null;
    try {
      if (asked !== null) await answer(asked, (callFrames as PausedFrame[])[0]!.callFrameId);
    } catch (error) {
      console.error("[host] a blocking call of a page failed:", error);
    } finally {
      // Also after pauses that have another reason, since a page must never stay blocked.
      session.send("Debugger.resume").catch(() => {});
    }
  });

  async function answer(asked: string, callFrameId: string): Promise<void> {
    const space = asked.indexOf(" ");
    const reply =
      asked.slice(0, space) === "path" ? await findPath(callFrameId) : await answerBlocking(asked.slice(space + 1));
    if (reply === undefined) return;
    const expression = `box.answer = ${JSON.stringify(reply)}`;
    await session.send("Debugger.evaluateOnCallFrame", { callFrameId, expression, silent: true });
  }

  async function findPath(callFrameId: string): Promise<string> {
    const { result } = await session.send("Debugger.evaluateOnCallFrame", { callFrameId, expression: "box.value" });
    const { path } = await session.send("DOM.getFileInfo", { objectId: (result as { objectId: string }).objectId });
    return path as string;
  }

  await Promise.all([
    session.send("Runtime.enable"),
    session.send("Debugger.enable"),
    session.send("Runtime.addBinding", { name: ASK_BINDING }),
  ]);
}
