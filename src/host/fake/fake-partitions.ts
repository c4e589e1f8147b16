// Partitions and views of the fake host. A view has no page: a load only passes through its events.
import type { Params } from "../browser/pipe.ts";
import { Emitter } from "../emitter.ts";
import type { Rect } from "../host.ts";
import type { Partition, PartitionRules, Partitions, View, ViewEvents } from "../partitions/contract.ts";

export interface FakeView extends View {
  readonly partition: string;
  /** Null while it is hidden. */
  bounds: Rect | null;
  /** What the agent's channel was sent, in order. */
  readonly commands: [method: string, params?: Params][];
  /** Answers those commands, and each load as "load". What it doesn't settle never ends. */
  answer(method: string, params: Params): Params | Promise<Params>;
  /** Plays what a page does. */
  emit: Emitter<ViewEvents>["emit"];
}

export interface FakePartitions extends Partitions {
  /** All that were ever made, in order. */
  readonly views: FakeView[];
  readonly rules: Map<string, PartitionRules>;
}

export function createFakePartitions(): FakePartitions {
  const views: FakeView[] = [];
  const rules: FakePartitions["rules"] = new Map();
  return {
    views,
    rules,
    open(name, wanted): Partition {
      if (!rules.has(name)) rules.set(name, wanted);
      return { createView: () => views[views.push(createFakeView(name)) - 1]! };
    },
  };
}

function createFakeView(partition: string): FakeView {
  const events = new Emitter<ViewEvents>();
  const state = { url: "", isAlive: true, isAttached: false };
  const view: FakeView = {
    partition,
    bounds: null,
    commands: [],
    answer: () => ({}),
    on: events.on.bind(events),
    emit: events.emit.bind(events),
    url: () => state.url,
    title: () => "",
    isLoading: () => false,
    canGoBack: () => false,
    canGoForward: () => false,
    alive: () => state.isAlive,
    question: () => null,
    async ready() {},
    async load(url) {
      events.emit("load-start");
      await view.answer("load", { url });
      state.url = url;
      events.emit("navigated");
      events.emit("load-stop");
      return "page";
    },
    stop() {},
    reload() {},
    goBack() {},
    goForward() {},
    close() {
      state.isAlive = false;
      view.bounds = null;
      events.emit("gone");
    },
    capture: async () => ((await view.answer("capture", {})).png as Uint8Array | undefined) ?? new Uint8Array(),
    show(_window, bounds) {
      view.bounds = bounds;
    },
    hide() {
      view.bounds = null;
    },
    devtools: {
      attach: () => void Object.assign(state, { isAttached: true }),
      detach: () => void Object.assign(state, { isAttached: false }),
      isAttached: () => state.isAttached,
      hasProcess: async () => false,
      on: async () => () => {},
      async send(method, params) {
        view.commands.push([method, params]);
        return view.answer(method, params ?? {});
      },
    },
  };
  return view;
}
