import type { OrchestratorNeeds } from "../run-stages/order.ts";

/** Asks before a web page gets files of the person. Any answer but a yes counts as a no. */
export async function confirmUpload(
  { permissions, events }: Pick<OrchestratorNeeds, "permissions" | "events">,
  sessionId: string,
  question: string,
  signal?: AbortSignal,
): Promise<boolean> {
  const options = { signal, title: question, displayName: "上传文件" };
  const { behavior } = await permissions.requestSingleApproval(sessionId, "BrowserUpload", {}, options, (request) =>
    events.tell(sessionId, { type: "permission_request", request }),
  );
  return behavior === "allow";
}
