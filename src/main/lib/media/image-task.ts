// Finds the task that the pictures of a conversation belong to, and what the person wants to know about them.
import { taskText } from "@velmora/shared/utils/task-text.ts";
import type { Message } from "../agent-loop/agent-loop.ts";
import { isContinuationPrompt } from "../run/continuation-prompts.ts";
import { type ObservationPlace, readCheckpoint } from "./image-checkpoint.ts";

const CONTINUATION_PHRASE = /^(?:继续(?:当前任务|处理|图片分析|刚才的任务)?|重试|continue|retry)[。.!！\s]*$/i;
const ANY_TASK = "描述每张图片中可见的信息；无法确认的细节明确说明。";

/** The index of the message with which the present task began. */
export function findTaskStart(messages: readonly Message[], place: ObservationPlace): number | undefined {
  const newest = findLastIndex(messages, messages.length, isFromPerson);
  if (newest === undefined || !isContinuation(messages[newest]!)) return newest;
  const isUnfinished = readCheckpoint(place, taskQuestion(messages)).pending.length > 0;
  const continued = (message: Message) => isFromPerson(message) && !isContinuation(message);
  return (isUnfinished ? findLastIndex(messages, newest, continued) : undefined) ?? newest;
}

/** The person's own text. */
export function taskQuestion(messages: readonly Message[]): string {
  const isQuestion = (message: Message) =>
    isFromPerson(message) && textOfTask(message) !== "" && !isContinuation(message);
  const message = messages.findLast(isQuestion);
  return message ? textOfTask(message) : ANY_TASK;
}

function findLastIndex(
  messages: readonly Message[],
  before: number,
  matches: (message: Message) => boolean,
): number | undefined {
  const index = messages.slice(0, before).findLastIndex(matches);
  return index < 0 ? undefined : index;
}

/** False for messages with which the program continues a task after an interruption or a compaction. */
function isFromPerson(message: Message): boolean {
  return message.role === "user" && !isContinuationPrompt(textOfTask(message));
}

const isContinuation = (message: Message) => CONTINUATION_PHRASE.test(textOfTask(message));

const textOfTask = (message: Message) => (message.role === "user" ? taskText(message.content) : "");
