import { loadEarly, useEarlyPart } from "../entry/early-part.ts";

const agentView = loadEarly(import("../../conversation/agent-view.tsx"));

/** What everybody sees first. It loads together with the frame. */
export function WorkPage(props: { sessionId: string }) {
  const view = useEarlyPart(agentView);
  return view && <view.AgentView {...props} />;
}
