// The guide's state, and its requests to the service. Changes are applied immediately, and the cards subscribe to them.
import type { PageBridge } from "@velmora/shared/channels/bridge/bridge.ts";
import type {
  CompanionCatalog,
  CompanionEdition,
  CompanionMessage,
  CompanionObservation,
  CompanionStep,
  CompanionTurn,
  CompanionTutorial,
} from "@velmora/shared/types/companion.ts";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import type { CompanionAvailability, OpenRequest } from "./companion-events.ts";
import {
  awaitsReply,
  type CompanionPage,
  type CompanionReplyStatus,
  type CompanionReplyWatch,
  type CompanionTargetStatus,
  type Guidance,
  watchFromNow,
} from "./evaluation.ts";
import { companionGreetedKey, companionProgressKey, findResumeIndex } from "./progress.ts";
import { describeTurnFailure, makeWaitTurn } from "./texts.ts";

const KEPT_MESSAGES = 18;
/** Gives the page time to show what a click has opened, before the page is described to the model. */
const AUTO_TURN_DELAY_MS = 450;

export type CompanionPrefillStatus = "idle" | "filled" | "copied";

export interface CompanionAgentState {
  goal: string;
  messages: CompanionMessage[];
  turn: CompanionTurn;
  round: number;
}

export interface CompanionState {
  catalog: CompanionCatalog;
  catalogError: string;
  isMenuOpen: boolean;
  /**
   * Whether the manual is shown first, for a new person. The guide offers nothing until it is closed, unless the person
   * asks for it.
   */
  isManualFirst: boolean;
  /** How often the menu was requested. Each time, its field gets the focus. */
  menuCalls: number;
  isCollapsed: boolean;
  /** The guide is hidden because an open dialog leaves no room for it. */
  isAside: boolean;
  /** The person has asked for the guide, so it is shown even over a dialog. */
  isCalled: boolean;
  isGreeted: boolean;
  tutorial: CompanionTutorial | null;
  /** Equals the number of steps once the tutorial is finished. */
  stepIndex: number;
  /** The steps that the person has skipped, and hasn't completed since. */
  skippedSteps: readonly number[];
  agent: CompanionAgentState | null;
  /** Derived from `tutorial`, `stepIndex` and `agent`. */
  step: CompanionStep | undefined;
  /** Set while the model is responding. */
  thinking: { goal: string } | null;
  agentError: string;
  startText: string;
  replyText: string;
  targetStatus: CompanionTargetStatus;
  replyStatus: CompanionReplyStatus;
  prefillStatus: CompanionPrefillStatus;
}

export interface CompanionSurroundings {
  edition: CompanionEdition;
  bridge: Pick<PageBridge["companion"], "catalog"> & Partial<Pick<PageBridge["companion"], "agentTurn">>;
  storage: Pick<Storage, "getItem" | "setItem">;
  page: CompanionPage;
  observe(lastEvent: string): CompanionObservation;
  publish(availability: CompanionAvailability): void;
}

const NO_TARGET: CompanionTargetStatus = {
  rect: null,
  input: false,
  missing: true,
  canQuickNewSession: false,
  view: "",
};

export class Companion implements Guidance {
  state: CompanionState = {
    catalog: { identity: null, tutorials: [] },
    catalogError: "",
    isMenuOpen: false,
    isManualFirst: false,
    menuCalls: 0,
    isCollapsed: false,
    isAside: false,
    isCalled: false,
    isGreeted: false,
    tutorial: null,
    stepIndex: 0,
    skippedSteps: [],
    agent: null,
    step: undefined,
    thinking: null,
    agentError: "",
    startText: "",
    replyText: "",
    targetStatus: NO_TARGET,
    replyStatus: "idle",
    prefillStatus: "idle",
  };
  watch: CompanionReplyWatch | undefined;
  snapshots: Guidance["snapshots"] = new Map();
  readonly edition: CompanionEdition;
  readonly page: CompanionPage;

