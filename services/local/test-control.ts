// What tests can do with the service: let its models play scripts, read all requests, and cause errors. Only available
// if the service was started for a test.
import type { ModelDialect, OfficialCloudMetadata } from "@velmora/shared/types/model-channel.ts";
import * as z from "zod";
import type { Accounts } from "./accounts/accounts.ts";
import type { Database } from "./database.ts";
import { type Call, type Routes, readBody, readBytes, ServiceError, sendJson } from "./http.ts";
import type { BuiltInQuestion } from "./models/gateway.ts";
import { describeModel } from "./models/model-catalog.ts";
import { builtInModelSchema, type ModelOffer, type OfferedModel, offeredModel } from "./models/model-offer.ts";
import type { ModelStep } from "./models/model-protocols.ts";
import { pauseWhileOpen } from "./models/model-server.ts";
import { familyOf, type ModelFamily, toolsOf } from "./models/provider-rules.ts";
import { createTestCloud } from "./test-cloud.ts";
import { yuanSchema } from "./wallet/money.ts";

/** A step of a script. Without `session` and `model`, it is for the next request of any kind. */
export interface TestStep extends ModelStep {
  /** The work item's reference. */
  session?: string;
  model?: string;
  /** For requests without tools, which otherwise get the built-in answer. */
  plain?: boolean;
}

export interface TestRequest {
  /** When it arrived. */
  at: number;
  method: string;
  path: string;
  headers: Call["request"]["headers"];
  body: unknown;
  /** On requests to a model: the work item's reference. */
  session?: string;
  /** Null until it was answered. */
  status: number | null;
  leftEarly: boolean;
}

/** An address that belongs to no known provider, so that the name of a model decides how it is asked. */
const RELAY = "https://relay.example/v1";

/** The scripted models are asked like these. */
const SCRIPTED_LIKE = {
  anthropic: { baseUrl: "https://api.anthropic.com/v1", id: "claude-opus-5" },
  openai: { baseUrl: "https://api.deepseek.com", id: "deepseek-flash" },
  "openai-responses": { baseUrl: "https://api.openai.com/v1", id: "gpt-6-sol" },
};

/** One for each protocol, with a price, so that an account can be seen to pay. */
export function scriptedModels(): OfferedModel[] {
  const price_cny = { input: "2", cached: "0.5", output: "8" };
  const limits = { max_input_tokens: 128_000, max_output_tokens: 16_000 };
  return (["anthropic", "openai", "openai-responses"] as const).map((protocol) => {
    const named = builtInModelSchema.parse({ id: `scripted-${protocol}`, protocol, price_cny, ...limits });
    return offeredModel(named, describeModel({ protocol, ...SCRIPTED_LIKE[protocol] }));
  });
}

/**
 * For tests without the service: what a channel would know of its model, which a relay serves if the model is a real
 * one.
 */
export function scriptedDialect(provider = "openai", realModel?: string): ModelDialect {
  const protocol = provider === "openai" || provider === "openai-responses" ? provider : "anthropic";
  const place = realModel ? { baseUrl: RELAY, id: realModel } : SCRIPTED_LIKE[protocol];
  return describeModel({ protocol, ...place }).dialect;
}

export function scriptedLimits(provider?: string, realModel?: string): OfficialCloudMetadata {
  return {
    ownerId: "1",
    keyId: "k",
    payer: "personal",
    contextWindow: 200_000,
    maxTokens: 64_000,
    reasoning: true,
    dialect: scriptedDialect(provider, realModel),
  };
}

const stateSchema = z.strictObject({
  /** Ends all of a kind now, as if they had expired. */
  end: z.array(z.enum(["access", "logins", "credentials"])).default([]),
  credit_cny: yuanSchema.optional(),
  /** The name of an account whose e-mail address becomes unverified. */
  unverified: z.string().optional(),
});
const failureSchema = z.strictObject({
  /** All paths that begin with this text. */
  path: z.string(),
  method: z.string().optional(),
  times: z.int().positive().default(1),
  /** The call goes on after a delay, unless there is a status or `drop`. */
  delayMs: z.int().positive().optional(),
  status: z.int().optional(),
  body: z.unknown().optional(),
  drop: z.boolean().default(false),
});
const modelsSchema = z.strictObject({ models: z.array(builtInModelSchema) });
// The fields are the test's own business.
const stepsSchema = z.object({ steps: z.array(z.custom<TestStep>((step) => typeof step === "object")) });

