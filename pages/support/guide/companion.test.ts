import type {
  CompanionObservation,
  CompanionStep,
  CompanionTurn,
  CompanionTurnInput,
  CompanionTutorial,
} from "@velmora/shared/types/companion.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { Companion } from "./companion.ts";
import { type CompanionPage, evaluateCompanionPage, handleCompanionClick, type Reply } from "./evaluation.ts";
import { placeCompanionCard } from "./placement.ts";
import { findResumeIndex } from "./progress.ts";
import { describeTurnFailure, makeWaitTurn } from "./texts.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const step = (key: string, completion: CompanionStep["completion"]) => ({
  id: key,
  title: key,
  body: "",
  target: `personal.${key}`,
  completion,
  sample: "",
});
const TUTORIAL: CompanionTutorial = {
  id: "first",
  revision: 1,
  edition: "personal",
  title: "",
  description: "",
  first_run: true,
  steps: [
    step("chat.input", "input"),
    step("chat.send", "click"),
    step("chat.reply", "reply-completed"),
    step("chat.files", "click"),
  ],
};
const WAIT = makeWaitTurn("personal", "");
const WRITE: CompanionTurn = { ...WAIT, action: "guide_element", target: "personal.chat.input", completion: "input" };
const reply = (id: string, marks: Partial<Reply> = {}): Reply => ({ id, isEmptyRow: false, isLive: false, ...marks });

/** A guide beside one conversation. A target's node is its key. */
async function openGuide() {
  const stored = new Map<string, string>();
  const account = { identity: "personal:local:1" };
  const shown = { session: "s", running: false, error: false, cancelled: false, rows: [reply("old")] };
  const conversation = () => ({ ...shown, replies: () => shown.rows });
  const page: CompanionPage = {
    conversations: () => [conversation()],
    findTarget: (wanted) =>
      wanted && {
        rect: { left: 0, top: 0, width: 10, height: 10 },
        isFallback: false,
        hasValue: true,
        disabled: false,
        contains: (node) => wanted.target === `personal.${node}`,
        conversation: conversation(),
      },
    isTextFocused: () => false,
    view: () => "work",
    canStartWork: () => true,
  };
  const asked: { request: CompanionTurnInput; answer(turn: CompanionTurn): void }[] = [];
  const guide = new Companion({
    edition: "personal",
    page,
    storage: { getItem: (key) => stored.get(key) ?? null, setItem: (key, value) => void stored.set(key, value) },
    bridge: {
      catalog: async () => ({ ...account, tutorials: [TUTORIAL] }),
      agentTurn: (request) => new Promise((answer) => asked.push({ request, answer })),
    },
    observe: (last_event) => ({ last_event }) as CompanionObservation,
    publish() {},
  });
  await guide.refreshCatalog();
  return {
    guide,
    account,
    asked,
    show(changes: Partial<typeof shown> = {}) {
      Object.assign(shown, changes);
      evaluateCompanionPage(guide, page);
    },
    click: (key: string) => handleCompanionClick(guide, page, key as unknown as Node),
    async answer(turn: CompanionTurn) {
      asked.at(-1)!.answer(turn);
      await vi.advanceTimersByTimeAsync(0);
    },
  };
}

test("a stopped run leaves the step, an old row drawn late is no reply, and sending again completes it", async () => {
  const { guide, show, click } = await openGuide();
  guide.startTutorial(TUTORIAL);
  show();
  click("chat.send");
  expect(guide.step?.id).toBe("chat.send");
  show({ running: true });
  show({ running: false, cancelled: true, rows: [reply("old"), reply("half")] });
  expect([guide.step?.id, guide.state.replyStatus]).toEqual(["chat.reply", "cancelled"]);
  show({ running: true, cancelled: false });
  show({ running: false, rows: [reply("older", { isEmptyRow: true }), reply("old"), reply("half")] });
  show({ rows: [reply("older"), reply("old"), reply("half")] });
  expect(guide.step?.id).toBe("chat.reply");
  show({ rows: [reply("new")] });
  expect(guide.step?.id).toBe("chat.files");
});

