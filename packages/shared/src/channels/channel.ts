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
import { type ByChannel, request } from "./request.ts";

export const CHANNEL_REQUESTS = {
  listChannels: request("channel:list").as<() => ModelChannel[]>(0),
  /** Always refused: only the models of the personal cloud can be used. */
  createChannel: request("channel:create").as<(input: ChannelCreateInput) => never>(1),
  /** Only the name and whether it is enabled may change. */
  updateChannel: request("channel:update").as<(id: string, input: ChannelUpdateInput) => ModelChannel>(2),
  deleteChannel: request("channel:delete").as<(id: string) => Nothing>(1),
  /** Always refused. */
  decryptApiKey: request("channel:decrypt-key").as<(channelId: string) => never>(1),
  /** Costs nothing. A failure is an answer, not a rejection. */
  testChannel: request("channel:test").as<(channelId: string) => ChannelTestResult>(1),
  /** Always refused. */
  fetchModels: request("channel:fetch-models").as<(input: ChannelCreateInput) => never>(1),
  /** Always refused. */
  testChannelDirect: request("channel:test-direct").as<(input: ChannelCreateInput) => never>(1),
  /** Only says where the user finds the balance. */
  getChannelPlanQuota: request("channel:get-plan-quota").as<(channelId: string) => ChannelPlanQuota>(1),
  /** Always refused. */
  codexOAuthLogin: request("channel:codex-oauth-login").as<(method?: string) => never>(1),
  codexOAuthCancel: request("channel:codex-oauth-cancel").as<() => Nothing>(0),
  /** Always refused. */
  xaiOAuthLogin: request("channel:xai-oauth-login").as<() => never>(0),
  xaiOAuthCancel: request("channel:xai-oauth-cancel").as<() => Nothing>(0),
};

export type ChannelRequests = ByChannel<typeof CHANNEL_REQUESTS>;

/** Never sent, since both sign-ins are refused. */
export interface ChannelEvents {
  "channel:codex-oauth-device-code": [code: unknown];
  "channel:xai-oauth-device-code": [code: unknown];
}
