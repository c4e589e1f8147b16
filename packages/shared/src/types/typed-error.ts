// A failure as the user sees it: a short title, an explanation, and buttons that help. It also contains the provider's
// original text, for people who want to see the details.
import type { ContentReview } from "../utils/content-scan.ts";

export type TypedErrorActionKind =
  /** Sends the failed request again. */
  | "retry"
  /** Opens the model picker. */
  | "select_model"
  /** Opens the preferences. */
  | "settings"
  /** Opens the preferences on their model page. */
  | "open_channel_settings"
  /** Compacts the conversation. */
  | "compact"
  /** Goes on with the work in a new session. */
  | "retry_in_new_session"
  | "open_environment_check"
  /** Opens the address in `payload` in the system's browser. */
  | "open_external";

export interface TypedErrorAction {
  /** A letter that no other button of the same error has. */
  key: string;
  label: string;
  action: TypedErrorActionKind;
  payload?: string;
}

export interface TypedError {
  /** May also be the code of another part of the program, which creates errors of its own. */
  code: string;
  title: string;
  message: string;
  /** The buttons in the order in which they are shown. */
  actions: TypedErrorAction[];
  /** Whether the same request can succeed when it is sent again. */
  canRetry: boolean;
  /** How long to wait before the next attempt. */
  retryDelayMs?: number;
  /** Lines that help to find the cause. Only shown on request. */
  details?: string[];
  /** The original text of the provider or the run. */
  originalError?: string;
  contentReview?: ContentReview & { requestId?: string };
}
