// Requests of the page during a dictation.
import type { VoiceDictationRequests } from "@velmora/shared/channels/voice-dictation.ts";
import { getVoiceDictationSettings, updateVoiceDictationSettings } from "../lib/dictation/dictation-settings.ts";
import type { Handlers, IpcContext } from "./handlers.ts";

export function voiceDictationHandlers(context: IpcContext): Handlers<keyof VoiceDictationRequests> {
  const dictation = () => context.services.atHand.dictation();
  // The browser asks the system for the microphone itself.
  const permission = () => ({ status: "unsupported" as const, platform: context.host.app.platform });

  return {
    "voice-dictation:get-settings": () => getVoiceDictationSettings(),
    "voice-dictation:update-settings": (_from, updates) => updateVoiceDictationSettings(updates),
    "voice-dictation:test-connection": () => ({
      success: false,
      message: "请通过实际录音验证语音输入；平台连接无需用户配置",
    }),
    "voice-dictation:toggle": async () => (await dictation()).toggleVoiceDictationWindow({ targetIsVelmora: true }),
    async "voice-dictation:start"({ window }, { sessionId }) {
      const { startPlatformAsrSession } = await dictation();
      if (!window.alive()) throw new Error("语音输入窗口不存在");
      const { language } = getVoiceDictationSettings();
      startPlatformAsrSession(sessionId, language, window.page, (request) => context.account.requestVoice(request));
    },
    "voice-dictation:send-audio": async (_from, { sessionId, data }) =>
      (await dictation()).sendPlatformAsrAudio(sessionId, data),
    "voice-dictation:stop": async (_from, { sessionId }) => (await dictation()).stopPlatformAsrSession(sessionId),
    "voice-dictation:cancel": async (_from, { sessionId }) => (await dictation()).cancelPlatformAsrSession(sessionId),
    "voice-dictation:commit": async (_from, { text }) => (await dictation()).commitVoiceDictationText(text),
    "voice-dictation:hide": async (_from, end) => (await dictation()).hideVoiceDictationWindow(end?.failure),
    // Does nothing, since no window has the panel that would send this.
    "voice-dictation:resize": () => {},
    "voice-dictation:check-mic-permission": permission,
    "voice-dictation:request-mic-permission": permission,
  };
}
