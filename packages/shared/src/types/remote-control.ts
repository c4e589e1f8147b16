export interface RemoteControlStatus {
  state: "off" | "connecting" | "waiting" | "connected" | "error";
  /** What the phone scans. It holds the pairing's secret. */
  pairingUrl?: string;
  /** Shown to the user. */
  error?: string;
}
