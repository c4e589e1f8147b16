export interface ComputerUseStatus {
  /** Whether agents can use the desktop on this system at all. */
  supported: boolean;
  platform: "macos" | "windows" | "unsupported";
  /** Whether agents can use the desktop now. */
  available: boolean;
  /** Why they can't use it, as a text for the user. */
  reason?: string;
  // Permissions, on macOS only
  accessibility?: boolean;
  screenRecording?: boolean;
  /** Only known after the driver was started. */
  driverVersion?: string;
}
