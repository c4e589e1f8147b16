// Requests about model channels. The personal cloud decides which ones there are, so requests to add a connection of
// the person's own are refused.
import type { ModelChannelRequests } from "@velmora/shared/channels/model-channel.ts";
import type { ModelChannel } from "@velmora/shared/types/model-channel.ts";
import { testModelChannel } from "../lib/models/model-channel-check.ts";
import { createModelChannel, deleteModelChannel, updateModelChannel } from "../lib/models/model-channels.ts";
import { listModelChannelsNow } from "../lib/models/offered-model.ts";
import { getModelChannelPlanQuota } from "../lib/models/subscription-oauth.ts";
import type { Handlers } from "./handlers.ts";

const NO_SUBSCRIPTIONS = "订阅模型直连已停用，请选择Velmora云模型";
const NO_PROVIDERS = "不支持供应商直连，请使用Velmora云模型目录与云预检";

export const modelChannelHandlers = (): Handlers<keyof ModelChannelRequests> => ({
  "channel:list": async () => (await listModelChannelsNow()).map(withoutKey),
  "channel:update": (_from, id, input) => withoutKey(updateModelChannel(id, input)),
  "channel:delete": (_from, id) => deleteModelChannel(id),
  "channel:test": (_from, id) => testModelChannel(id),
  "channel:get-plan-quota": (_from, id) => getModelChannelPlanQuota(id),

  "channel:create": (_from, input) => createModelChannel(input) as never,
  "channel:decrypt-key": refuseWith("官方模型凭证不支持导出"),
  "channel:fetch-models": refuseWith(NO_PROVIDERS),
  "channel:test-direct": refuseWith(NO_PROVIDERS),
  "channel:codex-oauth-login": refuseWith(NO_SUBSCRIPTIONS),
  "channel:xai-oauth-login": refuseWith(NO_SUBSCRIPTIONS),
  "channel:codex-oauth-cancel": () => {},
  "channel:xai-oauth-cancel": () => {},
});

function refuseWith(text: string) {
  return (): never => {
    throw new Error(text);
  };
}

/** Removes the key, which must not leave the core even if it is encrypted. */
function withoutKey(channel: ModelChannel): ModelChannel {
  return { ...channel, apiKey: "" };
}
