// Model channels. Only the models of the personal cloud can be used, so requests that would create or test a connection
// of the user's own are always refused.
import type {
  ModelChannel,
  ModelChannelCreateInput,
  ModelChannelPlanQuota,
  ModelChannelTestResult,
  ModelChannelUpdateInput,
} from "../types/model-channel.ts";
import type { Nothing } from "./nothing.ts";
import { type ByChannel, request } from "./request.ts";

export const MODEL_CHANNEL_REQUESTS = {
  listChannels: request("channel:list").as<() => ModelChannel[]>(0),
  /** Always refused: only the models of the personal cloud can be used. */
  createChannel: request("channel:create").as<(input: ModelChannelCreateInput) => never>(1),
  /** Only the name can be changed, and whether the channel is enabled. */
  updateChannel: request("channel:update").as<(id: string, input: ModelChannelUpdateInput) => ModelChannel>(2),
  deleteChannel: request("channel:delete").as<(id: string) => Nothing>(1),
  /** Always refused. */
  decryptApiKey: request("channel:decrypt-key").as<(channelId: string) => never>(1),
  /** Tests the channel without any costs. If the test fails, the result says so, and the call isn't rejected. */
  testChannel: request("channel:test").as<(channelId: string) => ModelChannelTestResult>(1),
  /** Always refused. */
  fetchModels: request("channel:fetch-models").as<(input: ModelChannelCreateInput) => never>(1),
  /** Always refused. */
  testChannelDirect: request("channel:test-direct").as<(input: ModelChannelCreateInput) => never>(1),
  /** Only returns where the user can find the balance. */
  getChannelPlanQuota: request("channel:get-plan-quota").as<(channelId: string) => ModelChannelPlanQuota>(1),
  /** Always refused. */
  codexOAuthLogin: request("channel:codex-oauth-login").as<(method?: string) => never>(1),
  codexOAuthCancel: request("channel:codex-oauth-cancel").as<() => Nothing>(0),
  /** Always refused. */
  xaiOAuthLogin: request("channel:xai-oauth-login").as<() => never>(0),
  xaiOAuthCancel: request("channel:xai-oauth-cancel").as<() => Nothing>(0),
};

export type ModelChannelRequests = ByChannel<typeof MODEL_CHANNEL_REQUESTS>;

/** Never sent, since both sign-ins are refused. */
export interface ModelChannelEvents {
  "channel:codex-oauth-device-code": [code: unknown];
  "channel:xai-oauth-device-code": [code: unknown];
}
