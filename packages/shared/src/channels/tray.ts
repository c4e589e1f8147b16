// What people choose in the tray and in the application menu. It is sent to the main window, once its page has loaded.

export interface TrayEvents {
  "tray:open-agent-session": [session: { sessionId: string; title: string }];
  "tray:create-session": [request: { mode: "chat" | "agent" }];
  /** Sent to the focused window. */
  "menu:close-tab": [];
}
