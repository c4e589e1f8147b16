// What providers say when a conversation is too long, an account is empty, or requests come too fast.
import type { ModelStep } from "./model-protocols.ts";
import type { ModelFamily } from "./provider-rules.ts";

type Trouble = "too-long" | "no-money" | "too-fast";

const google = (code: number, message: string, status: string) => ({
  status: code,
  body: [{ error: { code, message, status } }],
});
const openAi = (status: number, message: string, code: string | null = null) => ({
  status,
  body: { error: { message, type: code ?? "invalid_request_error", param: null, code } },
});
const anthropic = (status: number, type: string, message: string) => ({
  status,
  body: { type: "error", error: { type, message } },
});

const TROUBLES: Record<Exclude<ModelFamily, "minimax" | "local">, Record<Trouble, ModelStep>> = {
  gpt: {
    "too-long": openAi(
      400,
      "Your input exceeds the context window of this model. Please adjust your input and try again.",
    ),
    "no-money": openAi(
      429,
      "You exceeded your current quota, please check your plan and billing details.",
      "insufficient_quota",
    ),
    "too-fast": openAi(429, "Rate limit reached for requests", "rate_limit_exceeded"),
  },
  claude: {
    "too-long": anthropic(400, "invalid_request_error", "prompt is too long: 213462 tokens > 200000 maximum"),
    "no-money": anthropic(
      400,
      "invalid_request_error",
      "Your credit balance is too low to access the Anthropic API. Please go to Plans & Billing to upgrade or purchase credits.",
    ),
    "too-fast": anthropic(529, "overloaded_error", "Overloaded"),
  },
  deepseek: {
    "too-long": openAi(
      400,
      "This model's maximum context length is 131072 tokens. However, you requested 140000 tokens (132000 in the messages, 8000 in the completion). Please reduce the length of the messages or completion.",
    ),
    "no-money": openAi(402, "Insufficient Balance", "invalid_request_error"),
    "too-fast": openAi(429, "Rate limit reached"),
  },
  kimi: {
    "too-long": openAi(400, "Invalid request: Your request exceeded model token limit: 262144 (requested: 270000)"),
    "no-money": openAi(
      429,
      "Your account is suspended due to insufficient balance, please recharge your account or check your plan and billing details",
      "exceeded_current_quota_error",
    ),
    "too-fast": openAi(429, "Your account reached max request limit", "rate_limit_reached_error"),
  },
  glm: {
    "too-long": { status: 400, body: { error: { code: "1261", message: "Prompt exceeds max length" } } },
    "no-money": { status: 429, body: { error: { code: "1113", message: "余额不足或无可用资源包,请充值。" } } },
    "too-fast": { status: 429, body: { error: { code: "1302", message: "您的账户已达到速率限制，请您控制请求频率" } } },
  },
  qwen: {
    "too-long": openAi(400, "<400> InternalError.Algo.InvalidParameter: Range of input length should be [1, 258048]"),
    "no-money": openAi(400, "Access denied, please make sure your account is in good standing.", "Arrearage"),
    "too-fast": openAi(429, "You have exceeded your current request limit.", "limit_requests"),
  },
  gemini: {
    "too-long": google(
      400,
      "The input token count (1200000) exceeds the maximum number of tokens allowed (1048576).",
      "INVALID_ARGUMENT",
    ),
    "no-money": google(
      429,
      "You exceeded your current quota, please check your plan and billing details.",
      "RESOURCE_EXHAUSTED",
    ),
    "too-fast": google(429, "Resource has been exhausted (e.g. check quota).", "RESOURCE_EXHAUSTED"),
  },
  mistral: {
    "too-long": openAi(
      400,
      "Prompt contains 270000 tokens, too large for model with 262144 maximum context length",
      "invalid_request_prompt",
    ),
    "no-money": openAi(402, "You have no credits left. Please check your billing details.", "payment_required"),
    "too-fast": openAi(429, "Requests rate limit exceeded", "rate_limited"),
  },
};

export function providerSays(family: keyof typeof TROUBLES, trouble: Trouble): ModelStep {
  return TROUBLES[family][trouble];
}
