// The page of a window that only contains a dictation.
import { AppToaster } from "../window/app-toaster.tsx";
import { ThemeInitializer } from "../window/theme-initializer.tsx";
import { VoiceDictationApp } from "./voice-dictation-app.tsx";

export default function DictationWindow() {
  return (
    <>
      <ThemeInitializer />
      <VoiceDictationApp />
      <AppToaster position="bottom-right" />
    </>
  );
}
