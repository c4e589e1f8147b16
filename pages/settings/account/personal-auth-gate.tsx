import type { PersonalAccountSnapshot } from "@velmora/shared/types/personal.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { type ReactNode, useState } from "react";
import { type EarlyPart, useEarlyPart } from "../../shell/entry/early-part.ts";
import { SignInScreen } from "./sign-in-screen.tsx";
import { StartupNotice } from "./startup-notice.tsx";
import { StartupScreen } from "./startup-screen.tsx";

export interface AccountAnswer {
  snapshot: PersonalAccountSnapshot | null;
  problem: string;
}

export interface PersonalAuthGateProps {
  /** Asked for from the page's first moment on. */
  account: EarlyPart<AccountAnswer>;
  children: ReactNode;
}

/** Shows the workbench to whoever is signed in, and the sign-in page to everybody else. */
export function PersonalAuthGate({ account, children }: PersonalAuthGateProps) {
  const first = useEarlyPart(account);
  const [later, setLater] = useState<AccountAnswer>();
  const answer = later ?? first;

  if (!answer) return <StartupScreen />;
  const { snapshot, problem } = answer;
  if (snapshot?.user) {
    return (
      <>
        {children}
        {problem && <StartupNotice text={problem} />}
      </>
    );
  }
  const retry = async () => setLater(await requestAccount());
  return <SignInScreen isReady={snapshot !== null} problem={problem} onRetry={retry} />;
}

export async function requestAccount(): Promise<AccountAnswer> {
  try {
    const reply = await personalAPI.request({ action: "snapshot" });
    if (!reply.ok || !reply.snapshot) {
      return { snapshot: null, problem: (!reply.ok && reply.error) || "读取账号失败" };
    }
    const { snapshot } = reply;
    const { notice = "", user } = snapshot;
    const offline = user ? "暂时无法连接个人服务，请检查网络。" : "暂时无法连接登录服务，请检查网络后重新登录。";
    const problem = notice === "fetch failed" ? offline : notice;
    return { snapshot, problem };
  } catch (error) {
    return { snapshot: null, problem: errorMessage(error, "读取账号失败") };
  }
}
