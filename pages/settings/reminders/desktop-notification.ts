import type { ReminderKind } from "@velmora/shared/types/settings.ts";
import { DEFAULT_NOTIFICATION_SOUNDS, playNotificationSound } from "./notification-sounds.ts";

interface NotificationOptions {
  /** Shown even while the window is in front. */
  force?: boolean;
  playSound?: boolean;
  soundType?: ReminderKind;
  /** The person's own choices. */
  sounds?: Partial<Record<ReminderKind, string>>;
  /** Runs when the person clicks the notice, after the window has come to the front. */
  onNavigate?: () => void;
}

/** The one way to the system's notices: first our sound, then a silent notice. It returns at once. */
export function showDesktopNotification(
  title: string,
  body: string,
  enabled: boolean,
  { force, playSound, soundType, sounds = {}, onNavigate }: NotificationOptions = {},
): void {
  // Decided before the sound, which may take a while: if the person was watching, they need no notice, even if they
  // look away then.
  const isWanted = enabled && (force || !document.hasFocus());
  setTimeout(async () => {
    if (playSound && soundType)
      await playNotificationSound(sounds[soundType] ?? DEFAULT_NOTIFICATION_SOUNDS[soundType]);
    if (!isWanted) return;
    try {
      const notice = new Notification(title, { body, silent: true });
      notice.onclick = () => {
        window.focus();
        onNavigate?.();
      };
    } catch (error) {
      console.error("[通知] 显示系统通知失败:", error);
    }
  });
}
