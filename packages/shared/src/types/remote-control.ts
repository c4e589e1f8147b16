// The phone's remote control: what desktop, relay and phone page say to each other.
import type { AskUserQuestion, ExitPlanResponse, PermissionBehavior } from "./agent-session.ts";

export interface RemoteControlStatus {
  state: "off" | "connecting" | "waiting" | "connected" | "error";
  /** What the phone scans. It holds the pairing's secret. */
  pairingUrl?: string;
  /** Shown to the user. */
  error?: string;
}

// --- Between each side and the relay -----------------------------------------------------------------------------------

/** "matched": the other side is there. */
export type PairStatus = "matched" | "waiting";

/** Each ends the connection. Only a phone hears "REVOKED". */
export type RelayErrorCode = "AUTH_FAILED" | "REPLACED" | "WRONG_PARAM" | "REVOKED";

/** One for each text message of the socket. `pass_hash` is the pairing's secret as it is. */
export type RemoteControlFrame =
  | { type: "auth_init"; role: "device"; sid: string; pass_hash: string; token: string }
  | { type: "auth_init"; role: "phone"; sid: string; pass_hash: string }
  | { type: "auth_ack" | "peer_status" | "pair_status_ack"; pair_status: PairStatus }
  | { type: "pair_status_query" }
  | { type: "data"; payload: RemoteControlPayload }
  | { type: "revoke" }
  | { type: "error"; code: RelayErrorCode };

// --- Between phone and desktop -----------------------------------------------------------------------------------------

export type RemoteControlPayload =
  | { velmora_type: "request"; id: string; request: { method: string } }
  | RemoteResponse
  | { velmora_type: "event"; sessionId: string; event: RemoteEvent };

export type RemoteResponse = { velmora_type: "response"; id: string } & (
  | { ok: true; result: unknown }
  | { ok: false; error: string }
);

type Empty = Record<string, never>;

/** What the phone may ask. The session that it has last read, written to or made is the one whose text it is sent. */
export interface RemoteMethods {
  bootstrap: { args: Empty; result: RemoteListing & { deviceName: string; appVersion: string } };
  list_sessions: { args: Empty; result: RemoteListing };
  get_transcript: { args: { sessionId: string }; result: RemoteTranscript };
  send_message: {
    /** A message whose answer was lost is sent again under its id, and taken only once. */
    args: { sessionId: string; text: string; messageId: string };
    result: { userItemId: string; disposition: "started" | "queued" };
  };
  create_session: { args: { workspaceId?: string }; result: { session: RemoteSessionItem } };
  stop: { args: { sessionId: string }; result: Empty };
  respond_permission: { args: { requestId: string; behavior: PermissionBehavior }; result: Empty };
  respond_ask_user: { args: { requestId: string; answers: Record<string, string> }; result: Empty };
  respond_exit_plan: { args: ExitPlanResponse; result: Empty };
}

export interface RemoteListing {
  /** Newest first. */
  sessions: RemoteSessionItem[];
  workspaces: { id: string; name: string }[];
}

export interface RemoteSessionItem {
  id: string;
  title: string;
  workspaceId?: string;
  updatedAt: number;
  running: boolean;
  /** Its run waits for an answer. */
  waiting: boolean;
}

export interface RemoteTranscript {
  items: RemoteTranscriptItem[];
  running: boolean;
  /** The last run was cut off. The next message lets it go on. */
  interrupted: boolean;
  title: string;
  pending: RemotePendingRequest[];
}

/** The id is the kind, a colon, and the message's uuid or the tool call's id. */
export type RemoteTranscriptItem =
  { id: string; kind: "user" | "assistant" | "thinking"; text: string } | RemoteToolItem;

export interface RemoteToolItem {
  id: string;
  kind: "tool";
  name: string;
  summary: string;
  done: boolean;
  isError?: boolean;
  input?: string;
  output?: string;
}

export type RemotePendingRequest = { requestId: string; sessionId: string } & (
  | { kind: "permission"; toolName: string; description: string; command?: string; dangerLevel: string }
  | { kind: "ask_user"; questions: AskUserQuestion[] }
  | { kind: "exit_plan"; plan: string }
);

export type RemoteEvent =
  | { type: "text_delta" | "thinking_delta"; itemId: string; text: string }
  /** A new item, or one that replaces the item of its id. */
  | { type: "item"; item: RemoteTranscriptItem }
  | { type: "tool_done"; itemId: string; isError: boolean; output?: string }
  | { type: "running"; running: boolean }
  | { type: "title"; title: string }
  | { type: "pending"; request: RemotePendingRequest }
  | { type: "pending_resolved"; requestId: string }
  | { type: "error"; message: string };
