// The login at the personal service, and the function through which all requests are sent. Each login has an epoch. A
// request that began in an earlier epoch fails, so that its answer never reaches another account.
import type { PersonalUser } from "@velmora/shared/types/personal.ts";
import { readServiceFailure } from "@velmora/shared/utils/errors/service-failure.ts";
import { getAgentDataDir } from "../main/lib/storage/config-paths.ts";
import { type PersonalPathPrefixes, personalApiPaths, personalBusinessPath, personalGateway } from "./cloud-route.ts";

/** The stored part of a login. The user is read from the service. */
export interface SavedAccountState {
  origin: string;
  access_token: string;
  refresh_token: string;
}

/** A failed request, for issue reports. */
export interface FailedApiRequest {
  method: string;
  path: string;
  occurred_at: string;
  duration_ms: number;
  status?: number;
  request_id?: string;
  error: string;
}

export interface CentralSessionOptions {
  /** Without a slash at the end. */
  origin: string;
  persist(state: SavedAccountState): void;
  remove(): void;
  gateway?: string;
  prefixes?: Partial<PersonalPathPrefixes>;
  /**
   * Pauses all work that uses the account. Called before signing out, since later requests would be refused. Returns a
   * function that allows work again, in case signing out fails.
   */
  holdWork?(): Promise<() => void>;
  /** `scope` is the data folder in which the request began. */
  recordFailedApiRequest?(scope: string, request: FailedApiRequest): void;
}

export interface SendOptions {
  signal?: AbortSignal;
  timeoutMs?: number;
}

export interface RegisterProfile {
  display_name: string;
  email: string;
  phone: string;
  request_id: string;
  code: string;
}

export interface EmailCodeReply {
  message: string;
  request_id: string;
  expires_in: number;
  retry_after: number;
}

interface LoginReply {
  access_token?: string;
  refresh_token?: string;
  user?: PersonalUser;
}

/** An error from the service, with its HTTP status. */
export class CentralServiceError extends Error {
  readonly status: number;

  constructor(status: number, message: string) {
    super(message);
    this.status = status;
  }
}

const DEFAULT_TIMEOUT_MS = 30_000;
const KEYS_PATH = "/api/model-cloud/keys";
/** For other paths below "/api/auth", status 401 doesn't mean that the access token has expired. */
const REFRESHING_AUTH_PATHS = ["/api/auth/me", "/api/auth/email/status"];

export class CentralSession {
  readonly origin: string;
  readonly gateway: string;
  user: PersonalUser | null = null;
  sessionEpoch = 0;
  readonly #options: CentralSessionOptions;
  readonly #prefixes: PersonalPathPrefixes;
  #token = "";
  #refreshToken = "";
  /** The epoch to which `user` belongs. */
  #userEpoch = -1;
  #refreshing: Promise<void> | null = null;

  constructor(options: CentralSessionOptions) {
    this.#options = options;
    this.origin = options.origin;
    this.gateway = personalGateway(options.origin, options.gateway);
    this.#prefixes = personalApiPaths(options.origin, this.gateway, options.prefixes);
  }

  /** The present access token. Empty if nobody is signed in. */
  get bearer(): string {
    return this.#token;
  }

  protected get refreshToken(): string {
    return this.#refreshToken;
  }

  /** Called after signing in, signing out, or a change of the account. */
  protected onSessionReplaced(): void {}

  // --- Transport -----------------------------------------------------------------------------------------------------

  /** Sends a request to the service. Returns the parsed answer, or undefined if it is empty. */
  // biome-ignore lint/suspicious/noExplicitAny: each caller checks the reply that it knows
  async send(path: string, body?: unknown, token = "", method?: string, options: SendOptions = {}): Promise<any> {
    const started = Date.now();
    const scope = getAgentDataDir();
    const verb = method ?? (body === undefined ? "GET" : "POST");
    const url = this.origin + personalBusinessPath(this.origin, path, this.#prefixes);
    const isForm = body instanceof FormData;
    const timeout = AbortSignal.timeout(options.timeoutMs ?? DEFAULT_TIMEOUT_MS);
    const recordFailure = (failure: Pick<FailedApiRequest, "error" | "status" | "request_id">) =>
      this.#options.recordFailedApiRequest?.(scope, {
        method: verb,
        path: path.split("?")[0]!,
        occurred_at: new Date(started).toISOString(),
        duration_ms: Date.now() - started,
        ...failure,
      });

