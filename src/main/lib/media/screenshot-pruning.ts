// Removes all but the latest screenshots and window contents from a model request. An agent that controls windows would
// otherwise fill its context with old ones.
import type { AgentMessage } from "../agent-loop/agent-loop.ts";
import { isScreenshotResult, note } from "./picture-messages.ts";

const KEPT_SCREENSHOTS = 2;
const KEPT_SNAPSHOTS = 2;

const OLD_SCREENSHOT =
  "[较早的电脑截图已从本次请求省略，原图仍在聊天记录中。请以最新快照为准；需要当前界面时调用 ComputerObserve。]";
const OLD_SNAPSHOT =
  "[旧窗口快照已过期，控件树与定位令牌已从本次请求省略；原始结果仍在聊天记录。需要界面内容时重新 ComputerObserve。]";
/** The beginning of the text with a window's contents. */
const SNAPSHOT_HEADER = /^window_id=(?<id>\d+) pid=(?<pid>\d+) elements=\d+\r?\n/;

export function pruneComputerUseScreenshots(messages: AgentMessage[]): AgentMessage[] {
  let screenshots = 0;
  const snapshots = new Map<string, number>();
  let isEarlierTurn = false;
  const fromNewest = messages.toReversed().map((message) => {
    if (message.role === "user") isEarlierTurn = true;
    if (message.role !== "toolResult" || !isScreenshotResult(message)) return message;
    if (message.content.some(({ type }) => type === "image")) screenshots++;
    const content = message.content.map((block) => {
      if (block.type === "image") return screenshots > KEPT_SCREENSHOTS ? note(OLD_SCREENSHOT) : block;
      const header = message.isError ? null : SNAPSHOT_HEADER.exec(block.text);
      if (!header) return block;
      const window = `${header.groups!.pid} ${header.groups!.id}`;
      const count = (snapshots.get(window) ?? 0) + 1;
      snapshots.set(window, count);
      return isEarlierTurn && count > KEPT_SNAPSHOTS ? { ...block, text: header[0] + OLD_SNAPSHOT } : block;
    });
    return content.some((block, index) => block !== message.content[index]) ? { ...message, content } : message;
  });
  return fromNewest.toReversed();
}