export interface TestControl {
  routes: Routes;
  intercept(call: Call): Promise<boolean>;
  /** Adds the test's models and credit to the real offer. */
  offer(): ModelOffer;
  answerBuiltIn(question: BuiltInQuestion): ModelStep;
  rulesFor(model: OfferedModel): ModelFamily;
  /** The script's next step for this question, if it has one. */
  takeStep(question: BuiltInQuestion): ModelStep | undefined;
}

export interface TestControlOptions {
  db: Database;
  accounts: Accounts;
  /** Its routes, some of which a test may replace. */
  wallet: Routes;
  offer(): ModelOffer;
  answerBuiltIn(question: BuiltInQuestion): ModelStep;
}

export function createTestControl({ db, accounts, wallet, offer, answerBuiltIn }: TestControlOptions): TestControl {
  let steps: TestStep[] = [];
  let scripted = false;
  let calls: { call: Call; at: number }[] = [];
  let failures: z.output<typeof failureSchema>[] = [];
  let credit: bigint | undefined;
  let models: ModelOffer["models"] | undefined;
  const cloud = createTestCloud(db, accounts, wallet);

  const routes: Routes = {
    ...cloud.routes,
    "POST /test/script": async (call) => {
      steps.push(...(await readBody(call, stepsSchema)).steps);
      scripted = true;
    },
    "GET /test/requests": () => ({ requests: calls.map(describeCall) }),
    "POST /test/state": async (call) => {
      const state = await readBody(call, stateSchema);
      for (const kind of state.end) db.run(ENDINGS[kind]);
      if (state.credit_cny !== undefined) credit = state.credit_cny;
      if (state.unverified) db.run("UPDATE accounts SET email_verified = 0 WHERE username = ?", state.unverified);
    },
    "POST /test/fail": async (call) => {
      failures.push(await readBody(call, failureSchema));
    },
    "PUT /test/models": async (call) => {
      const body = await readBody(call, modelsSchema);
      models = new Map(
        body.models.map((model) => [model.id, offeredModel(model, describeModel({ ...model, baseUrl: RELAY }))]),
      );
    },
    "POST /test/reset": () => {
      steps = [];
      scripted = false;
      calls = [];
      failures = [];
      credit = undefined;
      models = undefined;
      cloud.reset();
      db.run("DELETE FROM accounts");
      accounts.forgetFailures();
    },
  };

  const intercept = async (call: Call): Promise<boolean> => {
    if (call.path.startsWith("/test/")) return false;
    const at = Date.now();
    await readBytes(call);
    calls.push({ call, at });

    const failure = failures.find(
      ({ path, method = call.method }) => call.path.startsWith(path) && method === call.method,
    );
    if (!failure) return false;
    failure.times -= 1;
    failures = failures.filter(({ times }) => times > 0);
    if (failure.delayMs) await pauseWhileOpen(call.response, failure.delayMs);
    if (failure.drop) call.response.destroy();
    else if (failure.status) sendJson(call.response, failure.status, failure.body ?? { detail: "测试中的失败" });
    return failure.drop || failure.status !== undefined;
  };

  const takeStep = (question: BuiltInQuestion) => {
    const { session, modelId } = question;
    const index = steps.findIndex(
      (step) =>
        Boolean(step.plain) === isPlain(question) &&
        (step.session ?? session) === session &&
        (step.model ?? modelId) === modelId,
    );
    return index >= 0 ? steps.splice(index, 1)[0] : undefined;
  };

  return {
    routes,
    intercept,
    offer: () => {
      const real = offer();
      return { ...real, credit: (credit ?? real.credit) + cloud.granted(), models: models ?? real.models };
    },
    takeStep,
    rulesFor: ({ catalog }) => familyOf(catalog.protocol, catalog.id),
    answerBuiltIn: (question) => {
      const { session, modelId } = question;
      const step = takeStep(question);
      if (step) return step;
      if (isPlain(question) || !scripted) return answerBuiltIn(question);
      throw new ServiceError(400, `the script has no step for session ${session} and model ${modelId}`);
    },
  };
}

const isPlain = (question: BuiltInQuestion) => toolsOf(question).length === 0;

const ENDINGS = {
  access: "DELETE FROM tokens WHERE kind = 'access'",
  logins: "DELETE FROM logins",
  credentials: "DELETE FROM credentials",
};

function describeCall({ call, at }: { call: Call; at: number }): TestRequest {
  const { method, path, request, response, bytes, session } = call;
  const answered = response.writableFinished;
  return {
    at,
    method,
    path,
    headers: request.headers,
    body: parse(bytes?.toString("utf8") ?? ""),
    session,
    status: answered ? response.statusCode : null,
    leftEarly: response.destroyed && !answered,
  };
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}