  readonly #around: CompanionSurroundings;
  readonly #listeners = new Set<() => void>();
  /** The menu opens by itself only once after each start of the program. */
  #hasOffered = false;
  /** The numbers of the latest request of each kind. Responses to older ones are ignored. */
  #catalogGeneration = 0;
  #turnGeneration = 0;
  #autoTurn: ReturnType<typeof setTimeout> | undefined;

  constructor(around: CompanionSurroundings) {
    this.#around = around;
    this.edition = around.edition;
    this.page = around.page;
  }

  readonly subscribe = (listener: () => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  set(changes: Partial<Omit<CompanionState, "step">>): void {
    const before = this.state;
    const next = { ...before, ...changes };
    if (next.agent !== before.agent || next.tutorial !== before.tutorial || next.stepIndex !== before.stepIndex) {
      next.step = next.agent ? stepOfTurn(next.agent) : next.tutorial?.steps[next.stepIndex];
      next.prefillStatus = "idle";
      if (!awaitsReply(next.step)) next.replyStatus = "idle";
    }
    this.state = next;
    for (const listener of this.#listeners) listener();
  }

  /** Responses that arrive later are ignored. */
  stop(): void {
    this.#catalogGeneration++;
    this.cancelTurn();
  }

  get isAgent(): boolean {
    return this.state.agent !== null;
  }

  get step(): CompanionStep | undefined {
    return this.state.step;
  }

  get nextStep(): CompanionStep | undefined {
    return this.state.tutorial?.steps[this.state.stepIndex + 1];
  }

  get hasAgentCall(): boolean {
    return typeof this.#around.bridge.agentTurn === "function";
  }

  get hasOffer(): boolean {
    return this.state.catalog.tutorials.length > 0 || this.hasAgentCall;
  }

  /** True during a tutorial or a guided goal, including while its first step is being planned. */
  get isUnderWay(): boolean {
    return Boolean(this.state.agent || this.state.thinking || this.step);
  }

  report({ target, reply }: Parameters<Guidance["report"]>[0]): void {
    if (JSON.stringify(target) !== JSON.stringify(this.state.targetStatus)) this.set({ targetStatus: target });
    if (reply !== this.state.replyStatus) this.set({ replyStatus: reply });
  }

  // --- Catalogue and menu --------------------------------------------------------------------------------------------

  async refreshCatalog(): Promise<void> {
    const generation = ++this.#catalogGeneration;
    try {
      const catalog = await this.#around.bridge.catalog();
      if (generation === this.#catalogGeneration) this.#takeCatalog(catalog);
    } catch (error) {
      if (generation !== this.#catalogGeneration) return;
      this.set({ catalogError: getIpcErrorMessage(error, "教程暂时无法加载，请重试") });
    }
  }

  #takeCatalog(catalog: CompanionCatalog): void {
    const { identity, tutorials } = catalog;
    if (identity !== this.state.catalog.identity) {
      this.end();
      this.snapshots.clear();
      this.#hasOffered = false;
      const isGreeted = this.#around.storage.getItem(companionGreetedKey(identity)) === "1";
      this.set({ startText: "", replyText: "", isMenuOpen: false, stepIndex: 0, isGreeted });
    }
    this.set({ catalog, catalogError: "" });
    const isKnown = identity !== null;
    this.#around.publish({
      available: isKnown && this.hasOffer,
      count: isKnown ? tutorials.length : 0,
      agentEnabled: isKnown && this.hasAgentCall,
    });
    // The menu doesn't open over a card, since the person is already using the guide.
    if (!isKnown || this.#hasOffered || this.isUnderWay || this.listUnopened().length === 0) return;
    this.#hasOffered = true;
    this.set({ isMenuOpen: true });
  }

  /** Returns the tutorials for new people that the person has neither started nor dismissed. */
  listUnopened(): CompanionTutorial[] {
    return this.state.catalog.tutorials.filter(
      (tutorial) => tutorial.first_run && this.#readProgress(tutorial) === null,
    );
  }

  async open({ tutorialId, autoStart }: OpenRequest): Promise<void> {
    const refreshed = this.refreshCatalog();
    if (!this.hasOffer) await refreshed;
    if (!this.hasOffer) return;
    const { tutorials } = this.state.catalog;
    const named = tutorials.find(({ id }) => id === tutorialId);
    if (named) this.startTutorial(named);
    else if (this.isUnderWay) this.set({ isCollapsed: false, isMenuOpen: false });
    else if (autoStart && tutorials.length === 1 && !this.hasAgentCall) this.startTutorial(tutorials[0]!);
    else this.openMenu();
  }

  /** Opens the menu on request, and focuses its field. */
  openMenu(): void {
    this.markGreeted();
    this.set({ isMenuOpen: true, isCalled: true, menuCalls: this.state.menuCalls + 1 });
  }

  /** Closes the menu. The dot on the pet button still shows that there are unopened tutorials. */
  putMenuAway(): void {
    this.markGreeted();
    this.set({ isMenuOpen: false });
  }

  dismissMenu(): void {
    for (const tutorial of this.listUnopened()) this.#writeProgress(tutorial, 0);
    this.putMenuAway();
  }

  get showsMenu(): boolean {
    const { isMenuOpen, isManualFirst, menuCalls } = this.state;
    return isMenuOpen && (!isManualFirst || menuCalls > 0);
  }

  noteRoom(hasRoom: boolean): void {
    const isCalled = this.state.isCalled && !hasRoom;
    const isAside = !hasRoom && !isCalled;
    if (isAside !== this.state.isAside || isCalled !== this.state.isCalled) this.set({ isAside, isCalled });
  }

  pressPet(): void {
    this.markGreeted();
    if (this.state.isAside) {
      this.set({ isCalled: true });
      return;
    }
    if (this.isUnderWay) {
      this.set({ isCollapsed: !this.state.isCollapsed });
      return;
    }
    this.watch = undefined;
    this.set({ tutorial: null });
    if (this.showsMenu) this.putMenuAway();
    else this.openMenu();
    void this.refreshCatalog();
  }

  markGreeted(): void {
    const { identity } = this.state.catalog;
    if (identity) this.#remember(companionGreetedKey(identity), "1");
    this.set({ isGreeted: true });
  }

  /** Ends a tutorial or a guided goal. A tutorial continues at the same step when it is started again. */
  end(): void {
    this.cancelTurn();
    this.watch = undefined;
    this.set({ tutorial: null, agent: null, agentError: "" });
  }

  // --- Tutorials -----------------------------------------------------------------------------------------------------

  startTutorial(tutorial: CompanionTutorial): void {
    this.end();
    this.markGreeted();
    this.set({ isMenuOpen: false, isCollapsed: false, targetStatus: NO_TARGET, skippedSteps: [] });
    this.#goTo(tutorial, findResumeIndex(tutorial, this.#readProgress(tutorial)));
  }

  advanceStep(isSkipped = false): void {
    const { tutorial, stepIndex, skippedSteps } = this.state;
    if (!tutorial || stepIndex >= tutorial.steps.length) return;
    const others = skippedSteps.filter((index) => index !== stepIndex);
    this.set({ skippedSteps: isSkipped ? [...others, stepIndex] : others });
    this.#goTo(tutorial, stepIndex + 1);
  }

  stepBack(): void {
    const { tutorial, stepIndex } = this.state;
    if (!tutorial || stepIndex === 0) return;
    this.watch = undefined;
    this.#goTo(tutorial, stepIndex - 1);
  }

  skipStep(): void {
    this.watch = undefined;
    this.advanceStep(true);
  }

  #goTo(tutorial: CompanionTutorial, stepIndex: number): void {
    this.#writeProgress(tutorial, stepIndex);
    this.set({ tutorial, stepIndex });
  }

  #readProgress(tutorial: CompanionTutorial): string | null {
    return this.#around.storage.getItem(companionProgressKey(this.state.catalog.identity, tutorial));
  }

