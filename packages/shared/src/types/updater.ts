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
      /** Only present if `installMode` is "manual". */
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
      // Only present if a new version was found before
      version?: string;
      releaseNotes?: string;
      downloadUrl?: string;
    };
