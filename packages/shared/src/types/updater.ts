export interface UpdateProgress {
  percent: number;
  /** In bytes. */
  transferred: number;
  total: number;
  bytesPerSecond: number;
}

export type UpdateStatus =
  | { status: "idle" | "checking" | "not-available" }
  | {
      status: "available";
      version: string;
      releaseNotes?: string;
      installMode: "automatic" | "manual";
      /** Only with `installMode` "manual". */
      downloadUrl?: string;
    }
  | {
      status: "downloading";
      version: string;
      releaseNotes?: string;
      installMode: "automatic";
      progress: UpdateProgress;
    }
  | { status: "downloaded"; version: string; releaseNotes?: string; installMode: "automatic" }
  | {
      status: "error";
      /** Shown to the user. */
      error: string;
      // Only when a version had been found
      version?: string;
      releaseNotes?: string;
      downloadUrl?: string;
    };
