// Lets people use a view through its picture: the pointer, the keyboard, the clipboard, and what a browser shows
// outside of the page, such as select lists, dialogs and the choice of files.
import { setTimeout as pause } from "node:timers/promises";
import { oneAtATime } from "@velmora/shared/utils/one-at-a-time.ts";
import type { Emitter } from "../emitter.ts";
import type { Host } from "../host.ts";
import type { ViewEvents } from "./contract.ts";
import type { FileChooser, World } from "./frames.ts";
import type { PersonInput, SiteReport, ToPicture } from "./picture-messages.ts";
import type { Screen } from "./screen.ts";
import type { TargetSession } from "./target-session.ts";
import type { Viewport } from "./viewport.ts";

const POINTER_EVENTS = { down: "mousePressed", up: "mouseReleased", move: "mouseMoved" };
const BUTTONS = ["left", "middle", "right", "back", "forward"];
/** In the order of the bits in `buttons`. */
const HELD_BUTTONS = ["left", "right", "middle"];

const MODIFIERS = { alt: 1, control: 2, meta: 4, shift: 8 };
const COMMAND_KEY = process.platform === "darwin" ? MODIFIERS.meta : MODIFIERS.control;
/** On macOS, the system handles these shortcuts, so the browser must be told which command a key stands for. */
const KEY_COMMANDS: Record<string, string> = { a: "selectAll", c: "copy", x: "cut", z: "undo" };

/** If a list or a file dialog opens later than this after a click, the person hasn't opened it. */
const GESTURE_MS = 5000;
/**
 * How long to wait for a page to take an input. A busy page, or one that asks a question, takes none, and the answer
 * must not be blocked by that.
 */
const PATIENCE_MS = 500;

/** How long a page may take to notice its new files. */
const TAKEN_MS = 2000;

/** The browser gives no text for this question. */
const LEAVING = "要离开这个网页吗？在这里填写的内容可能还没有保存。";

export interface TakeoverOptions extends Pick<Host, "dialogs" | "clipboard" | "files"> {
  screen: Screen;
  viewport: Viewport;
  events: Emitter<ViewEvents>;
}

interface Question {
  type: "alert" | "confirm" | "prompt" | "beforeunload";
  url: string;
  message: string;
  defaultPrompt?: string;
}

export class Takeover {
  readonly #page: TargetSession;
  readonly #options: TakeoverOptions;
  readonly #inOrder = oneAtATime();
  #gestureAt = 0;
  #focused: World | null = null;
  #list: World | null = null;
  #question: string | null = null;
  /** Whether the person has typed in the present document. */
  #hasTyped = false;

  constructor(page: TargetSession, options: TakeoverOptions) {
    this.#page = page;
    this.#options = options;
    page.on<Question>("Page.javascriptDialogOpening", (question) => this.#ask(question));
    page.on("Page.javascriptDialogClosed", () => {
      this.#question = null;
      options.screen.send({ kind: "answered" });
    });
    options.events.on("navigated", () => {
      this.#hasTyped = false;
    });
  }

  get question(): string | null {
    return this.#question;
  }

  /** Sends the input in its order. If a key came before a click, it would go to the wrong field. */
  take(input: PersonInput): void {
    this.#inOrder(() => this.#pass(input)).catch((error) => console.warn("[host] input for a view failed:", error));
  }

  async #pass(input: PersonInput): Promise<void> {
    const page = this.#page;
    this.#hasTyped ||= isTyping(input);
    const { viewport } = this.#options;
    switch (input.kind) {
      case "pointer": {
        const { action, x, y, buttons, modifiers } = input;
        if (action === "down") this.#gestureAt = Date.now();
        const held = HELD_BUTTONS.find((_, bit) => buttons & (1 << bit));
        const button = (action === "move" ? held : BUTTONS[input.button]) ?? "none";
        const event = { type: POINTER_EVENTS[action], x, y, button, buttons, modifiers, clickCount: input.clicks };
        const taken = page.send("Input.dispatchMouseEvent", viewport.aim(event)).catch(() => {});
        if (action === "up") await briefly(taken);
        break;
      }
      case "wheel": {
        const { x, y, deltaX, deltaY, modifiers } = input;
        const event = { type: "mouseWheel", x, y, deltaX, deltaY, modifiers };
        page.tell("Input.dispatchMouseEvent", viewport.aim(event));
        break;
      }
      case "key":
        await this.#press(input);
        break;
      case "text":
        page.tell("Input.insertText", { text: input.text });
        break;
      case "composition": {
        const { text } = input;
        page.tell("Input.imeSetComposition", { text, selectionStart: text.length, selectionEnd: text.length });
        break;
      }
      case "choice":
        void this.#list?.({ kind: "choose", index: Number(input.index) });
        break;
      case "answer":
        page.tell("Page.handleJavaScriptDialog", { accept: input.accept, promptText: input.text });
        break;
    }
  }

  onReport(report: Exclude<SiteReport, { kind: "title" }>, world: World): void {
    if (report.kind === "focus") {
      this.#focused = world;
    } else if (report.kind === "cursor") {
      this.#options.screen.send(report);
    } else if (this.#isPersonActing()) {
      this.#list = world;
      this.#options.screen.send(report);
    }
  }

