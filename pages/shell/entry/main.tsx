// The script of every page window. What stands behind the sign-in gate is a part of its own, which loads while the account
// is being read.
import "../../ui/fonts.ts";
import "../../ui/styles.css";
import { getDefaultStore } from "jotai";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { PersonalAuthGate } from "../../settings/account/personal-auth-gate.tsx";
import { StartupScreen } from "../../settings/account/startup-screen.tsx";
import { isWindowsPlatform } from "../rules/platform.ts";
import { TabErrorBoundary } from "../tabs/tab-error-boundary.tsx";
import { systemPrefersDark, themeModeAtom, themeStyleAtom } from "../theme/theme.ts";
import { applyInterfaceVariantClass, applyThemeClasses } from "../theme/theme-rules.ts";
import { loadEarly, useEarlyPart } from "./early-part.ts";

const mainWindow = loadEarly(import("./main-window.tsx"));

function MainWindow() {
  const part = useEarlyPart(mainWindow);
  return part ? <part.default /> : <StartupScreen />;
}

const page = document.documentElement;
page.dataset.windows = String(isWindowsPlatform());
page.classList.add("personal-desktop", "velmora-main-window");
const store = getDefaultStore();
applyThemeClasses(store.get(themeModeAtom), store.get(themeStyleAtom), systemPrefersDark());
applyInterfaceVariantClass();

createRoot(document.getElementById("root")!).render(
  <StrictMode>
    <PersonalAuthGate>
      <TabErrorBoundary>
        <MainWindow />
      </TabErrorBoundary>
    </PersonalAuthGate>
  </StrictMode>,
);
