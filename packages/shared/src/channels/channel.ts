// Model channels. Only the models of the personal cloud can be used, so whatever would make or test a connection of the
// user's own always refuses.
import type {
  ChannelCreateInput,
  ChannelPlanQuota,
  ChannelTestResult,
  ChannelUpdateInput,
  ModelChannel,
} from "../types/model-channel.ts";
import type { Nothing } from "./nothing.ts";

export const CHANNEL_IPC_CHANNELS = {
  LIST: "channel:list",
  CREATE: "channel:create",
  UPDATE: "channel:update",
  DELETE: "channel:delete",
  DECRYPT_KEY: "channel:decrypt-key",
  TEST: "channel:test",
  FETCH_MODELS: "channel:fetch-models",
  TEST_DIRECT: "channel:test-direct",
  GET_PLAN_QUOTA: "channel:get-plan-quota",
  CODEX_OAUTH_LOGIN: "channel:codex-oauth-login",
  CODEX_OAUTH_CANCEL: "channel:codex-oauth-cancel",
  XAI_OAUTH_LOGIN: "channel:xai-oauth-login",
  XAI_OAUTH_CANCEL: "channel:xai-oauth-cancel",
  CODEX_OAUTH_DEVICE_CODE: "channel:codex-oauth-device-code",
  XAI_OAUTH_DEVICE_CODE: "channel:xai-oauth-device-code",
} as const;

export interface ChannelRequests {
  "channel:list": { args: []; reply: ModelChannel[] };
  "channel:create": { args: [input: ChannelCreateInput]; reply: never };
  /** Only the name and whether it is enabled may change. */
  "channel:update": { args: [id: string, input: ChannelUpdateInput]; reply: ModelChannel };
  "channel:delete": { args: [id: string]; reply: Nothing };
  "channel:decrypt-key": { args: [channelId: string]; reply: never };
  "channel:test": { args: [channelId: string]; reply: ChannelTestResult };
  "channel:fetch-models": { args: [input: ChannelCreateInput]; reply: never };
  "channel:test-direct": { args: [input: ChannelCreateInput]; reply: never };
  "channel:get-plan-quota": { args: [channelId: string]; reply: ChannelPlanQuota };
  "channel:codex-oauth-login": { args: [method?: string]; reply: never };
  "channel:codex-oauth-cancel": { args: []; reply: Nothing };
  "channel:xai-oauth-login": { args: []; reply: never };
  "channel:xai-oauth-cancel": { args: []; reply: Nothing };
}

/** Never sent, since both sign-ins are refused. */
export interface ChannelEvents {
  "channel:codex-oauth-device-code": [code: unknown];
  "channel:xai-oauth-device-code": [code: unknown];
}
