// The phone's connection to the desktop, through the relay. It reconnects by itself until the pairing ends.
import type {
  RemoteControlFrame,
  RemoteControlPayload,
  RemoteEvent,
  RemoteMethods,
} from "@velmora/shared/types/remote-control.ts";

export const STATE_TEXTS = {
  connecting: "正在连接…",
  connected: "",
  /** The relay has answered, but not the computer. */
  offline: "电脑离线，或二维码已失效",
  /** Nobody has answered. */
  unreachable: "连不上电脑：请看手机有没有网络，电脑上的Velmora是否开着",
  revoked: "配对已失效，请重新扫码",
  replaced: "已在另一台手机上打开。要在这里继续，请刷新页面",
};

export type ConnectionState = keyof typeof STATE_TEXTS;

const FIRST_RETRY_MS = 500;
const LONGEST_RETRY_MS = 5000;
const HEARTBEAT_MS = 20_000;
const SILENCE_MS = 10_000;

export interface ConnectionListener {
  /** "connected" is reported again whenever events may have been missed. */
  onState(state: ConnectionState): void;
  onEvent(sessionId: string, event: RemoteEvent): void;
}

export class Connection {
  readonly #greeting: RemoteControlFrame;
  readonly #listener: ConnectionListener;
  readonly #open = new Map<string, { resolve(result: never): void; reject(error: Error): void }>();
  #state: ConnectionState = "connecting";
  #socket: WebSocket | undefined;
  #retryMs = FIRST_RETRY_MS;
  #retry = 0;
  #watchdog = 0;

  constructor(sid: string, key: string, listener: ConnectionListener) {
    this.#greeting = { type: "auth_init", role: "phone", sid, pass_hash: key };
    this.#listener = listener;
    // Checked when the page becomes visible, since a socket may seem to be open long after the phone has slept or
    // changed its network.
    document.addEventListener("visibilitychange", () => document.hidden || this.#check());
    window.addEventListener("online", () => this.#check());
    window.setInterval(() => this.#check(), HEARTBEAT_MS);
    this.#connect();
  }

  /** Fails with a text for the person. */
  request<Name extends keyof RemoteMethods>(
    method: Name,
    args: RemoteMethods[Name]["args"],
  ): Promise<RemoteMethods[Name]["result"]> {
    if (this.#state !== "connected") return Promise.reject(new Error(STATE_TEXTS[this.#state]));
    const id = crypto.randomUUID();
    this.#send({ type: "data", payload: { velmora_type: "request", id, request: { method, ...args } } });
    const answer = new Promise<never>((resolve, reject) => this.#open.set(id, { resolve, reject }));
    // Without a network, the socket stays open and silent. The person shouldn't wait for the next heartbeat to hear of it.
    this.#check();
    return answer;
  }

  #connect(): void {
    clearTimeout(this.#retry);
    const socket = new WebSocket(`${location.origin.replace(/^http/, "ws")}/phone-relay/ws`);
    this.#socket = socket;
    socket.onopen = () => this.#send(this.#greeting);
    socket.onmessage = ({ data }) => this.#onFrame(JSON.parse(data));
    socket.onclose = () => this.#drop("unreachable");
    this.#expectAnswer();
  }

  #check(): void {
    if (this.#state === "revoked" || this.#state === "replaced") return;
    if (!this.#socket) this.#connect();
    if (this.#socket?.readyState !== WebSocket.OPEN) return;
    this.#send({ type: "pair_status_query" });
    this.#expectAnswer();
  }

  #expectAnswer(): void {
    clearTimeout(this.#watchdog);
    this.#watchdog = window.setTimeout(() => this.#drop("unreachable"), SILENCE_MS);
  }

  #onFrame(frame: RemoteControlFrame): void {
    clearTimeout(this.#watchdog);
    if (frame.type === "data") this.#onPayload(frame.payload);
    if (frame.type === "error") {
      this.#drop(frame.code === "REVOKED" ? "revoked" : frame.code === "REPLACED" ? "replaced" : "offline");
    }
    if (frame.type === "auth_ack" || frame.type === "peer_status") {
      this.#retryMs = FIRST_RETRY_MS;
      this.#setState(frame.pair_status === "matched" ? "connected" : "offline");
    }
  }

  #onPayload(payload: RemoteControlPayload): void {
    if (payload.velmora_type === "event") this.#listener.onEvent(payload.sessionId, payload.event);
    if (payload.velmora_type !== "response") return;
    const request = this.#open.get(payload.id);
    this.#open.delete(payload.id);
    if (payload.ok) request?.resolve(payload.result as never);
    else request?.reject(new Error(payload.error));
  }

  #drop(state: "offline" | "unreachable" | "revoked" | "replaced"): void {
    clearTimeout(this.#watchdog);
    if (this.#socket) Object.assign(this.#socket, { onopen: null, onmessage: null, onclose: null }).close();
    this.#socket = undefined;
    this.#setState(state);
    if (state === "revoked" || state === "replaced") return;
    this.#retry = window.setTimeout(() => this.#connect(), this.#retryMs);
    this.#retryMs = Math.min(this.#retryMs * 2, LONGEST_RETRY_MS);
  }

  #setState(state: ConnectionState): void {
    this.#state = state;
    for (const { reject } of this.#open.values()) reject(new Error("连接中断了，请再试一次"));
    this.#open.clear();
    this.#listener.onState(state);
  }

  #send(frame: RemoteControlFrame): void {
    this.#socket?.send(JSON.stringify(frame));
  }
}