test("a send begins one local wait, and its reply one turn", async () => {
  const { guide, asked, show, answer } = await openGuide();
  void guide.sendTurn("写周报", "user_message", true);
  await answer(WRITE);
  show();
  show({ running: true });
  expect(guide.state.agent).toMatchObject({ round: 2, messages: { length: 4 } });
  show({ running: false, rows: [reply("new")] });
  show();
  await vi.advanceTimersByTimeAsync(2000);
  expect(asked.map(({ request }) => request.observation.last_event)).toEqual(["user_message", "reply_completed"]);
});

test("a run that ends while the model thinks is not waited for", async () => {
  const { guide, asked, show, answer } = await openGuide();
  show({ running: true, rows: [reply("new", { isLive: true })] });
  void guide.sendTurn("写周报", "user_message", true);
  show({ running: false, rows: [reply("new")] });
  await answer(WAIT);
  show();
  await vi.advanceTimersByTimeAsync(450);
  expect(asked[1]?.request.observation.last_event).toBe("reply_completed");
});

test("a cancelled turn's answer changes nothing, and requests stay short", async () => {
  const { guide, asked, answer } = await openGuide();
  void guide.sendTurn("不要了", "user_message", true);
  guide.cancelTurn();
  const before = guide.state;
  await answer(WRITE);
  expect(guide.state).toBe(before);
  for (let round = 0; round < 15; round++) {
    void guide.sendTurn(`第 ${round} 句`, "user_message");
    await answer(WRITE);
  }
  expect(asked.at(-1)!.request).toMatchObject({ goal: "第 0 句", messages: { length: 19 } });
});

test("a dismissed menu and greeting stay away, but not for another account", async () => {
  const { guide, account } = await openGuide();
  expect(guide.state.isMenuOpen).toBe(true);
  guide.dismissMenu();
  guide.markGreeted();
  await guide.refreshCatalog();
  expect(guide.state).toMatchObject({ isMenuOpen: false, isGreeted: true });
  guide.startTutorial(TUTORIAL);
  account.identity = "personal:local:2";
  await guide.refreshCatalog();
  expect(guide.state).toMatchObject({ isMenuOpen: true, isGreeted: false, step: undefined });
});

test.each([
  [null, 0],
  ["3", 3],
  ["2", 1],
  ["4", 0],
  ["-1", 0],
  ["1.5", 0],
  ["length", 0],
])("a tutorial left at %s resumes at %i", (stored, index) => {
  expect(findResumeIndex(TUTORIAL, stored)).toBe(index);
});

test.each([
  ["far from the corner", { left: 0, top: 600, width: 200, height: 30 }, 800, { bottom: 96, maxHeight: 688 }],
  ["in the corner", { left: 1100, top: 660, width: 40, height: 40 }, 800, { bottom: 156, maxHeight: 628 }],
  ["high in a low window", { left: 1100, top: 120, width: 40, height: 40 }, 480, { bottom: 80, maxHeight: 224 }],
  ["with no room around it", { left: 900, top: 100, width: 300, height: 600 }, 800, { bottom: 96, maxHeight: 688 }],
])("the card's place for a target %s", (_name, target, height, place) => {
  expect(placeCompanionCard(target, 1280, height)).toEqual({ right: 28, ...place });
});

test.each([
  ["Error: 使用额度不足", "使用额度不足"],
  ["Error: 连不上（ECONNREFUSED）", "Quibby这次响应稍慢或网络波动，请稍后再试一次"],
  ["TypeError: fetch failed", "Quibby这次响应稍慢或网络波动，请稍后再试一次"],
])("the failure %s is told in a sentence", (raw, told) => {
  expect(describeTurnFailure(new Error(`Error invoking remote method 'companion:agent-turn': ${raw}`))).toBe(told);
});
