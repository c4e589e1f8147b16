// What is chosen in the tray and in the application menu. All to the main window, once its page has loaded.

export interface TrayEvents {
  "tray:open-agent-session": [session: { sessionId: string; title: string }];
  "tray:create-session": [request: { mode: "chat" | "agent" }];
  /** To the focused window. */
  "menu:close-tab": [];
}
