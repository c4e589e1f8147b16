// The model channels of the signed-in account, in "channels.json" of its data folder. The personal account creates and
// refreshes them; a person may rename, switch and delete them. The file is the only state: every call reads it, and every
// change is written at once. Sessions, automations and bots point at channel ids, so an id must never get lost.
import { randomUUID } from "node:crypto";
import type {
  ChannelCreateInput,
  ChannelModel,
  ChannelsConfig,
  ChannelUpdateInput,
  ModelChannel,
  OfficialCloudMetadata,
} from "@velmora/shared/types/model-channel.ts";
import * as z from "zod";
import { getChannelsPath } from "../storage/config-paths.ts";
import { defineFields } from "../storage/record-fields.ts";
import { defineRecordList } from "../storage/record-list.ts";
import { readJsonFileForUpdate, readJsonFileSafe, writeJsonFileAtomic } from "../storage/safe-file.ts";
import { CONFIG_VERSION, migrateChannels } from "./channel-migrations.ts";
import { lazySafeStorage } from "./safe-storage.ts";

const FIELDS = defineFields<ModelChannel>("渠道", {
  text: ["name", "provider", "baseUrl", "apiKey"],
  number: ["createdAt", "updatedAt"],
  flag: ["enabled"],
  record: ["officialCloud"],
});
const MODEL_FIELDS = defineFields<ChannelModel>("渠道模型", { text: ["name"], flag: ["enabled"] });

/** Channels that older versions let the user configure by hand stay in the file, but are never listed. */
export function listChannels(): ModelChannel[] {
  return readConfig().channels.filter((channel) => channel.officialCloud);
}

/** Any channel, also one that can no longer be used. */
export function getChannelById(channelId: string): ModelChannel | undefined {
  return readConfig().channels.find((channel) => channel.id === channelId);
}

export function createChannel(input: ChannelCreateInput, officialCloud?: OfficialCloudMetadata): ModelChannel {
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

/** Name and switch only: the cloud decides about everything else. */
export function updateChannel(channelId: string, input: ChannelUpdateInput): ModelChannel {
  const config = readConfigForChange();
  const channel = requireOfficial(
    config.channels.find((candidate) => candidate.id === channelId),
    channelId,
  );
  if (input.apiKey || input.baseUrl || input.provider || input.models) {
    throw new Error("官方模型连接由云端管理，请重新添加官方渠道");
  }
  FIELDS.assert(input);
  channel.name = input.name ?? channel.name;
  channel.enabled = input.enabled ?? channel.enabled;
  channel.updatedAt = Date.now();
  writeConfig(config);
  console.log(`[渠道管理] 已更新渠道: ${channel.name} (${channel.id})`);
  return channel;
}

/** Takes over what the cloud now says about the model, and where it is asked. Without a change, nothing is written. */
export function refreshOfficialChannel(
  channelId: string,
  metadata: OfficialCloudMetadata,
  modelName: string,
  baseUrl: string,
): void {
  const config = readConfigForChange();
  const channel = config.channels.find((candidate) => candidate.id === channelId);
  const stored = channel?.officialCloud;
  if (!channel || !stored || stored.ownerId !== metadata.ownerId || stored.keyId !== metadata.keyId) {
    throw new Error("官方连接身份已变化，请刷新");
  }
  const isSame = JSON.stringify(stored) === JSON.stringify(metadata) && channel.baseUrl === baseUrl;
  if (isSame && channel.models.every((model) => model.name === modelName)) return;
  channel.officialCloud = metadata;
  channel.baseUrl = baseUrl;
  channel.models = channel.models.map((model) => ({ ...model, name: modelName }));
  channel.updatedAt = Date.now();
  writeConfig(config);
}

export function deleteChannel(channelId: string): void {
  const config = readConfigForChange();
  const channel = config.channels.find((candidate) => candidate.id === channelId);
  if (!channel) throw unknownChannel(channelId);
  writeConfig({ ...config, channels: config.channels.filter((candidate) => candidate !== channel) });
  console.log(`[渠道管理] 已删除渠道: ${channel.name} (${channel.id})`);
}

export type OfficialChannel = ModelChannel & Required<Pick<ModelChannel, "officialCloud">>;

/** Refuses a channel that doesn't exist, and those of older versions, which can't be used any more. */
export function requireOfficial(channel: ModelChannel | undefined, channelId: string): OfficialChannel {
  if (!channel) throw unknownChannel(channelId);
  if (!channel.officialCloud) throw new Error("旧自有模型已停用，请选择Velmora云模型");
  return channel as OfficialChannel;
}

function unknownChannel(channelId: string): Error {
  return new Error(`渠道不存在: ${channelId}`);
}

function readConfig(): ChannelsConfig {
  const stored = readJsonFileSafe(getChannelsPath(), READING);
  if (!stored) return emptyConfig();
  const { config, changed } = migrateChannels(soundConfig(stored));
  if (changed) {
    try {
      // Read once more, since a file that can't be read must not be replaced by its backup.
      writeConfig(readConfigForChange());
      console.log("[渠道管理] 渠道配置已迁移并持久化");
    } catch {
      // Logged already. The channels are listed all the same; the next read tries to write them again.
    }
  }
  return config;
}

/** Refuses when the file can't be read, since writing it again would lose its channels. */
function readConfigForChange(): ChannelsConfig {
  try {
    const stored = readJsonFileForUpdate(getChannelsPath(), READING);
    return stored ? migrateChannels(soundConfig(stored)).config : emptyConfig();
  } catch (error) {
    console.error("[渠道管理] 读取配置文件失败:", error);
    throw new Error("写入渠道配置失败", { cause: error });
  }
}

function writeConfig(config: ChannelsConfig): void {
  try {
    writeJsonFileAtomic(getChannelsPath(), config);
  } catch (error) {
    console.error("[渠道管理] 写入配置文件失败:", error);
    throw new Error("写入渠道配置失败", { cause: error });
  }
}

function emptyConfig(): ChannelsConfig {
  return { version: CONFIG_VERSION, channels: [] };
}

function soundConfig(config: ChannelsConfig): ChannelsConfig {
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

/** Works and scheduled tasks know their model by its channel, so what is whole in a damaged file is kept. */
const READING = {
  accepts: LIST.accepts,
  rebuild: LIST.rebuildWith((channels): ChannelsConfig => ({ ...emptyConfig(), channels })),
};
