// A core that a test can kill at any moment. It randomly performs the actions of a busy person (send, stop, edit,
// queue, resume) in several sessions at once, and reports to its parent process what it has accepted. Each message ends
// with its own number.
import { createFakeHost } from "../../src/host/fake/fake-host.ts";
import { decryptText, encryptText, SECRET_KEY_LENGTH } from "../../src/host/secret-cipher.ts";
import { utility } from "../../src/host/utility/utility.ts";
import { PiUtilityAdapter } from "../../src/main/lib/adapters/pi-utility-adapter.ts";
import { openTestWorld } from "../../src/main/lib/orchestrator/test-agent-services.ts";

export interface CoreOrder {
  root: string;
  modelUrl: string;
  sessionCount: number;
  /** The first unused message number. */
  nextNumber: number;
  workMs: number;
  /**
   * If true, all runs are completed at the end, and the state is reported. Otherwise, the process ends while they are
   * running.
   */
  finish: boolean;
}

export type CoreReport =
  | { type: "accepted"; number: number }
  /** An edit is about to remove these messages. */
  | { type: "cut"; numbers: number[] }
  | { type: "failed"; reason: string }
  | { type: "state"; sessions: SessionState[] };

export interface SessionState {
  /** The numbers of the person's messages in the order of the transcript. */
  asked: number[];
  waiting: number[];
  /** Messages that were neither answered nor stopped. */
  unanswered: number[];
  /** Messages that were answered more than once. */
  repeated: number[];
}

const order: CoreOrder = JSON.parse(process.argv[2]!);
const report = (message: CoreReport) => void process.send?.(message);
for (const method of ["log", "warn", "error"] as const) console[method] = () => {};
process.env.VELMORA_PERSONAL_RUNTIME_ROOT = order.root;

// The key has to be the same in every process, because the queues couldn't be read otherwise.
const key = new Uint8Array(SECRET_KEY_LENGTH);
const secrets = {
  available: () => true,
  backend: () => "key-file" as const,
  encrypt: (text: string) => encryptText(key, text),
  decrypt: (bytes: Uint8Array) => decryptText(key, bytes),
};
const host = createFakeHost();
Object.assign(host.secrets, secrets);
const adapter = new PiUtilityAdapter(utility);
const world = openTestWorld({ root: order.root, modelUrl: order.modelUrl, host, adapter });
const { agent, sessions, page } = world;
while (sessions.listAgentSessions().length < order.sessionCount) world.newSession();
const ids = sessions.listAgentSessions().map(({ id }) => id);
let { nextNumber } = order;

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
const pick = <T>(items: readonly T[]): T => items[Math.floor(Math.random() * items.length)]!;
const numberOf = (text: string) => Number(/(\d+)\W*$/.exec(text)?.[1]);
const userMessages = (id: string) =>
  sessions.getAgentSessionSDKMessages(id).filter((message) => message.type === "user");
const askedIn = (id: string) =>
  world.transcript(id).flatMap((line) => (line.startsWith("user: message") ? [numberOf(line)] : []));

world.events.on((sessionId, payload) => {
  const isStart = payload.kind === "velmora_event" && payload.event.type === "run_started";
  if (isStart) report({ type: "accepted", number: askedIn(sessionId).at(-1)! });
});
const { prepareEditedAgentMessage } = sessions;
sessions.prepareEditedAgentMessage = async (id, uuid) => {
  const from = numberOf(JSON.stringify(userMessages(id).find((message) => message.uuid === uuid)?.message.content));
  report({ type: "cut", numbers: askedIn(id).filter((number) => number >= from) });
  await prepareEditedAgentMessage(id, uuid);
};

