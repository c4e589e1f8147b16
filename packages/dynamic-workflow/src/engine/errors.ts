// The type of all errors of a run, and how they are stored in journals and events.
import type { Violation } from "../schema/types.ts";

export type WorkflowErrorCode =
  | "ScriptHashMismatch"
  | "DuplicateActorName"
  | "UnknownActor"
  | "MissingAskSpec"
  | "InputHashMismatch"
  | "ValidationFailed"
  | "ResultNotSubmitted"
  | "ChannelDeadlock"
  | "ScriptStalled"
  | "DriverError"
  | "Cancelled"
  | "Interrupted"
  | "ReportCapExceeded"
  | "ArtifactSpecInvalid"
  | "ArtifactKindMismatch"
  | "ArtifactRedeclared"
  | "ArtifactPrimaryConflict"
  | "ArtifactCapExceeded"
  | "ArtifactVersionCapExceeded"
  | "ArtifactStoreUnavailable"
  | "ArtifactUndeclared";

export interface ProviderStopDetails {
  /** The key of an instance, such as "ask#1@2". */
  subagent?: string;
  phase?: string;
  [detail: string]: unknown;
}

interface ErrorDetails {
  violations?: Violation[];
  finalText?: string;
  mismatch?: { expected: string; got: string };
  providerStop?: ProviderStopDetails;
}

export interface WorkflowErrorJson extends ErrorDetails {
  code: WorkflowErrorCode;
  message: string;
}

export class WorkflowError extends Error {
  override readonly name = "WorkflowError";
  readonly code: WorkflowErrorCode;
  declare readonly violations?: Violation[];
  declare readonly finalText?: string;
  declare readonly mismatch?: ErrorDetails["mismatch"];
  declare readonly providerStop?: ProviderStopDetails;

  constructor(
    code: WorkflowErrorCode,
    message: string,
    { cause, ...details }: ErrorDetails & { cause?: unknown } = {},
  ) {
    super(message, cause === undefined ? undefined : { cause });
    this.code = code;
    Object.assign(this, present(details));
  }

  static fromJSON({ code, message, ...details }: WorkflowErrorJson): WorkflowError {
    return new WorkflowError(code, message, details);
  }

  /** Returns a `WorkflowError` unchanged. Any other error becomes the cause of a "DriverError". */
  static from(cause: unknown, message: string): WorkflowError {
    return cause instanceof WorkflowError ? cause : new WorkflowError("DriverError", message, { cause });
  }

  toJSON(): WorkflowErrorJson {
    const { code, message, violations, finalText, mismatch, providerStop } = this;
    return present({ code, message, violations, finalText, mismatch, providerStop });
  }
}

/** Removes fields without a value, so that a record is the same before and after it is stored as JSON. */
export function present<Fields extends object>(fields: Fields): Fields {
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Fields;
}