  #writeProgress(tutorial: CompanionTutorial, index: number): void {
    this.#remember(companionProgressKey(this.state.catalog.identity, tutorial), String(index));
  }

  #remember(key: string, value: string): void {
    try {
      this.#around.storage.setItem(key, value);
    } catch (error) {
      console.warn("[陪办] 进度没能保存:", error);
    }
  }

  // --- Turns ---------------------------------------------------------------------------------------------------------

  /** Asks the model for the next step. `isFresh` starts a new goal. */
  async sendTurn(text: string, lastEvent: string, isFresh = false): Promise<void> {
    const { bridge, observe } = this.#around;
    const content = text.trim();
    if (!bridge.agentTurn || this.state.thinking || !content) return;
    clearTimeout(this.#autoTurn);
    const generation = ++this.#turnGeneration;
    const previous = isFresh ? null : this.state.agent;
    const isNextGoal = previous?.turn.action === "complete" && lastEvent === "user_message";
    const goal = (!isNextGoal && previous?.goal) || content;
    const messages: CompanionMessage[] = [
      ...(previous?.messages.slice(-KEPT_MESSAGES) ?? []),
      { role: "user", content },
    ];
    this.set({ thinking: { goal }, agentError: "", tutorial: null, isMenuOpen: false, isCollapsed: false });
    this.markGreeted();
    // Stored before the request, because a run that ends while the model is responding must still be recognized as the
    // expected one.
    const watchAtSending = this.#watchShownConversation();
    try {
      const turn = await bridge.agentTurn({ goal, messages, observation: observe(lastEvent) });
      if (generation !== this.#turnGeneration) return;
      if (turn.action === "wait_for_progress") {
        const now = this.#watchShownConversation();
        this.watch ??= now?.session === watchAtSending?.session ? watchAtSending : now;
      } else {
        this.watch = undefined;
      }
      const said: CompanionMessage = {
        role: "assistant",
        content: turn.title ? `${turn.title}：${turn.reply}` : turn.reply,
      };
      const agent = { goal, messages: [...messages, said], turn, round: (previous?.round ?? 0) + 1 };
      this.set({ agent, thinking: null, startText: "", replyText: "" });
    } catch (error) {
      if (generation !== this.#turnGeneration) return;
      this.set({ agentError: describeTurnFailure(error), thinking: null, ...(!previous && { isMenuOpen: true }) });
    }
  }

  #watchShownConversation(): CompanionReplyWatch | undefined {
    const [shown] = this.page.conversations();
    return shown?.session ? watchFromNow(shown) : undefined;
  }

  /** The request itself can't be cancelled, but its response is ignored. */
  cancelTurn(): void {
    this.#turnGeneration++;
    clearTimeout(this.#autoTurn);
    this.set({ thinking: null });
  }

  beginReplyWait(): void {
    const { agent } = this.state;
    if (!agent || agent.turn.action === "wait_for_progress") return;
    clearTimeout(this.#autoTurn);
    const messages: CompanionMessage[] = [
      ...agent.messages.slice(-KEPT_MESSAGES),
      { role: "user", content: "我已经发送了刚才的需求，Velmora正在处理。" },
      { role: "assistant", content: "正在等待Velmora完成：需求已发出，完成后我会立刻带你查看结果并继续下一步。" },
    ];
    this.set({
      agent: { ...agent, messages, turn: makeWaitTurn(this.edition, agent.turn.model_used), round: agent.round + 1 },
    });
  }

  scheduleAutoTurn(text: string, lastEvent: string): void {
    if (!this.isAgent || this.state.thinking) return;
    clearTimeout(this.#autoTurn);
    this.#autoTurn = setTimeout(() => this.isAgent && this.sendTurn(text, lastEvent), AUTO_TURN_DELAY_MS);
  }
}

export const isPointing = ({ action }: CompanionTurn) => action === "guide_element" || action === "wait_for_progress";

function stepOfTurn({ turn, round }: CompanionAgentState): CompanionStep | undefined {
  const { title, body, target, completion, prefill } = turn;
  if (!isPointing(turn) || !target || !completion) return undefined;
  return { id: `agent-r${round}`, title, body, target, completion, sample: prefill };
}
