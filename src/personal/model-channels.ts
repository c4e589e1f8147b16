// Creates a channel for each model that the service offers to the account, and gets the credentials for them.
import { randomUUID } from "node:crypto";
import type {
  ModelChannel,
  ModelChannelCreateInput,
  ModelChannelUpdateInput,
  ModelProvider,
  OfficialCloudMetadata,
} from "@velmora/shared/types/model-channel.ts";
import type { PersonalCatalogModel } from "@velmora/shared/types/personal.ts";
import type { Account } from "./account.ts";
import { assertPersonalModelChannel } from "./cloud-route.ts";

/** The functions with which the core stores channels. */
export interface ModelChannelStore {
  listModelChannels(): ModelChannel[];
  getModelChannel(channelId: string): ModelChannel | undefined;
  createModelChannel(input: ModelChannelCreateInput, metadata: OfficialCloudMetadata): ModelChannel;
  updateModelChannel(channelId: string, input: ModelChannelUpdateInput): ModelChannel;
  refreshOfficialModelChannel(
    channelId: string,
    metadata: OfficialCloudMetadata,
    address: { modelName: string; baseUrl: string; provider: ModelProvider },
  ): void;
}

/** Stored instead of a key, since each use gets its own credential. */
const KEY_PLACEHOLDER = "personal-session-authorization-required";

const FAMILY_NAMES: Partial<Record<string, OfficialCloudMetadata["family"]>> = {
  gpt: "GPT",
  claude: "Claude",
  glm: "GLM",
  kimi: "Kimi",
  deepseek: "DeepSeek",
};

/**
 * Updates the channels to match the list of models. Channels are never deleted, only switched off, since sessions refer
 * to them.
 */
export function syncModelChannels(
  store: ModelChannelStore,
  ownerId: string,
  gateway: string,
  models: readonly PersonalCatalogModel[],
): void {
  const owned = store.listModelChannels().filter((channel) => channel.officialCloud?.ownerId === ownerId);
  const offers = (channel: ModelChannel, id: string) => channel.models.some((model) => model.id === id);
  for (const channel of owned) {
    const isOffered = models.some(({ id }) => offers(channel, id));
    if (channel.enabled && !isOffered) store.updateModelChannel(channel.id, { enabled: false });
  }
  for (const model of models) {
    const channel = owned.find((candidate) => offers(candidate, model.id));
    const metadata = describeModel(model, ownerId, channel?.officialCloud?.keyId ?? randomUUID());
    if (!channel) {
      store.createModelChannel(newChannel(model, gateway), metadata);
      continue;
    }
    const address = { modelName: model.name, baseUrl: gateway, provider: providerOf(model) };
    store.refreshOfficialModelChannel(channel.id, metadata, address);
    if (!channel.enabled) store.updateModelChannel(channel.id, { enabled: true });
  }
}

/** Don't change the order of the members, since the store compares the records as text. */
function describeModel(model: PersonalCatalogModel, ownerId: string, keyId: string): OfficialCloudMetadata {
  return {
    ownerId,
    keyId,
    payer: "personal",
    contextWindow: model.max_input_tokens,
    maxTokens: model.max_output_tokens,
    reasoning: model.reasoning,
    dialect: model.dialect,
    contentPolicy: model.content_policy,
    input: model.input_modalities,
    supportsDeveloperRole: model.supports_developer_role,
    reasoningLevels: model.reasoning_levels,
    reasoningMode: model.reasoning_mode,
    family: FAMILY_NAMES[model.family ?? ""],
    officialDiscount: model.display_discount,
    loadsSlowly: model.loads_slowly,
  };
}

function providerOf({ protocol }: PersonalCatalogModel): ModelProvider {
  return protocol === "anthropic" ? "anthropic-compatible" : protocol;
}

function newChannel(model: PersonalCatalogModel, gateway: string): ModelChannelCreateInput {
  return {
    name: `Velmora个人 · ${model.name}`,
    provider: providerOf(model),
    baseUrl: gateway,
    apiKey: KEY_PLACEHOLDER,
    models: [{ id: model.id, name: model.name, enabled: true, source: "manual" }],
    enabled: true,
  };
}

/** Gets a credential for a channel, which must belong to the signed-in account. */
export async function authorizeModelChannel(
  account: Account,
  store: ModelChannelStore,
  channelId: string,
  sessionId: string = randomUUID(),
  label?: string,
): Promise<string> {
  const channel = store.getModelChannel(channelId);
  if (!account.user || !channel) throw new Error("请登录此工作所属个人账号");
  assertPersonalModelChannel(channel, account.origin, String(account.user.id), account.gateway);
  const [model] = channel.models;
  if (!model) throw new Error("请选择可用模型");
  return account.authorize(sessionId, model.id, label);
}
