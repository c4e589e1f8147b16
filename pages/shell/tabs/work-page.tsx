import { loadEarly, useEarlyPart } from "../entry/early-part.ts";

const agentView = loadEarly(import("../../conversation/agent-view.tsx"));

/** The page of a work. Everybody sees it first, so it is loaded together with the frame. */
export function WorkPage(props: { sessionId: string }) {
  const view = useEarlyPart(agentView);
  return view && <view.AgentView {...props} />;
}
