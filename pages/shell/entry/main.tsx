// The script of every page window. What stands behind the sign-in gate is a part of its own, which loads while the account
// is being read.
import "../../ui/fonts.ts";
import "../../ui/styles.css";
import { getDefaultStore } from "jotai";
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { PersonalAuthGate, requestAccount } from "../../settings/account/personal-auth-gate.tsx";
import { StartupScreen } from "../../settings/account/startup-screen.tsx";
import { isWindowsPlatform } from "../rules/platform.ts";
import { TabErrorBoundary } from "../tabs/tab-error-boundary.tsx";
import { systemPrefersDark, themeModeAtom, themeStyleAtom } from "../theme/theme.ts";
import { applyInterfaceVariantClass, applyThemeClasses } from "../theme/theme-rules.ts";
import { loadEarly, useEarlyPart } from "./early-part.ts";

/** As a rule everything is there by then, and the workbench is the first thing that is drawn. */
const PATIENCE_MS = 200;

const account = loadEarly(requestAccount());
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

function draw(): void {
  createRoot(document.getElementById("root")!).render(
    <StrictMode>
      <PersonalAuthGate account={account}>
        <TabErrorBoundary>
          <MainWindow />
        </TabErrorBoundary>
      </PersonalAuthGate>
    </StrictMode>,
  );
}

const patience = new Promise((resolve) => setTimeout(resolve, PATIENCE_MS));
void Promise.race([patience, Promise.all([account.loading, mainWindow.loading])]).then(draw);
