// The main window's tree. What stands behind the sign-in gate is a part of its own, which loads while the account is being
// read.
import type { ReactNode } from "react";
import { PersonalAuthGate, requestAccount } from "../../settings/account/personal-auth-gate.tsx";
import { StartupScreen } from "../../settings/account/startup-screen.tsx";
import { TabErrorBoundary } from "../tabs/tab-error-boundary.tsx";
import { type EarlyPart, loadEarly, useEarlyPart } from "./early-part.ts";

/** As a rule everything is there by then, and the workbench is the first thing that is drawn. */
const PATIENCE_MS = 200;

export async function loadGatedWindow(): Promise<ReactNode> {
  const account = loadEarly(requestAccount());
  const mainWindow = loadEarly(import("./main-window.tsx"));
  const patience = new Promise((resolve) => setTimeout(resolve, PATIENCE_MS));
  await Promise.race([patience, Promise.all([account.loading, mainWindow.loading])]);
  return (
    <PersonalAuthGate account={account}>
      <TabErrorBoundary>
        <MainWindow early={mainWindow} />
      </TabErrorBoundary>
    </PersonalAuthGate>
  );
}

function MainWindow({ early }: { early: EarlyPart<typeof import("./main-window.tsx")> }) {
  const part = useEarlyPart(early);
  return part ? <part.default /> : <StartupScreen />;
}
