// The account of this start of the program. Its login is stored in an encrypted file, so that the next start is signed
// in too.
import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { isLoopback, keepsCredentials } from "@velmora/shared/utils/service-address.ts";
import type { Secrets } from "../host/host.ts";
import { DamagedSecretError } from "../host/secret-cipher.ts";
import { renameWithRetry } from "../main/lib/storage/fs-retry.ts";
import { CentralAccount } from "./central-account.ts";
import type { CentralSessionOptions, EmailCodeReply, SavedAccountState } from "./central-session.ts";
import { isBareOrigin } from "./cloud-route.ts";

export interface AccountOptions extends Omit<CentralSessionOptions, "persist" | "remove"> {
  /** The file with the login. It is in the data root, since the account's own folder isn't known without it. */
  file: string;
  secrets: Secrets;
}

/** The service's address without a slash at the end. Unencrypted connections are only allowed to this machine. */
export function serviceOrigin(address: string, installed: boolean): string {
  const url = new URL(address);
  const isSafe = installed ? url.protocol === "https:" : keepsCredentials(url);
  if (!isSafe) throw new Error("个人服务需要 HTTPS 地址");
  if (!isBareOrigin(url)) throw new Error("中央服务需要不含路径的地址");
  return url.origin;
}

export class Account extends CentralAccount {
  readonly #file: string;
  readonly #secrets: Secrets;

  constructor({ file, secrets, ...options }: AccountOptions) {
    super({
      ...options,
      persist: (state) => saveLogin(file, secrets, state),
      remove: () => rmSync(file, { force: true }),
    });
    this.#file = file;
    this.#secrets = secrets;
  }

  /** The local service writes the code where only its owner can read it. For them, the program looks there. */
  override async sendEmailCode(email: string, purpose: "register" | "password-reset"): Promise<EmailCodeReply> {
    const reply = await super.sendEmailCode(email, purpose);
    const log = join(dirname(this.#file), "local-service/service.log");
    const code = purpose === "register" && isLoopback(new URL(this.origin)) && readCode(log, reply.request_id);
    return code ? { ...reply, message: `本机服务不发送邮件，验证码：${code}` } : reply;
  }

  /** Signs in with the stored login, if there is one. If this fails, the login stays for the next start. */
  async restore(): Promise<void> {
    if (!existsSync(this.#file)) return;
    if (!this.#secrets.available()) throw new Error("系统安全存储暂不可用，请重新登录");
    await this.restoreState(JSON.parse(this.#readSaved()));
  }

  #readSaved(): string {
    try {
      return this.#secrets.decrypt(readFileSync(this.#file));
    } catch (cause) {
      if (!(cause instanceof DamagedSecretError)) throw cause;
      throw new Error(`保存的登录已损坏（${this.#file}），请重新登录。`, { cause });
    }
  }
}

/** Undefined if the log belongs to another service. */
function readCode(log: string, requestId: string): string | undefined {
  try {
    const line = readFileSync(log, "utf8")
      .split("\n")
      .findLast((text) => text.endsWith(` request=${requestId}`));
    return /注册验证码 (\d{6}) /.exec(line ?? "")?.[1];
  } catch {
    return undefined;
  }
}

function saveLogin(file: string, secrets: Secrets, state: SavedAccountState): void {
  if (!secrets.available()) {
    throw new Error("系统安全存储不可用，无法保存登录。请启用系统密钥库后重试。");
  }
  const temporary = `${file}.tmp`;
  writeFileSync(temporary, secrets.encrypt(JSON.stringify(state)), { mode: 0o600 });
  renameWithRetry(temporary, file);
}
