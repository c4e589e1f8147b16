// A failure as the user sees it: a short title, an explanation and buttons that help. The provider's raw text travels
// along for those who ask for the details.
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
  /** One letter, unique within one error. */
  key: string;
  label: string;
  action: TypedErrorActionKind;
  payload?: string;
}

export interface TypedError {
  /** Also codes of other areas, which create errors of their own. */
  code: string;
  title: string;
  message: string;
  /** In the order in which they are shown. */
  actions: TypedErrorAction[];
  /** Whether the same request can succeed when it is sent again. */
  canRetry: boolean;
  /** The wait suggested before a retry. */
  retryDelayMs?: number;
  /** Lines for diagnosis, shown on request. */
  details?: string[];
  /** The raw text of the provider or the run. */
  originalError?: string;
  contentReview?: ContentReview & { requestId?: string };
}
