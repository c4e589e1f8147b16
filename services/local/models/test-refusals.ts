// What providers say when they refuse a well-formed request, word for word, and what that means. The stand-in plays these
// steps; the service must recognise each.
import type { RefusalCause } from "@velmora/shared/utils/errors/model-refusal.ts";
import type { ModelStep } from "./model-protocols.ts";
import type { ModelFamily } from "./provider-rules.ts";

interface ProviderRefusal {
  /** A relay may stand before any model. */
  by: ModelFamily | "relay";
  cause: RefusalCause;
  /** As a step for the stand-in. */
  step: ModelStep;
  /** How long to wait, or when it works again, if the provider says so. */
  wait?: number | string;
  /** For the cause "setup": what the person is told to change. */
  told?: string;
}

const error = (status: number, message: unknown, names: object = {}): ModelStep => ({
  status,
  body: { error: { message, type: "invalid_request_error", param: null, code: null, ...names } },
});
const anthropic = (status: number, type: string, message: string): ModelStep => ({
  status,
  body: { type: "error", error: { type, message } },
});
const google = (code: number, message: string, status: string, quotaId?: string, retryDelay?: string): ModelStep => {
  const violations = [
    { quotaMetric: "generativelanguage.googleapis.com/generate_content_free_tier_requests", quotaId },
  ];
  const details = quotaId && [
    { "@type": "type.googleapis.com/google.rpc.QuotaFailure", violations },
    { "@type": "type.googleapis.com/google.rpc.RetryInfo", retryDelay },
  ];
  return { status: code, body: [{ error: { code, message, status, ...(details && { details }) } }] };
};
const glm = (status: number, code: string, message: string): ModelStep => ({
  status,
  body: { error: { code, message } },
});

const GOOGLE_QUOTA =
  "You exceeded your current quota, please check your plan and billing details. For more information on this error, head to: https://ai.google.dev/gemini-api/docs/rate-limits.";