const ACTIONS: ((id: string) => Promise<unknown>)[] = [
  (id) => world.send(id, `message ${nextNumber++}`),
  async (id) => {
    const number = nextNumber++;
    const message = { ...world.message(id, `message ${number}`), queueMessageId: crypto.randomUUID() };
    await agent.submitOrEnqueueAgentMessage(message, page);
    report({ type: "accepted", number });
  },
  (id) => Promise.all([agent.stopAgent(id), agent.stopAgent(id)]),
  (id) => Promise.all([agent.stopAgent(id), world.send(id, `message ${nextNumber++}`)]),
  async (id) => {
    const [message] = userMessages(id).filter(({ message: { content } }) =>
      JSON.stringify(content).includes("message"),
    );
    if (message)
      await world.send(id, `message ${nextNumber++}`, {
        editOfMessageUuid: pick([message, userMessages(id).at(-1)!]).uuid,
      });
  },
  (id) => agent.resumeAgent(id, page),
];

/** The expected errors for actions at the wrong moment. */
const REFUSALS =
  /正在启动或运行中|不能编辑历史消息|不能编辑以前的消息|刚刚有了变化|未找到可编辑的用户消息|缺少原始上下文映射|没有可以继续的任务|消息映射不是用户输入/;

const tolerant = async (action: Promise<unknown>) => {
  await action.catch((error) => {
    if (!REFUSALS.test(String(error))) report({ type: "failed", reason: String(error?.stack ?? error) });
  });
};

const work: Promise<void>[] = [];

for (const end = Date.now() + order.workMs; Date.now() < end; ) {
  work.push(tolerant(pick(ACTIONS)(pick(ids))));
  await pause(Math.random() * 150);
}
if (order.finish) {
  await Promise.all(work);
  // Another message makes the queue continue.
  for (const id of ids) {
    const last = { ...world.message(id, `message ${nextNumber++}`), queueMessageId: crypto.randomUUID() };
    await agent.submitOrEnqueueAgentMessage(last, page);
  }
  const busy = () => ids.filter((id) => agent.isAgentSessionBusy(id));
  for (const end = Date.now() + 60_000; busy().length > 0 && Date.now() < end; await pause(50)) {
    // Runs that were interrupted by a crash are resumed, even if they are only detected now.
    const interrupted = busy().filter(
      (id) => sessions.getAgentSessionMeta(id)?.durablePending && !agent.isAgentSessionActive(id),
    );
    await Promise.all(interrupted.map((id) => tolerant(agent.resumeAgent(id, page))));
  }
  for (const id of busy()) {
    const errors = world.usage.filter(({ type }) => type === "run.error");
    const details = [sessions.getAgentSessionMeta(id), readState(id), errors];
    report({ type: "failed", reason: `Still busy: ${JSON.stringify(details)}` });
  }
  report({ type: "state", sessions: ids.map(readState) });
  adapter.dispose();
  await pause(200);
  process.exit();
}

function readState(id: string): SessionState {
  const lines = world.transcript(id);
  const stopped = new Set(
    world.usage.flatMap(({ type, data }) => {
      const run = data as { stoppedByUser?: boolean; runGeneration?: number };
      return type === "run.finished" && run.stoppedByUser ? [run.runGeneration] : [];
    }),
  );
  const answersTo = (number: number) => lines.filter((line) => line.endsWith(`answer ${number}`)).length;
  const isSettled = (uuid: string | undefined, number: number) =>
    answersTo(number) > 0 ||
    world.usage.some(({ type, data }) => {
      const run = data as { userMessageUuid?: string; runGeneration?: number };
      return type === "run.started" && run.userMessageUuid === uuid && stopped.has(run.runGeneration);
    });
  const asked = userMessages(id).flatMap((message) => {
    const number = numberOf(JSON.stringify(message.message.content));
    return JSON.stringify(message.message.content).includes("message ") ? [{ number, uuid: message.uuid }] : [];
  });
  return {
    asked: asked.map(({ number }) => number),
    waiting: agent.listQueuedAgentMessages(id).map(({ input }) => numberOf(input.userMessage)),
    unanswered: asked.filter(({ number, uuid }) => !isSettled(uuid, number)).map(({ number }) => number),
    repeated: asked.map(({ number }) => number).filter((number) => answersTo(number) > 1),
  };
}
