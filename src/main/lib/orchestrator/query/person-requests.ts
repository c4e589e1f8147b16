// What a person has said in a run: the message that began it, those that joined it, and answers to the agent's
// questions and plans; each with what the agent had said before, since "yes" means nothing by itself.
import type { ContentBlock, SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { PersonRequest } from "@velmora/shared/types/personal-memory.ts";
import { contentTexts } from "@velmora/shared/utils/content-texts.ts";
import { taskText } from "@velmora/shared/utils/task-text.ts";
import { wishForPlan } from "@velmora/shared/utils/tool-results.ts";
import { withoutMarks, withoutQuotes } from "@velmora/shared/utils/user-message.ts";
import { userTextOf } from "../../sessions/transcript-lines.ts";
import type { RunOrder } from "../run-stages/order.ts";

/** `newestFirst` are the messages of the session up to now. */
export function readPersonRequests(
  { uuid: ownUuid, text: ownText }: RunOrder["message"],
  newestFirst: Iterable<SDKMessage>,
): PersonRequest[] {
  const requests: PersonRequest[] = [];
  const results = new Map<string, SDKMessage>();
  let hasOwn = false;
  for (const line of newestFirst) {
    const text = userTextOf(line);
    if (text !== undefined) {
      if (hasOwn) break;
      const isFromProgram = withoutMarks(text) !== text;
      const said = isFromProgram ? "" : withoutQuotes(taskText(text));
      requests.push({ messageId: line.uuid ?? "", text: said, before: "" });
      // A message that is sent again after a failure has no uuid here.
      hasOwn = ownUuid ? line.uuid === ownUuid : text === ownText;
    }
    for (const block of blocksOf(line)) {
      if (block.type === "tool_result") results.set(block.tool_use_id, line);
      const answer = block.type === "tool_use" && !hasOwn && readAnswer(block.name, results.get(block.id));
      if (answer) requests.push({ messageId: line.uuid ?? "", ...answer });
    }
    if (text === undefined && requests.length > 0) requests.at(-1)!.before += `\n${agentTextOf(line)}`;
  }
  return requests;
}

/** Only what these tools return is the person's: the results of any other may come from anywhere. */
function readAnswer(tool: string, result: SDKMessage | undefined): Pick<PersonRequest, "text" | "before"> | undefined {
  if (result?.type !== "user") return undefined;
  if (tool === "AskUserQuestion") {
    const { answers } = (result.tool_use_result ?? {}) as { answers?: object };
    return answers && { before: Object.keys(answers).join("\n"), text: Object.values(answers).join("\n") };
  }
  const wish = tool === "ExitPlanMode" && wishForPlan(resultTextOf(result));
  return wish ? { before: "", text: wish.replace(/^：/, "") } : undefined;
}

const resultTextOf = (line: SDKMessage) =>
  blocksOf(line)
    .flatMap((block) => (block.type === "tool_result" ? contentTexts(block.content ?? []) : []))
    .join("");

function blocksOf(line: SDKMessage): ContentBlock[] {
  const content = line.type === "assistant" || line.type === "user" ? line.message.content : [];
  return Array.isArray(content) ? content : [];
}

/** What the agent says, and why a tool has refused its call. */
function agentTextOf(line: SDKMessage): string {
  if (line.type === "assistant") return contentTexts(line.message.content).join("\n");
  return blocksOf(line)
    .map((block) => (block.type === "tool_result" && block.is_error ? JSON.stringify(block.content) : ""))
    .join("\n");
}