export const REFUSALS: readonly ProviderRefusal[] = [
  { by: "deepseek", cause: "content", step: error(400, "Content Exists Risk") },
  { by: "deepseek", cause: "no-money", step: error(402, "Insufficient Balance", { type: "unknown_error" }) },
  { by: "relay", cause: "no-money", step: error(400, "Insufficient Balance", { type: "unknown_error" }) },
  { by: "deepseek", cause: "busy", step: error(429, "Rate limit reached") },
  {
    by: "deepseek",
    cause: "too-long",
    step: error(
      400,
      "This model's maximum context length is 131072 tokens. However, you requested 140000 tokens (132000 in the messages, 8000 in the completion). Please reduce the length of the messages or completion.",
    ),
  },
  {
    by: "qwen",
    cause: "content",
    step: error(400, "Input data may contain inappropriate content.", { code: "data_inspection_failed" }),
  },
  {
    by: "qwen",
    cause: "content",
    step: error(400, "<400> InternalError.Algo.DataInspectionFailed: Output data may contain inappropriate content."),
  },
  {
    by: "qwen",
    cause: "no-money",
    step: error(400, "Access denied, please make sure your account is in good standing.", { code: "Arrearage" }),
  },
  {
    by: "qwen",
    cause: "no-money",
    step: error(403, "The free tier of the model has been exhausted. If you wish to continue, please switch to paid.", {
      code: "AllocationQuota.FreeTierOnly",
    }),
  },
  {
    by: "relay",
    cause: "no-money",
    step: error(403, "The request failed because your account has an overdue balance.", {
      code: "AccountOverdueError",
    }),
  },
  {
    by: "relay",
    cause: "no-money",
    step: error(403, "用户额度不足, 剩余额度: ¥0.000000", { type: "new_api_error", code: "insufficient_user_quota" }),
  },
  { by: "relay", cause: "no-money", step: error(403, "预扣费额度失败, 用户剩余额度: ¥0.01") },
  {
    by: "relay",
    cause: "no-money",
    step: error(403, "token quota is not enough, token remain quota: ¥0.01, need quota: ¥0.05"),
  },
  {
    by: "relay",
    cause: "no-money",
    step: { status: 403, body: { code: 30001, message: "Sorry, your account balance is insufficient", data: null } },
  },
  {
    by: "relay",
    cause: "used-up",
    step: error(429, "Rate limit exceeded: free-models-per-day. Add 10 credits to unlock 1000 free requests per day"),
  },
  {
    by: "qwen",
    cause: "busy",
    step: error(429, "You have exceeded your current request limit.", { code: "limit_requests" }),
  },
  {
    by: "qwen",
    cause: "too-long",
    step: error(400, "<400> InternalError.Algo.InvalidParameter: Range of input length should be [1, 258048]"),
  },
  { by: "glm", cause: "content", step: glm(400, "1301", "系统检测到输入或生成内容可能包含不安全或敏感内容") },
  { by: "glm", cause: "no-money", step: glm(429, "1113", "余额不足或无可用资源包,请充值。") },
  { by: "glm", cause: "busy", step: glm(429, "1302", "您的账户已达到速率限制，请您控制请求频率") },
  {
    by: "glm",
    cause: "used-up",
    step: glm(429, "1308", "已达到 5 小时的使用上限。您的限额将在 2026-01-03 18:12:56 重置。"),
    wait: "2026-01-03 18:12",
  },
  { by: "glm", cause: "too-long", step: glm(400, "1261", "Prompt exceeds max length") },
  {
    by: "kimi",
    cause: "content",
    step: error(400, "The request was rejected because it was considered high risk", { type: "content_filter" }),
  },
  {
    by: "kimi",
    cause: "busy",
    step: error(429, "The engine is currently overloaded, please try again later", { type: "engine_overloaded_error" }),
  },
  {
    by: "kimi",
    cause: "busy",
    step: error(429, "Your account org-1 request reached organization max RPM: 3, please try again after 1 seconds", {
      type: "rate_limit_reached_error",
    }),
    wait: 1,
  },
  {
    by: "kimi",
    cause: "no-money",
    step: error(
      429,
      "Your account org-1 is suspended due to insufficient balance, please recharge your account or check your plan and billing details",
      { type: "exceeded_current_quota_error" },
    ),
  },
  {
    by: "kimi",
    cause: "too-long",
    step: error(400, "Invalid request: Your request exceeded model token limit: 262144 (requested: 270000)"),
  },
  { by: "minimax", cause: "no-money", step: anthropic(500, "api_error", "insufficient balance (1008)") },
  {
    by: "minimax",
    cause: "no-money",
    step: anthropic(429, "insufficient_balance_error", "insufficient balance (1008)"),
  },
  {
    by: "gemini",
    cause: "busy",
    step: google(
      429,
      `${GOOGLE_QUOTA}\nPlease retry in 36.4s.`,
      "RESOURCE_EXHAUSTED",
      "GenerateRequestsPerMinutePerProjectPerModel-FreeTier",
      "36s",
    ),
    wait: 37,
  },
  {
    by: "gemini",
    cause: "used-up",
    step: google(
      429,
      `${GOOGLE_QUOTA}\nPlease retry in 12.1s.`,
      "RESOURCE_EXHAUSTED",
      "GenerateRequestsPerDayPerProjectPerModel-FreeTier",
      "12s",
    ),
  },
  {
    by: "gemini",
    cause: "used-up",
    step: google(
      429,
      `${GOOGLE_QUOTA}\n* Quota exceeded for metric: requests, limit: 0, model: x`,
      "RESOURCE_EXHAUSTED",
    ),
  },
  {
    by: "gemini",
    cause: "busy",
    step: google(429, "Resource has been exhausted (e.g. check quota).", "RESOURCE_EXHAUSTED"),
  },
  {
    by: "gemini",
    cause: "key",
    step: google(400, "API key not valid. Please pass a valid API key.", "INVALID_ARGUMENT"),
  },
  {
    by: "gemini",
    cause: "too-long",
    step: google(
      400,
      "The input token count (1200000) exceeds the maximum number of tokens allowed (1048576).",
      "INVALID_ARGUMENT",
    ),
  },
  {
    by: "claude",
    cause: "no-money",
    step: anthropic(
      400,
      "invalid_request_error",
      "Your credit balance is too low to access the Anthropic API. Please go to Plans & Billing to upgrade or purchase credits.",
    ),
  },
  { by: "claude", cause: "busy", step: anthropic(529, "overloaded_error", "Overloaded") },
  {
    by: "claude",
    cause: "too-long",
    step: anthropic(400, "invalid_request_error", "prompt is too long: 213462 tokens > 200000 maximum"),
  },
  {
    by: "gpt",
    cause: "no-money",
    step: error(429, "You exceeded your current quota, please check your plan and billing details.", {
      code: "insufficient_quota",
    }),
  },
  {
    by: "gpt",
    cause: "no-money",
    step: error(400, "Billing hard limit has been reached", { code: "billing_hard_limit_reached" }),
  },
  {
    by: "gpt",
    cause: "busy",
    step: error(429, "Rate limit reached for requests. Please try again in 20s.", { code: "rate_limit_exceeded" }),
    wait: 20,
  },
  {
    by: "gpt",
    cause: "too-long",
    step: error(400, "Your input exceeds the context window of this model. Please adjust your input and try again.", {
      code: "context_length_exceeded",
    }),
  },
  {
    by: "gpt",
    cause: "too-long",
    step: error(
      429,
      "Request too large for gpt-x in organization org-1 on tokens per min (TPM): Limit 30000, Requested 36055. The input or output tokens must be reduced in order to run successfully. Visit https://platform.openai.com/account/rate-limits to learn more.",
      { code: "rate_limit_exceeded" },
    ),
  },
  {
    by: "local",
    cause: "too-long",
    step: error(400, "the request exceeds the available context size, try increasing it", {
      type: "exceed_context_size_error",
    }),
  },
  {
    by: "local",
    cause: "too-long",
    step: error(
      400,
      "Trying to keep the first 11593 tokens when context the overflows. However, the model is loaded with context length of only 4096 tokens, which is not enough. Try to load the model with a larger context length, or provide a shorter input",
    ),
  },
  {
    by: "local",
    cause: "used-up",
    step: { status: 429, body: { error: "you have reached your weekly usage limit, please upgrade to continue" } },
  },
  {
    by: "local",
    cause: "setup",
    step: error(400, "registry.ollama.ai/library/gemma3:4b does not support tools", { type: "api_error" }),
    told: "不会使用工具，请换一个模型",
  },
  {
    by: "local",
    cause: "setup",
    step: error(400, '"auto" tool choice requires --enable-auto-tool-choice and --tool-call-parser to be set'),
    told: '缺少使用工具的参数，请加上后重试。它的原话：“"auto" tool choice requires --enable-auto',
  },
  {
    by: "local",
    cause: "setup",
    step: error(500, "tools param requires --jinja flag", { type: "server_error" }),
    told: "requires --jinja",
  },
  {
    by: "relay",
    cause: "setup",
    step: error(400, "`tool calling` is not supported with this model"),
    told: "不会使用工具，请换一个模型",
  },
  {
    by: "relay",
    cause: "setup",
    step: error(404, "No endpoints found that support tool use. To learn more about provider routing, visit: …"),
    told: "不会使用工具，请换一个模型",
  },
  {
    by: "relay",
    cause: "setup",
    step: error(400, "Function calling is not enabled for this model"),
    told: "不会使用工具，请换一个模型",
  },
  { by: "deepseek", cause: "setup", step: error(400, "Model Not Exist"), told: "请检查 models.json 附近的 models" },
  {
    by: "glm",
    cause: "setup",
    step: glm(400, "1211", "模型不存在，请检查模型代码。"),
    told: "请检查 models.json 附近的 models",
  },
  {
    by: "relay",
    cause: "setup",
    step: error(404, "No endpoints found matching your data policy (Free model publication)."),
    told: "要求先在它的网站上允许这类模型使用数据",
  },
  {
    by: "relay",
    cause: "setup",
    step: error(503, "No available channel for model x under group default (distributor)", { code: "model_not_found" }),
    told: "请检查 models.json 附近的 models",
  },
  {
    by: "relay",
    cause: "setup",
    step: error(503, "当前分组 default 下对于模型 x 无可用渠道", { type: "one_api_error" }),
    told: "请检查 models.json 附近的 models",
  },
  {
    by: "relay",
    cause: "used-up",
    step: {
      status: 429,
      body: {
        errors: [{ message: "AiError: you have used up your daily free allocation of 10,000 neurons", code: 4006 }],
      },
    },
  },
  {
    by: "relay",
    cause: "used-up",
    step: error(429, "Tokens per day limit exceeded - too many tokens processed."),
  },
  { by: "relay", cause: "used-up", step: error(429, "week allocated quota exceeded") },
  {
    by: "relay",
    cause: "used-up",
    step: { status: 429, body: { message: "You are using a Trial key, which is limited to 1000 API calls / month." } },
  },
  {
    by: "relay",
    cause: "busy",
    step: error(429, "Requests per minute limit exceeded. See your daily and monthly limits in the console."),
  },
  { by: "relay", cause: "busy", step: error(429, "您的并发数过高，本月套餐最多 5 个并发，请稍后再试") },
  {
    by: "relay",
    cause: "used-up",
    step: error(429, "You have exceeded the 5-hour usage quota. It will reset at 2026-08-01 18:00:00 +0800 CST."),
  },
  {
    by: "relay",
    cause: "busy",
    step: error(
      429,
      "Rate limit reached on tokens per day (TPD): Limit 100000, Used 99990. Please try again in 900ms.",
    ),
    wait: 1,
  },
  {
    by: "relay",
    cause: "too-long",
    step: error(
      413,
      "Request too large for model `x` on tokens per minute (TPM): Limit 12000, Requested 23117, please reduce your message size and try again.",
      { code: "rate_limit_exceeded" },
    ),
  },
  {
    by: "relay",
    cause: "content",
    step: error(400, "The response was filtered due to the prompt triggering a content management policy.", {
      code: "content_filter",
    }),
  },
  { by: "relay", cause: "key", step: error(401, "Invalid token") },
  { by: "mistral", cause: "no-money", step: error(402, { detail: "You have no credits left." }) },
  ...[
    error(413, "Request body too large for gpt-x model. Max size: 8000 tokens.", { code: "tokens_limit_reached" }),
    error(400, "The decoder prompt (length 11593) is longer than the maximum model length of 4096."),
    error(
      422,
      "Input validation error: `inputs` tokens + `max_new_tokens` must be <= 4096. Given: 11593 `inputs` tokens",
    ),
    error(400, "Prompt length 20000 is greater than max_seq_len 4096"),
    error(
      500,
      "the request exceeds the available context size. try increasing the context size or enable context shift",
    ),
  ].map((step) => ({ by: "relay" as const, cause: "too-long" as const, step })),
  {
    by: "relay",
    cause: "busy",
    step: error(
      429,
      "Rate limit of 15 per 60s exceeded for UserByModelByMinute. Please wait 23 seconds before retrying.",
    ),
    wait: 23,
  },
  { by: "mistral", cause: "busy", step: error(429, "Requests rate limit exceeded", { code: "rate_limited" }) },
  {
    by: "mistral",
    cause: "too-long",
    step: error(400, "Prompt contains 270000 tokens, too large for model with 262144 maximum context length"),
  },
];

/** The first of a maker's refusals with this cause, and with this status if it matters. */
export function providerSays(by: ProviderRefusal["by"], cause: RefusalCause, status?: number): ModelStep {
  return REFUSALS.find(
    (refusal) => refusal.by === by && refusal.cause === cause && (!status || refusal.step.status === status),
  )!.step;
}
