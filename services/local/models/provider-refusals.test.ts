import { expect, test } from "vitest";
import { describeRefusal, describeSetup, judgeRefusal, sentenceIn } from "./provider-refusals.ts";
import { REFUSALS } from "./test-refusals.ts";

const RELAY = { protocol: "openai", baseUrl: "https://relay.example/v1", apiKey: "" } as const;

test.each(REFUSALS.map(({ by, cause, wait, told, step }) => [by, cause, wait ?? told, step] as const))(
  "%s: %s %s",
  (_by, cause, told, { status, body }) => {
    const answer = { status: status!, said: JSON.stringify(body) };
    const found = judgeRefusal(answer);
    const setup = found ? undefined : describeSetup(answer, RELAY, "x");
    expect(found?.cause ?? setup?.cause).toBe(cause);
    if (setup) expect(setup.message).toContain(told);
    else expect(found?.seconds ?? found?.until).toBe(told);
  },
);

test("the header decides how long to wait, and a wait of hours is no rush", () => {
  const now = Date.parse("2026-01-01T00:00:00Z");
  const after = (retryAfter: string) => judgeRefusal({ status: 429, retryAfter, said: "try again in 5s" }, now);
  expect(after("90")).toEqual({ cause: "busy", seconds: 90 });
  expect(after("Thu, 01 Jan 2026 00:01:00 GMT")).toEqual({ cause: "busy", seconds: 60 });
  expect(after("")).toEqual({ cause: "busy", seconds: 5 });
  const said = "Rate limit of 50 per 86400s exceeded. Please wait 7200 seconds before retrying.";
  expect(judgeRefusal({ status: 429, said }, now)).toEqual(after("7200"));
  expect(after("7200")).toMatchObject({ cause: "used-up", until: expect.stringMatching(/^2026-01-01 \d\d:00$/) });
});

test("an empty account names the address that a subscription's key needs", () => {
  const glm = { protocol: "openai", baseUrl: "https://open.bigmodel.cn/api/paas/v4", apiKey: "" } as const;
  const told = (baseUrl: string) => describeRefusal({ cause: "no-money" }, { ...glm, baseUrl }, "", "message").message;
  expect(told(glm.baseUrl)).toContain("套餐的密钥要用 /api/coding/paas/v4 结尾的 base_url");
  expect(told("https://api.deepseek.com")).not.toContain("套餐");
});

const tellOf = (status: number, body: unknown) => {
  const said = JSON.stringify(body);
  return describeRefusal(judgeRefusal({ status, said })!, RELAY, said, "message").message;
};

test("the provider's own sentence stands beside a cause that only its status tells", () => {
  const told = (status: number, message: string) => tellOf(status, { error: { message } });
  expect(told(401, "该分组已停用")).toContain("它的原话：“该分组已停用”");
  expect(told(429, "今日体验次数已达标")).toContain("它的原话：“今日体验次数已达标”");
  expect(told(401, "invalid token")).not.toContain("原话");
  expect(told(429, "Rate limit reached")).not.toContain("原话");
  expect(told(429, "You have exceeded today's quota")).toContain("它的原话：“You have exceeded today's quota”");
  expect(tellOf(429, { errors: [{ message: "Used up, try again tomorrow" }] })).toContain(
    "“Used up, try again tomorrow”",
  );
  const limit =
    "Request too large for model x on tokens per minute (TPM): Limit 12,000, Requested 23117, please reduce it";
  expect(told(413, limit)).toContain("最多接受 12,000 个 token，而这次请求要 23117 个，");
});

test("a malformed request has no cause, and an error that isn't a text is read all the same", () => {
  const detail = [{ type: "extra_forbidden", loc: ["body", "store"] }];
  const said = JSON.stringify({ object: "error", message: { detail } });
  expect(judgeRefusal({ status: 422, said })).toBeUndefined();
  expect(sentenceIn(said)).toContain("extra_forbidden");
  expect(sentenceIn('[{"error":{"message":"Unknown name"}}]')).toBe("Unknown name");
  expect(sentenceIn("<html>")).toBeUndefined();
  for (const name of ["text", "reason"]) {
    expect(sentenceIn(`{"error":{"message":{"${name}":"Too hot","code":3}}}`)).toBe("Too hot");
  }
  const complaints = ["store", "temperature"].map((name) => ({ loc: ["body", name], msg: "Not permitted" }));
  expect(sentenceIn(JSON.stringify({ message: { detail: complaints } }))).toBe(
    "store: Not permitted; temperature: Not permitted",
  );
});
