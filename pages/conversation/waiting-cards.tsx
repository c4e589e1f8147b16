// What the agent asks of the person, between the messages and the composer.
import { useAtomValue } from "jotai";
import {
  pendingAskUserRequestsAtom,
  pendingPermissionRequestsAtom,
  pendingPlanApprovalsAtom,
} from "../shell/state/requests.ts";
import { Button } from "../ui/button.tsx";

export function WaitingCards({ sessionId }: { sessionId: string }) {
  const [question] = useAtomValue(pendingAskUserRequestsAtom).get(sessionId) ?? [];
  const [permission] = useAtomValue(pendingPermissionRequestsAtom).get(sessionId) ?? [];
  const [plan] = useAtomValue(pendingPlanApprovalsAtom).get(sessionId) ?? [];
  return (
    <div className="flex flex-wrap gap-2 px-6 pb-3">
      {question?.questions.map(({ question: text, options = [] }) =>
        options.map(({ label }) => (
          <Button
            key={label}
            variant="outline"
            title={text}
            onClick={() =>
              void pageBridge.respondAskUser({ requestId: question.requestId, answers: { [text]: label } })
            }
          >
            {label}
          </Button>
        )),
      )}
      {permission &&
        (["allow", "deny"] as const).map((behavior) => (
          <Button
            key={behavior}
            variant="outline"
            title={permission.description}
            onClick={() =>
              void pageBridge.respondPermission({ requestId: permission.requestId, behavior, alwaysAllow: false })
            }
          >
            {behavior === "allow" ? "允许" : "拒绝"}
          </Button>
        ))}
      {plan &&
        (["approve_bypass", "deny"] as const).map((action) => (
          <Button
            key={action}
            variant="outline"
            onClick={() => void pageBridge.respondExitPlanMode({ requestId: plan.requestId, action })}
          >
            {action === "deny" ? "拒绝" : "执行计划"}
          </Button>
        ))}
    </div>
  );
}