  async chooseFiles({ mode, frameId, backendNodeId }: FileChooser, session: TargetSession): Promise<void> {
    const { screen, dialogs, events, files: localFiles } = this.#options;
    if (backendNodeId === undefined) return;
    if (!this.#isPersonActing()) {
      const choose = (files: readonly string[]) => giveFiles(session, backendNodeId, files);
      const site = async () => localFiles.fromPage(await readOrigin(session, frameId));
      events.emit("file-chooser", { isMultiple: mode === "selectMultiple", site, choose });
      return;
    }
    this.#gestureAt = 0;
    const files = await dialogs.open({ title: "选择文件", multiple: mode === "selectMultiple" }, screen.window);
    if (files.length > 0) session.tell("DOM.setFileInputFiles", { files, backendNodeId });
  }

  /** Closes the page's open dialog, since it blocks all commands. */
  dismissQuestion(): void {
    if (this.#question !== null) this.#page.tell("Page.handleJavaScriptDialog", { accept: false });
  }

  #ask({ type, url, message, defaultPrompt = "" }: Question): void {
    const { screen, events } = this.#options;
    const site = URL.parse(url)?.host ?? "";
    if (type === "beforeunload") {
      // What only the agent has typed is its own to give up.
      if (screen.window && this.#hasTyped) this.#show({ type: "confirm", message: LEAVING, text: "", site });
      else this.#page.tell("Page.handleJavaScriptDialog", { accept: true });
      return;
    }
    if (!screen.window) events.emit("question-unseen");
    if (screen.window) {
      this.#show({ type, message, text: defaultPrompt, site });
    } else {
      this.#page.tell("Page.handleJavaScriptDialog", { accept: false });
      events.emit("question-dismissed", message, type !== "alert");
    }
  }

  #show(question: Omit<ToPicture & { kind: "question" }, "kind">): void {
    this.#question = question.message;
    this.#options.screen.send({ kind: "question", ...question });
    this.#options.events.emit("question", question.message);
  }

  async #press({ isDown, key, code, keyCode, text, modifiers }: PersonInput & { kind: "key" }): Promise<void> {
    const event = { key, code, modifiers, windowsVirtualKeyCode: keyCode };
    if (!isDown) {
      this.#page.tell("Input.dispatchKeyEvent", { ...event, type: "keyUp" });
      return;
    }
    this.#gestureAt = Date.now();
    const command = modifiers === COMMAND_KEY ? KEY_COMMANDS[key.toLowerCase()] : undefined;
    const down = { ...event, type: text ? "keyDown" : "rawKeyDown", text, commands: command ? [command] : [] };
    if (command === "copy" || command === "cut") await briefly(this.#copy());
    this.#page.tell("Input.dispatchKeyEvent", down);
  }

  /** Copies to the system's clipboard, since a headless browser has its own. */
  async #copy(): Promise<void> {
    const text = await this.#focused?.({ kind: "selection" });
    if (!text || typeof text !== "string") return;
    await this.#options.clipboard.writeText(text).catch((error) => console.warn("[host] copying failed:", error));
  }

  #isPersonActing(): boolean {
    return Date.now() - this.#gestureAt < GESTURE_MS;
  }
}

function isTyping(input: PersonInput): boolean {
  if (input.kind === "key") return input.isDown && (input.text !== "" || /^(?:Backspace|Delete)$/.test(input.key));
  return input.kind === "text" || input.kind === "choice";
}

/**
 * A sandboxed page has no origin, but its address tells whose it is. One that was written into a frame belongs to the page
 * around it, and to none further out: that may only show an advertisement there.
 */
const ORIGIN = `[origin, location.origin, location.href.startsWith("about:srcdoc") && location.ancestorOrigins[0]]
  .find((origin) => origin && origin !== "null") ?? ""`;

/** Read where the page's scripts can't change it. */
async function readOrigin(session: TargetSession, frameId: string): Promise<string> {
  const { executionContextId: contextId } = await session.send("Page.createIsolatedWorld", { frameId });
  const request = { expression: ORIGIN, contextId, returnByValue: true };
  return (await session.send<{ result: { value: string } }>("Runtime.evaluate", request)).result.value;
}

const TELL_WHETHER_TAKEN = `function () {
  return new Promise((resolve) => {
    this.addEventListener("change", () => resolve(true), { once: true, capture: true });
    // Comes if nothing has changed, as when the page already has the same file.
    this.addEventListener("cancel", () => resolve(this.files.length > 0), { once: true, capture: true });
    setTimeout(() => resolve(false), ${TAKEN_MS});
  });
}`;

/**
 * The browser reports no error if it can't use a file, for instance because its name doesn't fit the system's character
 * set. So the page is asked.
 */
async function giveFiles(session: TargetSession, backendNodeId: number, files: readonly string[]): Promise<boolean> {
  const { object } = await session.send<{ object: { objectId: string } }>("DOM.resolveNode", { backendNodeId });
  const question = { objectId: object.objectId, functionDeclaration: TELL_WHETHER_TAKEN, awaitPromise: true };
  const taken = session.send<{ result?: { value?: unknown } }>("Runtime.callFunctionOn", question).then(
    ({ result }) => result?.value === true,
    // The page has gone on to another one, which some do when they have got a file.
    () => true,
  );
  await session.send("DOM.setFileInputFiles", { files, backendNodeId });
  return taken;
}

function briefly(step: Promise<unknown>): Promise<unknown> {
  return Promise.race([step, pause(PATIENCE_MS, undefined, { ref: false })]);
}
