// The remote control on the phone: the messages between the desktop, the relay and the phone's page.
import type { AskUserQuestion, ExitPlanResponse, PermissionBehavior } from "./agent-session.ts";

export interface RemoteControlStatus {
  state: "off" | "connecting" | "waiting" | "connected" | "error";
  /** The address in the code that the phone scans. It contains the secret that connects both. */
  pairingUrl?: string;
  /** Shown to the user. */
  error?: string;
}

// --- Between each side and the relay -----------------------------------------------------------------------------------

/** "matched" means that the other side is also connected. */
export type PairStatus = "matched" | "waiting";

/** Each of these errors ends the connection. Only a phone can get "REVOKED". */
export type RelayErrorCode = "AUTH_FAILED" | "REPLACED" | "WRONG_PARAM" | "REVOKED";

/** The content of a text message on the socket. `pass_hash` is the secret itself, and no hash of it. */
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

/** The requests of the phone. It gets the text of the session that it has last read, written to or created. */
export interface RemoteMethods {
  bootstrap: { args: Empty; result: RemoteListing & { deviceName: string; appVersion: string } };
  list_sessions: { args: Empty; result: RemoteListing };
  get_transcript: { args: { sessionId: string }; result: RemoteTranscript };
  send_message: {
    /** If the answer was lost, the message is sent again with the same id. It is only accepted once. */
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
  /** The latest session comes first. */
  sessions: RemoteSessionItem[];
  workspaces: { id: string; name: string }[];
}

export interface RemoteSessionItem {
  id: string;
  title: string;
  workspaceId?: string;
  updatedAt: number;
  running: boolean;
  /** True if the session's run waits for an answer. */
  waiting: boolean;
}

export interface RemoteTranscript {
  items: RemoteTranscriptItem[];
  running: boolean;
  /** True if the last run was cut off. It continues with the next message. */
  interrupted: boolean;
  title: string;
  pending: RemotePendingRequest[];
}

/** The id consists of the kind, a colon, and the uuid of the message or the id of the tool call. */
export type RemoteTranscriptItem =
  { id: string; kind: "user" | "assistant" | "thinking"; text: string } | RemoteToolItem;

export interface RemoteToolItem {
  id: string;
  kind: "tool";
  name: string;
  summary: string;
  done: boolean;
  isError?: boolean;
  /** Whether it was refused, stopped or paused. Then it has neither succeeded nor failed. */
  isHalted?: boolean;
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
  /** A new item, or one that replaces the item with the same id. */
  | { type: "item"; item: RemoteTranscriptItem }
  | { type: "tool_done"; itemId: string; isError: boolean; isHalted?: boolean; output?: string }
  | { type: "running"; running: boolean }
  | { type: "title"; title: string }
  | { type: "pending"; request: RemotePendingRequest }
  | { type: "pending_resolved"; requestId: string }
  | { type: "error"; message: string };
