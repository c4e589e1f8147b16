// One stream connection to DingTalk. This is the only file that knows the SDK. The SDK's own `connect` is never called: it
// takes a wrong secret for a success, tries again every second, and can come back after it was closed.
import { DWClient, EventAck, TOPIC_ROBOT } from "dingtalk-stream";
import type { WebSocket } from "ws";
import type { BridgeLog } from "./bridge-log.ts";
import { getBotOrigin, postJson, REQUEST_TIMEOUT_MS, withinTime } from "./platform-requests.ts";

const SUBSCRIPTIONS = [
  { type: "EVENT", topic: "*" },
  { type: "CALLBACK", topic: TOPIC_ROBOT },
];

export interface DingTalkCredentials {
  clientId: string;
  clientSecret: string;
}

export interface StreamListener {
  /** A message to the robot, as JSON text. It has been acknowledged. */
  onMessage(messageId: string, json: string): void;
  /** The connection has ended by itself. */
  onLost(): void;
}

/** Resolves when the stream is up. The signal closes it, also while it connects. */
export async function openDingTalkStream(
  credentials: DingTalkCredentials,
  signal: AbortSignal,
  log: BridgeLog,
  listener?: StreamListener,
): Promise<void> {
  const inTime = withinTime(REQUEST_TIMEOUT_MS, signal);
  // A connection that is only tried takes no message away from the running bot.
  const address = await requestAddress(credentials, listener ? SUBSCRIPTIONS : SUBSCRIPTIONS.slice(0, 1), inTime);
  inTime.throwIfAborted();

  const client = new DWClient({ ...credentials, keepAlive: listener !== undefined });
  client.config.autoReconnect = false;
  // Private in the SDK's types, which is why its version is pinned.
  const inner = client as unknown as { dw_url: string; socket?: WebSocket };
  inner.dw_url = address;
  const handleFrame = client.onDownStream.bind(client);
  client.onDownStream = (frame) => {
    try {
      if (!signal.aborted) handleFrame(frame);
    } catch {
      // The error would quote the frame, which may hold a webhook's address.
      log.warn("已忽略无法解析的数据帧");
    }
  };
  client.registerAllEventListener(({ headers: { topic, eventType } }) => {
    log.info("收到事件:", { topic, eventType });
    return { status: EventAck.SUCCESS };
  });
  client.on(TOPIC_ROBOT, ({ headers: { messageId }, data }) => {
    client.socketCallBackResponse(messageId, { status: EventAck.SUCCESS });
    listener?.onMessage(messageId, data);
  });

  const close = () => inner.socket?.terminate();
  const connected = client._connect();
  inTime.addEventListener("abort", close);
  try {
    await connected;
  } catch (error) {
    throw inTime.aborted ? inTime.reason : error;
  } finally {
    inTime.removeEventListener("abort", close);
  }
  signal.addEventListener("abort", close);
  inner.socket?.once("close", () => {
    signal.removeEventListener("abort", close);
    // Ends its heartbeat.
    client.disconnect();
    if (!signal.aborted) listener?.onLost();
  });
}

async function requestAddress(credentials: DingTalkCredentials, subscriptions: object[], signal: AbortSignal) {
  const url = `${getBotOrigin("dingtalk")}/v1.0/gateway/connections/open`;
  const response = await postJson(url, { ...credentials, subscriptions }, { signal });
  if (!response.ok) throw new Error(`钉钉拒绝了连接: HTTP ${response.status} ${(await response.text()).slice(0, 200)}`);
  const { endpoint, ticket } = (await response.json()) as { endpoint?: string; ticket?: string };
  if (!endpoint || !ticket || !URL.canParse(endpoint)) throw new Error("钉钉没有返回连接地址");
  return `${endpoint}?ticket=${ticket}`;
}