    let reply: Response;
    try {
      reply = await fetch(url, {
        method: verb,
        headers: {
          ...(!isForm && { "Content-Type": "application/json" }),
          ...(token && { Authorization: `Bearer ${token}` }),
        },
        body: body === undefined ? undefined : isForm ? body : JSON.stringify(body),
        redirect: "error",
        signal: options.signal ? AbortSignal.any([options.signal, timeout]) : timeout,
      });
    } catch (error) {
      if (!options.signal?.aborted) recordFailure({ error: timeout.aborted ? "请求超时" : "网络连接失败" });
      throw error;
    }

    if (reply.status === 404 && /^\/api\/auth\/(?:email\/|password\/reset)/.test(path)) {
      throw new CentralServiceError(404, "当前服务尚未开通邮箱验证与密码重设，请联系管理员");
    }
    const parsed = reply.status === 204 ? undefined : await reply.json();
    if (reply.ok) return parsed;

    const message = readServiceFailure(parsed);
    recordFailure({
      status: reply.status,
      request_id: reply.headers.get("x-request-id") ?? undefined,
      error: (token && message?.replaceAll(token, "[REDACTED]")) || message || `HTTP ${reply.status}`,
    });
    const fallback = reply.status === 422 ? "请检查输入格式" : "中央服务请求失败，请稍后重试";
    throw new CentralServiceError(reply.status, message || fallback);
  }

  /**
   * Sends a request for the signed-in user. If the access token has expired, it is renewed and the request sent again.
   */
  async request(
    path: string,
    body?: unknown,
    token = this.#token,
    method?: string,
    options: SendOptions = {},
    // biome-ignore lint/suspicious/noExplicitAny: each caller checks the reply that it knows
  ): Promise<any> {
    const guard = this.#guardEpoch(token !== "");
    const isCurrent = token !== "" && token === this.#token;
    try {
      const reply = await this.send(path, body, token, method, options);
      guard();
      return reply;
    } catch (error) {
      guard();
      const hasExpired = error instanceof CentralServiceError && error.status === 401;
      if (!hasExpired || !isCurrent || !this.#token || !this.#refreshToken || !mayRefresh(path, body, method)) {
        throw error;
      }
    }
    // Another request may have renewed the token already.
    if (this.#token === token) await this.refresh();
    guard();
    const again = path === KEYS_PATH ? { ...(body as object), refresh_token: this.#refreshToken } : body;
    const reply = await this.send(path, again, this.#token, method, options);
    guard();
    return reply;
  }

  /** Returns a function that fails if the login has changed since. */
  #guardEpoch(active = true): () => void {
    const epoch = this.sessionEpoch;
    return () => {
      if (active && this.sessionEpoch !== epoch) throw new Error("账号登录已变更，请重试");
    };
  }

  // --- Session -------------------------------------------------------------------------------------------------------

  /** Uses the tokens and the user of a login or renewal. They are stored first, so that the next start is signed in. */
  accept(reply: LoginReply): void {
    const { access_token, refresh_token, user } = reply ?? {};
    if (!access_token || !refresh_token || !user?.id) throw new Error("中央登录缺少有效身份或刷新凭据");
    const previous = this.#userEpoch === this.sessionEpoch ? this.user : null;
    const isSame = previous?.id === user.id && (!user.email || user.email === previous.email);
    const known = isSame ? { email: previous.email, email_verified: previous.email_verified } : {};
    this.#options.persist({ origin: this.origin, access_token, refresh_token });
    this.#token = access_token;
    this.#refreshToken = refresh_token;
    this.user = { ...known, ...user };
    this.#userEpoch = this.sessionEpoch;
  }

  /** Signs in with a stored login. A login at another service isn't used. */
  async restoreState(saved: SavedAccountState): Promise<void> {
    if (saved.origin !== this.origin) return;
    if (!saved.access_token || !saved.refresh_token) {
      throw new Error("旧个人登录需要重新登录，原余额须由平台核验迁移");
    }
    const epoch = this.#beginEpoch();
    this.#token = saved.access_token;
    this.#refreshToken = saved.refresh_token;
    try {
      await this.refresh();
    } catch (error) {
      if (this.sessionEpoch === epoch) this.#clear();
      throw error;
    }
  }

  /** If a renewal is in progress, returns that one. */
  refresh(): Promise<void> {
    if (this.#refreshing) return this.#refreshing;
    const guard = this.#guardEpoch();
    const refreshing = this.send("/api/auth/refresh", { refresh_token: this.#refreshToken })
      .then((reply) => {
        guard();
        this.accept(reply);
      })
      .finally(() => {
        if (this.#refreshing === refreshing) this.#refreshing = null;
      });
    this.#refreshing = refreshing;
    return refreshing;
  }

  async login(
    action: "login" | "register",
    username: string,
    password: string,
    profile?: RegisterProfile,
  ): Promise<void> {
    if (action === "register" && !(profile && isChallenge(profile.request_id) && /^[0-9]{6}$/.test(profile.code))) {
      throw new Error("注册请填写姓名、邮箱、手机号和六位邮箱验证码");
    }
    const fields = action === "register" ? profile : undefined;
    const reply = await this.send(`/api/auth/${action}`, { username, password, ...fields });
    this.#beginEpoch();
    this.accept(reply);
    this.onSessionReplaced();
  }

  /** If the service refuses, the login doesn't change. */
  async logout(): Promise<void> {
    const allowWork = await this.#options.holdWork?.();
    try {
      await this.#endLogin();
    } catch (error) {
      allowWork?.();
      throw error;
    }
  }

  async #endLogin(): Promise<void> {
    const epoch = this.sessionEpoch;
    await this.send("/api/auth/logout", { refresh_token: this.#refreshToken });
    if (this.sessionEpoch === epoch) this.forget();
  }

  /** Signs out on this machine only. Keys that were issued expire by themselves. */
  forget(): void {
    this.#beginEpoch();
    this.#clear();
    this.onSessionReplaced();
    try {
      this.#options.remove();
    } catch (error) {
      console.error("[个人账号] 无法删除已保存的登录:", error);
    }
  }

  #beginEpoch(): number {
    this.#refreshing = null;
    return ++this.sessionEpoch;
  }

  #clear(): void {
    this.#token = "";
    this.#refreshToken = "";
    this.user = null;
  }

  // --- E-mail address and password -----------------------------------------------------------------------------------

  sendEmailCode(email: string, purpose: "register" | "password-reset"): Promise<EmailCodeReply> {
    return this.send(purpose === "register" ? "/api/auth/email/register-code" : "/api/auth/password/reset-code", {
      email,
    });
  }

  async resetPassword(request_id: string, code: string, new_password: string): Promise<void> {
    await this.send("/api/auth/password/reset", { request_id, code, new_password });
  }

  /** Reads the user's e-mail address, and whether it is verified. */
  async emailStatus(): Promise<void> {
    const status = await this.request("/api/auth/email/status");
    if (typeof status?.email_verified !== "boolean") throw new Error("服务未返回邮箱验证状态，请重试");
    if (this.user) {
      this.user = { ...this.user, email: status.email ?? undefined, email_verified: status.email_verified };
    }
  }

  async requestCurrentEmailVerification(current_password: string): Promise<EmailCodeReply> {
    // Also renews an expired token, which the next request can't do.
    await this.emailStatus();
    return this.request("/api/auth/email/verify-code", { current_password });
  }

  async confirmCurrentEmailVerification(request_id: string, code: string): Promise<void> {
    await this.emailStatus();
    await this.request("/api/auth/email/verify", { request_id, code });
    await this.emailStatus();
    if (this.user?.email_verified !== true) throw new Error("服务尚未确认邮箱验证，请刷新账号后重试");
  }

  /** Changes the password and signs out. After the service has changed it, later errors are ignored. */
  async password(old_password: string, new_password: string): Promise<void> {
    await this.request("/api/auth/me");
    await this.request("/api/auth/password", { old_password, new_password }, this.#token, "PUT");
    await this.#options.holdWork?.();
    try {
      await this.#endLogin();
    } catch (error) {
      console.warn("[个人账号] 密码已修改，但服务没有确认注销；本机登录已清除:", error);
      this.forget();
    }
  }
}

function isChallenge(value: string): boolean {
  return value.length >= 32 && value.length <= 64;
}

function mayRefresh(path: string, body: unknown, method = body === undefined ? "GET" : "POST"): boolean {
  return !path.startsWith("/api/auth/") || (method === "GET" && REFRESHING_AUTH_PATHS.includes(path));
}
