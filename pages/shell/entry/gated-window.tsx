// The root component of the main window. The part behind the sign-in page is loaded in parallel with the account. Until
// both are ready, the start-up screen of the HTML document is shown.
import type { ReactNode } from "react";
import { PersonalAuthGate, requestAccount } from "../../settings/account/personal-auth-gate.tsx";
import { TabErrorBoundary } from "../../ui/tab-error-boundary.tsx";
import { type EarlyPart, loadEarly, useEarlyPart } from "./early-part.ts";

export async function loadGatedWindow(): Promise<ReactNode> {
  const asking = requestAccount();
  const mainWindow = loadEarly(import("./main-window.tsx"));
  showAccountStep();
  const account = await asking;
  if (account.snapshot?.user) await mainWindow.loading;
  return (
    <PersonalAuthGate first={account}>
      <TabErrorBoundary>
        <MainWindow early={mainWindow} />
      </TabErrorBoundary>
    </PersonalAuthGate>
  );
}

/** While the program is starting, the core shows its progress in this element. */
function showAccountStep(): void {
  if (document.documentElement.dataset.startupStage) return;
  document.getElementById("startup-detail")?.replaceChildren("正在确认账号信息，请稍候…");
}

function MainWindow({ early }: { early: EarlyPart<typeof import("./main-window.tsx")> }) {
  const part = useEarlyPart(early);
  return part && <part.default />;
}
