// Whether the person is at the desktop, looking at a certain session.
import type { FeishuPresenceReport } from "@velmora/shared/types/chat-bridges.ts";
import type { HostWindow, Power } from "../../../host/host.ts";

const FOCUS_LOST_TIMEOUT_MS = 30_000;
const SYSTEM_IDLE_TIMEOUT_S = 120;

export class PresenceService {
  readonly #getMainWindow: () => HostWindow | null;
  readonly #power: Pick<Power, "idleSeconds">;
  #report: FeishuPresenceReport = { lastInteractionAt: Date.now() };

  constructor(getMainWindow: () => HostWindow | null, power: Pick<Power, "idleSeconds">) {
    this.#getMainWindow = getMainWindow;
    this.#power = power;
  }

  updatePresence({ activeSessionId, lastInteractionAt }: FeishuPresenceReport): void {
    this.#report = { activeSessionId, lastInteractionAt };
  }

  isUserPresent(sessionId: string): boolean {
    const window = this.#getMainWindow();
    const { activeSessionId, lastInteractionAt } = this.#report;
    if (!window?.alive() || window.isMinimized()) return false;
    if (!window.isFocused() && Date.now() - lastInteractionAt > FOCUS_LOST_TIMEOUT_MS) return false;
    return this.#power.idleSeconds() <= SYSTEM_IDLE_TIMEOUT_S && activeSessionId === sessionId;
  }
}
