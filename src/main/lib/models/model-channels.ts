// The model channels of the signed-in account, in "channels.json" of its data folder. The account creates and updates
// them. People can rename, switch and delete them. The file is read for each call and written at each change. Sessions,
// scheduled tasks and bots refer to channels by their ids, so these must never be lost.
import { randomUUID } from "node:crypto";
import type {
  ChannelModel,
  ModelChannel,
  ModelChannelCreateInput,
  ModelChannelsConfig,
  ModelChannelUpdateInput,
  ModelProvider,
  OfficialCloudMetadata,
} from "@velmora/shared/types/model-channel.ts";
import * as z from "zod";
import { getModelChannelsPath } from "../storage/config-paths.ts";
import { defineFields } from "../storage/record-fields.ts";
import { defineRecordList } from "../storage/record-list.ts";
import { readJsonFileForUpdate, readJsonFileSafe, writeJsonFileAtomic } from "../storage/safe-file.ts";
import { CONFIG_VERSION, migrateModelChannels } from "./model-channel-migrations.ts";
import { lazySafeStorage } from "./safe-storage.ts";

const FIELDS = defineFields<ModelChannel>("渠道", {
  id: "text",
  officialCloud: "record",
  name: "text",
  provider: "text",
  baseUrl: "text",
  apiKey: "text",
  models: "records",
  enabled: "flag",
  createdAt: "number",
  updatedAt: "number",
});
const MODEL_FIELDS = defineFields<ChannelModel>("渠道模型", {
  id: "text",
  name: "text",
  enabled: "flag",
  source: "text",
});

/** Leaves out channels that people have entered in older versions. They stay in the file. */
export function listModelChannels(): ModelChannel[] {
  return readConfig().channels.filter((channel) => channel.officialCloud);
}

/** Also returns channels that can't be used any more. */
export function getModelChannel(channelId: string): ModelChannel | undefined {
  return readConfig().channels.find((channel) => channel.id === channelId);
}

export function createModelChannel(
  input: ModelChannelCreateInput,
  officialCloud?: OfficialCloudMetadata,
): ModelChannel {
  if (!officialCloud) throw new Error("请在Velmora云模型中选择模型，不再支持自定义模型配置");
  if (!lazySafeStorage.isEncryptionAvailable()) throw new Error("系统安全存储不可用，无法保存官方模型凭证");
  const config = readConfigForChange();
  const now = Date.now();
  const channel: ModelChannel = {
    id: randomUUID(),
    officialCloud,
    name: input.name,
    provider: input.provider,
    baseUrl: input.baseUrl,
    apiKey: Buffer.from(lazySafeStorage.encryptString(input.apiKey)).toString("base64"),
    models: input.models,
    enabled: input.enabled,
    createdAt: now,
    updatedAt: now,
  };
  config.channels.push(channel);
  writeConfig(config);
  console.log(`[渠道管理] 已创建渠道: ${channel.name} (${channel.id})`);
  return channel;
}

/** Changes only the name and the switch. All else comes from the cloud. */
export function updateModelChannel(channelId: string, input: ModelChannelUpdateInput): ModelChannel {
  const config = readConfigForChange();
  const channel = requireOfficial(
    config.channels.find((candidate) => candidate.id === channelId),
    channelId,
  );
  if (input.apiKey || input.baseUrl || input.provider || input.models) {
    throw new Error("官方模型渠道由云端管理，请重新添加官方渠道");
  }
  FIELDS.assert(input);
  channel.name = input.name ?? channel.name;
  channel.enabled = input.enabled ?? channel.enabled;
  channel.updatedAt = Date.now();
  writeConfig(config);
  console.log(`[渠道管理] 已更新渠道: ${channel.name} (${channel.id})`);
  return channel;
}

export interface OfficialChannelAddress {
  modelName: string;
  baseUrl: string;
  /** Follows from the model's protocol. */
  provider: ModelProvider;
}

/**
 * Updates the channel with the cloud's data about the model and its address. If nothing has changed, nothing is
 * written.
 */
