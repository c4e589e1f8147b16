// The frames of a view. The host's script runs in each of them, in a context that the site can't see. Frames of other
// sites are in other processes, and have their own sessions.
import type { SiteCommand, SiteReport } from "./picture-messages.ts";
import { TargetSession } from "./target-session.ts";

const WORLD = "velmora-host";
const REPORT = "reportToHost";
const OBEY = "obeyHost";

// Loaded at run time only, since the core's types know no pages.
const { watchSite } = await import(new URL("site.page.ts", import.meta.url).href);
const SCRIPT = `globalThis.${OBEY} = (${watchSite})((report) => ${REPORT}(JSON.stringify(report)))`;

/** Runs a command in the host's context of a document. Resolves with undefined if the document is gone. */
export type World = (command: SiteCommand) => Promise<unknown>;

export interface FileChooser {
  mode: "selectSingle" | "selectMultiple";
  frameId: string;
  /** Absent if a script has opened the file dialog without an input element. */
  backendNodeId?: number;
}

interface AttachedTarget {
  sessionId: string;
  targetInfo: { targetId: string; type: string };
}

export interface FrameListeners {
  onReport(report: SiteReport, world: World): void;
  onFileChooser(chooser: FileChooser, session: TargetSession): void;
}

export class Frames {
  readonly #page: TargetSession;
  readonly #listeners: FrameListeners;
  readonly #ids = new Set<string>();
  readonly #sessions = new Map<string, TargetSession>();

  constructor(page: TargetSession, listeners: FrameListeners) {
    this.#page = page;
    this.#listeners = listeners;
    this.#ids.add(page.targetId);
  }

  has(frameId: string): boolean {
    return this.#ids.has(frameId);
  }

  prepare(session = this.#page): Promise<unknown> {
    this.#listen(session);
    // Workers are halted too, whether they are asked for or not, and nobody else would let them go on.
    const filter = [{ type: "iframe" }, { type: "worker" }];
    const autoAttach = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter };
    return Promise.all([
      session.send("Page.enable"),
      session.send("Runtime.enable"),
      session.send("Runtime.addBinding", { name: REPORT, executionContextName: WORLD }),
      session.send("Page.addScriptToEvaluateOnNewDocument", { source: SCRIPT, worldName: WORLD, runImmediately: true }),
      session.send("Page.setInterceptFileChooserDialog", { enabled: true }),
      session.send("Target.setAutoAttach", autoAttach),
    ]);
  }

  end(): void {
    for (const session of this.#sessions.values()) session.end();
    this.#sessions.clear();
  }

  /** What works for a page beside it needs nothing of the host. */
  async #letGo({ client }: TargetSession, sessionId: string): Promise<void> {
    try {
      await client.send("Runtime.runIfWaitingForDebugger", {}, sessionId);
      await client.send("Target.detachFromTarget", { sessionId });
    } catch {
      // The page has ended it meanwhile.
    }
  }

  #listen(session: TargetSession): void {
    session.on<{ frameId: string }>("Page.frameAttached", ({ frameId }) => this.#ids.add(frameId));
    session.on<{ frameId: string; reason: string }>("Page.frameDetached", ({ frameId, reason }) => {
      // Otherwise the frame has only moved to another process.
      if (reason === "remove") this.#ids.delete(frameId);
    });
    session.on<FileChooser>("Page.fileChooserOpened", (chooser) => this.#listeners.onFileChooser(chooser, session));
    session.on<{ payload: string; executionContextId: number }>("Runtime.bindingCalled", (call) => {
      this.#listeners.onReport(JSON.parse(call.payload), async (command) => {
        const expression = `${OBEY}(${JSON.stringify(command)})`;
        const request = { expression, contextId: call.executionContextId, returnByValue: true, userGesture: true };
        const reply = await session
          .send<{ result: { value?: unknown } }>("Runtime.evaluate", request)
          .catch(() => null);
        return reply?.result.value;
      });
    });
    session.on<AttachedTarget>("Target.attachedToTarget", (event) => {
      if (event.targetInfo.type === "worker") return void this.#letGo(session, event.sessionId);
      const frame = new TargetSession(session.client, event.sessionId, event.targetInfo.targetId);
      this.#sessions.set(frame.id, frame);
      this.#ids.add(frame.targetId);
      // Ignored, since many frames disappear before they have answered.
      this.prepare(frame).catch(() => {});
      frame.tell("Runtime.runIfWaitingForDebugger");
    });
    session.on<{ sessionId: string }>("Target.detachedFromTarget", ({ sessionId }) => {
      this.#sessions.get(sessionId)?.end();
      this.#sessions.delete(sessionId);
    });
  }
}
