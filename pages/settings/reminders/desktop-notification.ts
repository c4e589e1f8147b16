import type { ReminderKind } from "@velmora/shared/types/settings.ts";
import { DEFAULT_NOTIFICATION_SOUNDS, playNotificationSound } from "./notification-sounds.ts";

interface NotificationOptions {
  /** Shows the notification even if the window has the focus. */
  force?: boolean;
  playSound?: boolean;
  soundType?: ReminderKind;
  /** The sounds that the person has selected. */
  sounds?: Partial<Record<ReminderKind, string>>;
  /** Called when the person clicks the notification, after the window was brought to the front. */
  onNavigate?: () => void;
}

/**
 * Shows a notification of the operating system. It is silent, because the sound is played by the page before. Returns
 * immediately.
 */
export function showDesktopNotification(
  title: string,
  body: string,
  enabled: boolean,
  { force, playSound, soundType, sounds = {}, onNavigate }: NotificationOptions = {},
): void {
  // Determined before playing the sound, which may take a while. If the window had the focus, no notification is
  // needed, even if it loses the focus during the sound.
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
