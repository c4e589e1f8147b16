import { loadEarly, useEarlyPart } from "../entry/early-part.ts";
import { RailToggle } from "../rail/rail-toggle.tsx";

const agentView = loadEarly(import("../../conversation/agent-view.tsx"));

/** The page of a session. It is the first page that is shown, so it is loaded together with the frame. */
export function SessionPage({ sessionId }: { sessionId: string }) {
  const view = useEarlyPart(agentView);
  return view && <view.AgentView sessionId={sessionId} railToggle={<RailToggle text="项目资料" />} />;
}
