// Controls the local personal service of a running program in tests.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { TestAnswer, TestLearned } from "../../services/local/test-cloud.ts";
import type { TestRequest, TestStep } from "../../services/local/test-control.ts";

export interface ServiceControl {
  readonly origin: string;
  /** Sets the next answers of the models, in this order. After the first call, runs without a matching step fail. */
  script(...steps: TestStep[]): Promise<void>;
  /** Returns all requests to the service. */
  requests(): Promise<TestRequest[]>;
  /** Returns the agent's last request to the model as JSON text. */
  toldToModel(): Promise<string>;
  /** Invalidates logins or credentials, sets the credit, or marks the e-mail address of the account as unverified. */
  state(change: {
    end?: ("access" | "logins" | "credentials")[];
    credit_cny?: string;
    unverified?: string;
  }): Promise<void>;
  /**
   * Enables recharge orders and a gift campaign. With `loseReply`, the next order is created, but the response is lost.
   */
  openShop(options?: { loseReply?: boolean }): Promise<void>;
  /** Sets the result of the latest order that is waiting for its payment. */
  markOrder(outcome: "paid" | "expired"): Promise<void>;
  answerReport(answer: TestAnswer): Promise<void>;
  /** Adds a memory, as the cloud does when it learns something. */
  learn(memory: TestLearned): Promise<void>;
  /** Delays or rejects the next requests to paths with this beginning. */
  fail(failure: {
    path: string;
    method?: string;
    times?: number;
    delayMs?: number;
    status?: number;
    drop?: boolean;
  }): Promise<void>;
}

/** For some models, the tools are described within the conversation. */
export function offersTools(body: unknown): boolean {
  return JSON.stringify(body)?.includes('"tools":[{') ?? false;
}

export function controlService(dataRoot: string): ServiceControl {
  const { port } = JSON.parse(readFileSync(join(dataRoot, "local-service/service.json"), "utf8"));
  const origin = `http://127.0.0.1:${port}`;

  async function call(method: string, path: string, body?: unknown): Promise<unknown> {
    const reply = await fetch(`${origin}/test/${path}`, {
      method,
      // A connection that stays open would delay the end of the service.
      headers: { connection: "close" },
      body: body === undefined ? undefined : JSON.stringify(body),
    });
    if (!reply.ok) throw new Error(`The service refused "${path}": ${await reply.text()}`);
    const text = await reply.text();
    return text ? JSON.parse(text) : undefined;
  }

  const requests = async () => ((await call("GET", "requests")) as { requests: TestRequest[] }).requests;

  return {
    origin,
    script: async (...steps) => void (await call("POST", "script", { steps })),
    requests,
    async toldToModel() {
      const asked = (await requests()).filter(({ body }) => offersTools(body));
      return JSON.stringify(asked.at(-1)?.body);
    },
    state: async (change) => void (await call("POST", "state", change)),
    openShop: async (options) => void (await call("POST", "shop", options)),
    markOrder: async (outcome) => void (await call("POST", "order", { outcome })),
    answerReport: async (answer) => void (await call("POST", "report", answer)),
    learn: async (memory) => void (await call("POST", "memory", memory)),
    fail: async (failure) => void (await call("POST", "fail", failure)),
  };
}