export function refreshOfficialModelChannel(
  channelId: string,
  metadata: OfficialCloudMetadata,
  { modelName, baseUrl, provider }: OfficialChannelAddress,
): void {
  const config = readConfigForChange();
  const channel = config.channels.find((candidate) => candidate.id === channelId);
  const stored = channel?.officialCloud;
  if (!channel || !stored || stored.ownerId !== metadata.ownerId || stored.keyId !== metadata.keyId) {
    throw new Error("官方连接身份已变化，请刷新");
  }
  const isSame = JSON.stringify(stored) === JSON.stringify(metadata);
  const isSamePlace = channel.baseUrl === baseUrl && channel.provider === provider;
  if (isSame && isSamePlace && channel.models.every((model) => model.name === modelName)) return;
  channel.officialCloud = metadata;
  channel.baseUrl = baseUrl;
  channel.provider = provider;
  channel.models = channel.models.map((model) => ({ ...model, name: modelName }));
  channel.updatedAt = Date.now();
  writeConfig(config);
}

export function deleteModelChannel(channelId: string): void {
  const config = readConfigForChange();
  const channel = config.channels.find((candidate) => candidate.id === channelId);
  if (!channel) throw unknownChannel(channelId);
  writeConfig({ ...config, channels: config.channels.filter((candidate) => candidate !== channel) });
  console.log(`[渠道管理] 已删除渠道: ${channel.name} (${channel.id})`);
}

export type OfficialChannel = ModelChannel & Required<Pick<ModelChannel, "officialCloud">>;

/** Fails if the channel doesn't exist or is from an older version, since those can't be used. */
export function requireOfficial(channel: ModelChannel | undefined, channelId: string): OfficialChannel {
  if (!channel) throw unknownChannel(channelId);
  if (!channel.officialCloud) throw new Error("旧自有模型已停用，请选择Velmora云模型");
  return channel as OfficialChannel;
}

function unknownChannel(channelId: string): Error {
  return new Error(`渠道不存在: ${channelId}`);
}

function readConfig(): ModelChannelsConfig {
  const stored = readJsonFileSafe(getModelChannelsPath(), READING);
  if (!stored) return emptyConfig();
  const { config, changed } = migrateModelChannels(soundConfig(stored));
  if (changed) {
    try {
      // Read again, because this fails if the file can't be read. Otherwise it would be replaced by its backup.
      writeConfig(readConfigForChange());
      console.log("[渠道管理] 渠道配置已迁移并持久化");
    } catch {
      // The failure is logged. The channels are still listed, and the next read tries to write them again.
    }
  }
  return config;
}

/** Fails if the file can't be read, since the next write would lose its channels. */
function readConfigForChange(): ModelChannelsConfig {
  try {
    const stored = readJsonFileForUpdate(getModelChannelsPath(), READING);
    return stored ? migrateModelChannels(soundConfig(stored)).config : emptyConfig();
  } catch (error) {
    console.error("[渠道管理] 读取配置文件失败:", error);
    throw new Error("写入渠道配置失败", { cause: error });
  }
}

function writeConfig(config: ModelChannelsConfig): void {
  try {
    writeJsonFileAtomic(getModelChannelsPath(), config);
  } catch (error) {
    console.error("[渠道管理] 写入配置文件失败:", error);
    throw new Error("写入渠道配置失败", { cause: error });
  }
}

function emptyConfig(): ModelChannelsConfig {
  return { version: CONFIG_VERSION, channels: [] };
}

function soundConfig(config: ModelChannelsConfig): ModelChannelsConfig {
  return { ...config, channels: config.channels.map(soundChannel) };
}

function soundChannel(stored: ModelChannel): ModelChannel {
  const channel = FIELDS.dropBad(stored);
  const models = channel.models.map(MODEL_FIELDS.dropBad).map((model) => ({ ...model, name: model.name ?? model.id }));
  return { ...channel, models, name: channel.name ?? models[0]?.name ?? channel.id, baseUrl: channel.baseUrl ?? "" };
}

const LIST = defineRecordList<ModelChannel>(
  "channels",
  z.looseObject({ id: z.string(), models: z.array(z.looseObject({ id: z.string() })) }),
);

/** Keeps the intact channels of a damaged file, because sessions and scheduled tasks refer to them. */
const READING = {
  accepts: LIST.accepts,
  rebuild: LIST.rebuildWith((channels): ModelChannelsConfig => ({ ...emptyConfig(), channels })),
};
