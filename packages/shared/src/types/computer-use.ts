export interface ComputerUseStatus {
  /** The platform can do it at all. */
  supported: boolean;
  platform: "macos" | "windows" | "unsupported";
  /** It can run now. */
  available: boolean;
  /** Why it can't, for the user. */
  reason?: string;
  // Permissions, on macOS only
  accessibility?: boolean;
  screenRecording?: boolean;
  /** Known once the driver has been started. */
  driverVersion?: string;
}
