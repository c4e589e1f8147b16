// Reads the messages that a DingTalk bot gets.
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { parseJsonRecord } from "@velmora/shared/utils/parse-json.ts";
import { textOf } from "./chat-text.ts";

export interface RobotMessage {
  /** Stays the same if the message is delivered again. */
  id: string;
  conversationId: string;
  conversationType: string;
  senderId: string;
  senderNick: string;
  sessionWebhook: string;
  robotCode: string;
  type: string;
  /** Absent for kinds of messages that the bot can't read. */
  content?: { text: string; downloadCodes: string[] };
  /** The message that it quotes. Empty if only its id came, as for cards. */
  quote?: string;
}

type Fields = Record<string, unknown>;

const fieldsOf = (value: unknown): Fields => (isRecord(value) ? value : {});
const downloadCodeOf = (node: Fields) => textOf(node.downloadCode) || textOf(node.pictureDownloadCode);

/** Undefined if it isn't a message. */
export function parseRobotMessage(json: string): RobotMessage | undefined {
  let message: Fields;
  try {
    message = fieldsOf(JSON.parse(json));
  } catch {
    return undefined;
  }
  if (!textOf(message.conversationId)) return undefined;
  return {
    id: textOf(message.msgId),
    conversationId: textOf(message.conversationId),
    conversationType: textOf(message.conversationType),
    senderId: textOf(message.senderId),
    senderNick: textOf(message.senderNick),
    sessionWebhook: textOf(message.sessionWebhook),
    robotCode: textOf(message.robotCode),
    type: textOf(message.msgtype),
    content: readContent(message),
    quote: readQuote(fieldsOf(message.msgtype === "text" ? message.text : message.content)),
  };
}

function readQuote({ isReplyMsg, repliedMsg }: Fields): string | undefined {
  if (!isReplyMsg) return undefined;
  const { content } = fieldsOf(repliedMsg);
  const quoted = typeof content === "string" ? (parseJsonRecord(content) ?? { content }) : fieldsOf(content);
  const wordsOf = (node: Fields) => textOf(node.text) || textOf(node.content);
  const nodes = Array.isArray(quoted.richText) ? quoted.richText.map(fieldsOf) : [];
  return (wordsOf(quoted) || nodes.map(wordsOf).join("")).trim();
}

function readContent({ msgtype, text, content, richText }: Fields): RobotMessage["content"] {
  switch (msgtype) {
    case "text":
      return { text: textOf(fieldsOf(text).content).trim(), downloadCodes: [] };
    case "picture":
      return { text: "", downloadCodes: [downloadCodeOf(fieldsOf(content))].filter(Boolean) };
    case "richText": {
      const list: unknown[] = [fieldsOf(content).richText, fieldsOf(richText).richText].find(Array.isArray) ?? [];
      const nodes = list.map(fieldsOf);
      const pictures = nodes.filter(({ type }) => type === "picture");
      const joined = nodes.map((node) => textOf(node.text)).join("");
      return { text: joined.trim(), downloadCodes: pictures.map(downloadCodeOf).filter(Boolean) };
    }
    default:
      return undefined;
  }
}
