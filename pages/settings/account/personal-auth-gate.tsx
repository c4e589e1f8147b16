import type { PersonalAccountSnapshot } from "@velmora/shared/types/personal.ts";
import { type ReactNode, useCallback, useEffect, useState } from "react";
import { SignInScreen } from "./sign-in-screen.tsx";
import { StartupScreen } from "./startup-screen.tsx";

/** Shows the workbench to whoever is signed in, and the sign-in page to everybody else. */
export function PersonalAuthGate({ children }: { children: ReactNode }) {
  const [snapshot, setSnapshot] = useState<PersonalAccountSnapshot | null>(null);
  const [problem, setProblem] = useState("");

  const readAccount = useCallback(async () => {
    const result = await requestSnapshot();
    setSnapshot(result.snapshot);
    setProblem(result.problem);
  }, []);
  useEffect(() => void readAccount(), [readAccount]);

  if (snapshot?.user) return children;
  if (!snapshot && !problem) return <StartupScreen />;
  return <SignInScreen isReady={snapshot !== null} problem={problem} onRetry={readAccount} />;
}

async function requestSnapshot(): Promise<{ snapshot: PersonalAccountSnapshot | null; problem: string }> {
  try {
    const reply = await personalAPI.request({ action: "snapshot" });
    if (!reply.ok || !reply.snapshot) {
      return { snapshot: null, problem: (!reply.ok && reply.error) || "读取账号失败" };
    }
    const { snapshot } = reply;
    const notice = snapshot.user ? "" : (snapshot.notice ?? "");
    const problem = notice === "fetch failed" ? "暂时无法连接登录服务，请检查网络后重新登录。" : notice;
    return { snapshot, problem };
  } catch (error) {
    return { snapshot: null, problem: error instanceof Error ? error.message : "读取账号失败" };
  }
}
