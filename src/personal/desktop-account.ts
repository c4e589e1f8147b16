// The account of this start of the program. It signs in with the stored login, changes the data folder to the
// account's, and prepares the account's models. Afterwards it answers the rest of the core. To change the account, the
// program is started again.

import { existsSync, mkdirSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { ModelAccount, PersonalCatalogModel, PersonalUser } from "@velmora/shared/types/personal.ts";
import { DEFAULT_USER_NAME, type UserProfile } from "@velmora/shared/types/user-profile.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { isLoopback } from "@velmora/shared/utils/service-address.ts";
import type * as z from "zod";
import type { Secrets } from "../host/host.ts";
import {
  configureVelmoraDataPaths,
  getCurrentDataPaths,
  getDefaultSkillsDir,
} from "../main/lib/storage/config-paths.ts";
import { dataPathsBelow } from "../main/lib/storage/data-paths.ts";
import { replaceTextFile } from "../main/lib/storage/edited-file.ts";
import { migrateLegacySessionRecords } from "../main/lib/storage/legacy-data-names.ts";
import { Account } from "./account.ts";
import type { FailedApiRequest, SendOptions } from "./central-session.ts";
import { PersonalMemoryClient } from "./memory.ts";
import { authorizeModelChannel, type ModelChannelStore, syncModelChannels } from "./model-channels.ts";
import { readServiceConfig } from "./service-config.ts";
import { accountScope, initializeUsageRecords } from "./store.ts";

/** What the account needs from the core. */
export interface PersonalDesktopServices {
  /** True for an installed program. */
  packaged: boolean;
  /** The program's version, for the usage log. */
  version: string;
  secrets: Secrets;
  /** The folder of the core's entry file, which also contains "personal-config.json". */
  configFolder: string;
  channels: ModelChannelStore;
  setModelAccount(account: ModelAccount): void;
  /** Shows a stage of the start in the first window. */
  updatePersonalStartupStatus(text: string): void;
  profile: { getUserProfile(): UserProfile; updateUserProfile(changes: Partial<UserProfile>): unknown };
  seedDefaultSkills(): void;
  recordFailedApiRequest(scope: string, request: FailedApiRequest): void;
  holdWork(): Promise<() => void>;
}

export interface PersonalDesktop {
  account: Account;
  channels: ModelChannelStore;
  /** The models as they were last read. */
  models: PersonalCatalogModel[];
  memory?: PersonalMemoryClient;
  /** The last problem of the start. */
  startupNotice?: string;
  /** The relay for the phone's remote control. */
  remoteOrigin?: string;
}

export interface CompanionRequest<Schema extends z.ZodType> extends SendOptions {
  path: string;
  query?: Record<string, string | number | boolean | null | undefined>;
  method?: string;
  body?: unknown;
  schema: Schema;
}

export interface VoiceRequest<Schema extends z.ZodType> extends SendOptions {
  method: "POST";
  path: "/api/chat/voice/transcribe";
  formData: FormData;
  schema: Schema;
}

export class DesktopAccount {
  #opened: PersonalDesktop | undefined;
  #startFailure = "个人账号尚未就绪";

  /** Fails if the program can't start. The account pages then get the reason from `opened`. */
  async open(dataRoot: string, services: PersonalDesktopServices): Promise<void> {
    try {
      this.#opened = await openDesktop(dataRoot, services);
    } catch (error) {
      this.#startFailure = errorMessage(error, this.#startFailure);
      throw error;
    }
  }

  /** Throws the error if the account could not be opened. */
  get opened(): PersonalDesktop {
    if (!this.#opened) throw new Error(this.#startFailure);
    return this.#opened;
  }

  get isSignedIn(): boolean {
    return Boolean(this.#opened?.account.user);
  }

  /** The relay for the phone's remote control. */
  get remoteOrigin(): string | undefined {
    return this.#opened?.remoteOrigin;
  }

  /** Undefined if nobody is signed in. */
  get memory(): PersonalMemoryClient | undefined {
    return this.#opened?.memory;
  }

  requireMemory(): PersonalMemoryClient {
    if (!this.memory) throw new Error("请先登录个人账号");
    return this.memory;
  }

  async refreshModels(): Promise<void> {
    await loadModels(this.opened);
  }

  /** Returns an access token after checking it with the service. Null if nobody is signed in. */
  async getFreshToken(): Promise<string | null> {
    const account = this.#opened?.account;
    if (!account?.user) return null;
    await account.request("/api/auth/me");
    return account.bearer || null;
  }

  /** The signed-in user in the form for the guide and for issue reports. */
  getSession() {
    const user = this.#opened?.account.user;
    if (!user) return { status: "anonymous", reason: "signed-out" } as const;
    return {
      status: "authenticated",
      user: {
        id: user.id,
        username: user.username,
        display_name: user.username,
        tenant_identity_id: null,
        tenant_identity_name: null,
        email: user.email ?? "",
        phone: null,
        role: "MEMBER",
        tenant_id: null,
        tenant_role: null,
        monthly_cost: null,
        created_at: new Date(0).toISOString(),
      },
    } as const;
  }

  /** Sends a request for the guide or for issue reports. */
  async requestAuthenticated<Schema extends z.ZodType>(request: CompanionRequest<Schema>): Promise<z.output<Schema>> {
    const account = this.#requireSignedIn("请先登录个人账号");
    const { path, query = {}, method, body, signal, timeoutMs, schema } = request;
    // Only the path and the query of an address are used, since the request must go to the personal service.
    const url = new URL(path, account.origin);
    for (const [name, value] of Object.entries(query)) if (value != null) url.searchParams.set(name, String(value));
    const options = { signal, timeoutMs };
    return schema.parse(await account.request(url.pathname + url.search, body, account.bearer, method, options));
  }

  async requestVoice<Schema extends z.ZodType>(request: VoiceRequest<Schema>): Promise<z.output<Schema>> {
    const account = this.#requireSignedIn("请先登录Velmora后使用语音输入");
    const { method, path, formData, signal, timeoutMs, schema } = request;
    if (method !== "POST" || path !== "/api/chat/voice/transcribe" || !(formData instanceof FormData)) {
      throw new Error("个人语音请求无效");
    }
    return schema.parse(await account.request(path, formData, account.bearer, method, { signal, timeoutMs }));
  }

  #requireSignedIn(refusal: string): Account {
    const account = this.#opened?.account;
    if (!account?.user) throw new Error(refusal);
    return account;
  }
}

async function openDesktop(dataRoot: string, services: PersonalDesktopServices): Promise<PersonalDesktop> {
  const { secrets, channels, packaged } = services;
  const { remoteOrigin, ...service } = readServiceConfig(services.configFolder, packaged);
  const account = new Account({
    ...service,
    secrets,
    file: join(dataRoot, "account.v1.enc"),
    recordFailedApiRequest: services.recordFailedApiRequest,
    holdWork: services.holdWork,
  });
  const opened: PersonalDesktop = { account, channels, models: [], remoteOrigin };
  await account.restore().catch((error) => {
    opened.startupNotice = errorMessage(error, "请重新登录");
  });

  services.updatePersonalStartupStatus("正在准备你的工作空间…");
  const scope = account.user && accountScope(account.user.data_origin ?? account.origin, account.user.id);
  const folder = scope ? join(dataRoot, "accounts", scope, "desktop") : join(dataRoot, "signed-out");
  moveStoresTo(folder);

  // If the service is on this machine, people can edit its list of models.
  const isEditable = account.user && isLoopback(new URL(account.origin));
  services.setModelAccount({
    ownerId: () => ownerId(account),
    authorize: (...use) => authorizeModelChannel(account, channels, ...use),
    release: (credential) => account.release(credential),
    missingAbilities: () => account.missingAbilities,
    readModels: isEditable ? () => loadModels(opened) : undefined,
  });

  if (account.user && scope) {
    opened.memory = openMemory(account, folder);
    await initializeUsageRecords(join(folder, "usage-records"), {
      accountId: account.user.id,
      accountScope: scope,
      appVersion: services.version,
      platform: process.platform,
    }).catch((error) => {
      console.error("[个人账号] 无法打开本地使用记录:", error);
      opened.startupNotice = "本地使用记录暂不可用，工作仍可正常进行";
    });
    try {
      nameProfile(services.profile, account.user);
      services.seedDefaultSkills();
      pointSkillsTo(folder);
    } catch (error) {
      // Ignored, since the next start tries again.
      console.error("[个人账号] 无法准备用户档案或默认技能:", error);
    }
    services.updatePersonalStartupStatus("正在加载可用模型…");
    await loadModels(opened).catch((error) => {
      opened.startupNotice = errorMessage(error, "模型目录暂不可用");
    });
  }
  return opened;
}

/** Uses the account's folder for all data, except for that of the host, logs and temporary files. */
function moveStoresTo(folder: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  migrateLegacySessionRecords(folder);
  const { hostUserData, logs, temp } = getCurrentDataPaths();
  configureVelmoraDataPaths({ ...dataPathsBelow(folder), hostUserData, logs, temp });
  // Agent processes get this variable too.
  process.env.VELMORA_PERSONAL_RUNTIME_ROOT = folder;
}

const MEMORY_TIMEOUT_MS = 5000;

function openMemory(account: Account, folder: string): PersonalMemoryClient {
  const owner = ownerId(account);
  const memory = new PersonalMemoryClient(join(folder, "personal-memory"), async (path, body, method = "GET") => {
    if (ownerId(account) !== owner) throw new Error("个人账号已变化");
    return account.request(path, body, account.bearer, method, { timeoutMs: MEMORY_TIMEOUT_MS });
  });
  // Not awaited, and errors are ignored, since every run reads the memory again.
  memory.refresh().catch(() => {});
  return memory;
}

function ownerId({ user }: Account): string | null {
  return user ? String(user.id) : null;
}

function nameProfile(profile: PersonalDesktopServices["profile"], user: PersonalUser): void {
  if (profile.getUserProfile().userName === DEFAULT_USER_NAME) profile.updateUserProfile({ userName: user.username });
}

/** Finds the program's data folder in a text, but not other folders whose names begin in the same way. */
const OLD_FOLDER = /~\/\.velmora(?:-dev)?(?=[/ `])/g;

/** Replaces the program's data folder by the account's in the texts of the default skills. */
function pointSkillsTo(folder: string): void {
  const skills = getDefaultSkillsDir();
  for (const name of readdirSync(skills)) {
    const file = join(skills, name, "SKILL.md");
    if (!existsSync(file)) continue;
    const text = readFileSync(file, "utf8");
    const pointed = text.replace(OLD_FOLDER, () => folder);
    if (pointed !== text) replaceTextFile(file, pointed);
  }
}

async function loadModels(target: PersonalDesktop): Promise<void> {
  const { account, channels } = target;
  target.models = await account.models();
  syncModelChannels(channels, ownerId(account)!, account.gateway, target.models);
}
