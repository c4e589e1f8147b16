// Shows the pages in a normal browser tab, without the core. Parameters of the URL select the content: `?scene=works`
// (the default), `conversation`, `new`, `signed-out`, `many`, `long` with `&turns=` in its first session;
// `&theme=paper`, `light`, `night` or `system`; `&settings=` for settings as JSON. By default, the page opens with an
// empty session, and with `&manual` it opens the manual, as when the program is started for the first time. The fake
// core responds to messages with a simulated run, with `&pace=` milliseconds between two pieces. `&reply=run` plays a
// recorded run with tools, and with a number, `&reply=` is a text with that many characters. In the console, `fakeCore`
// can send events, for example `fakeCore.emit("onMenuCloseTab")`, and `fakeRuns` contains the options of the next run.

import { READING_THEMES } from "../state/theme/theme-rules.ts";
import { serveFakeComposer } from "./fake-composer.ts";
import { createFakeCore, type FakeCoreData, publishFakeCore } from "./fake-core.ts";
import { type FakeRunOptions, readTranscript, serveFakeRuns } from "./fake-run.ts";
import { manySessions, SAMPLE_USER, SAMPLE_WORKSPACES, sampleSessions, sampleTranscript } from "./fake-samples.ts";
import failures from "./gallery/conversation/failures.jsonl?raw";
import { longReply, longTranscript } from "./gallery/conversation/long-sessions.ts";
import people from "./gallery/transcripts/people.jsonl?raw";
import replies from "./gallery/transcripts/replies.jsonl?raw";
import run from "./gallery/transcripts/run.jsonl?raw";

const recordedRun = readTranscript(run);

const SCENES: Record<string, () => Partial<FakeCoreData>> = {
  works: () => ({
    workspaces: SAMPLE_WORKSPACES,
    sessions: sampleSessions(),
    transcripts: new Map([["launch-plan", sampleTranscript()]]),
  }),
  conversation: () => ({
    workspaces: SAMPLE_WORKSPACES,
    sessions: sampleSessions(),
    transcripts: new Map([
      ["launch-plan", [...readTranscript(people), ...readTranscript(replies)]],
      ["survey", recordedRun],
      ["chapter-notes", readTranscript(failures)],
    ]),
  }),
  new: () => ({}),
  "signed-out": () => ({ user: null }),
  many: () => ({ ...manySessions(2000, 50), transcripts: new Map([["w0", sampleTranscript()]]) }),
  long: () => {
    const sessions = manySessions(40, 20);
    const turns = Number(query.get("turns") ?? 20);
    const transcripts = sessions.sessions.map(({ id }, index) => [id, longTranscript(index ? 20 : turns)] as const);
    return { ...sessions, transcripts: new Map(transcripts) };
  },
};

const SIGNED_IN = "fake-core-signed-in";

const query = new URLSearchParams(location.search);
const scene = SCENES[query.get("scene") ?? "works"] ?? SCENES.works!;
const core = createFakeCore({
  ...scene(),
  onRestart: () => {
    sessionStorage.setItem(SIGNED_IN, String(core.data.user !== null));
    setTimeout(() => location.reload(), 250);
  },
});
const signedIn = sessionStorage.getItem(SIGNED_IN);
if (signedIn) core.data.user = signedIn === "true" ? SAMPLE_USER : null;

Object.assign(core.data.settings, JSON.parse(query.get("settings") ?? "{}"));
const theme = READING_THEMES.find(({ value }) => value === query.get("theme"));
if (theme) {
  Object.assign(core.data.settings, { themeMode: theme.mode, themeStyle: "default" });
  localStorage.setItem("velmora-theme-mode", theme.mode);
}

const reply = query.get("reply");
const fakeRuns: FakeRunOptions = {
  pace: Number(query.get("pace") ?? 40),
  ...(reply && { answer: reply === "run" ? recordedRun.slice(1) : longReply(Number(reply)) }),
};
serveFakeRuns(core, fakeRuns);
serveFakeComposer(core);
publishFakeCore(core);
Object.assign(globalThis, { fakeCore: core, fakeRuns });
if (!query.has("manual")) {
  // Without a tab, the window opens an empty session.
  const { activeTabIdAtom, tabsAtom } = await import("../state/tabs.ts");
  tabsAtom.init = [];
  activeTabIdAtom.init = null;
}
await import("../shell/entry/main.tsx");
