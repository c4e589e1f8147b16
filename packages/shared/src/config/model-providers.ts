// The public addresses of the model providers, as far as older channel files refer to them.
import type { ModelProvider } from "../types/model-channel.ts";

const HOSTS = {
  anthropic: "https://api.anthropic.com",
  openai: "https://api.openai.com",
  deepseek: "https://api.deepseek.com",
  google: "https://generativelanguage.googleapis.com",
  moonshot: "https://api.moonshot.cn",
  kimiCoding: "https://api.kimi.com",
  opencodeZen: "https://opencode.ai",
  zhipu: "https://open.bigmodel.cn",
  volcengineArk: "https://ark.cn-beijing.volces.com",
  minimax: "https://api.minimaxi.com",
  dashscope: "https://dashscope.aliyuncs.com",
  aliyunTokenPlan: "https://token-plan.cn-beijing.maas.aliyuncs.com",
  qianfan: "https://qianfan.baidubce.com",
  xiaomi: "https://api.xiaomimimo.com",
  xiaomiTokenPlan: "https://token-plan-cn.xiaomimimo.com",
};

/** Empty where a channel has no default address. */
export const PROVIDER_DEFAULT_URLS: Record<ModelProvider, string> = {
  anthropic: HOSTS.anthropic,
  openai: `${HOSTS.openai}/v1`,
  "openai-responses": `${HOSTS.openai}/v1`,
  deepseek: `${HOSTS.deepseek}/anthropic`,
  google: HOSTS.google,
  "kimi-api": `${HOSTS.moonshot}/anthropic`,
  "kimi-coding": `${HOSTS.kimiCoding}/coding/v1`,
  "opencode-go-openai": `${HOSTS.opencodeZen}/zen/go/v1`,
  zhipu: `${HOSTS.zhipu}/api/paas/v4`,
  "zhipu-coding": `${HOSTS.zhipu}/api/anthropic`,
  "zhipu-coding-team": `${HOSTS.zhipu}/api/anthropic`,
  "ark-coding-plan": `${HOSTS.volcengineArk}/api/plan`,
  doubao: `${HOSTS.volcengineArk}/api/v3`,
  "doubao-api": `${HOSTS.volcengineArk}/api/v3`,
  minimax: `${HOSTS.minimax}/anthropic`,
  qwen: `${HOSTS.dashscope}/compatible-mode/v1`,
  "qwen-anthropic": `${HOSTS.dashscope}/apps/anthropic`,
  "qwen-token-plan": `${HOSTS.aliyunTokenPlan}/apps/anthropic/v1/messages`,
  "qianfan-token-plan": `${HOSTS.qianfan}/anthropic/tokenplan/team`,
  xiaomi: `${HOSTS.xiaomi}/anthropic`,
  "xiaomi-token-plan": `${HOSTS.xiaomiTokenPlan}/anthropic`,
  "anthropic-compatible": "",
  "openai-codex": "",
  xai: "",
  custom: "",
};
