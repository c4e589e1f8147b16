import type { AppSettings } from "@velmora/shared/types/settings.ts";

/** Never rejects: the switch keeps what the person chose, and the next start shows what was stored. */
export async function savePreference(updates: Partial<AppSettings>, failure: string): Promise<void> {
  try {
    await pageBridge.updateSettings(updates);
  } catch (error) {
    console.error(`${failure}:`, error);
  }
}
