// Which addresses in a message are allowed, and how mentions are written as addresses.
import {
  decodePercent,
  hasPercentEscape,
  MENTION_KINDS,
  type MentionKind,
} from "@velmora/shared/utils/mention-tokens.ts";
import { defaultUrlTransform } from "react-markdown";
import { isAbsoluteFilePath, isRelativeFileLink } from "./file-paths.ts";

export function makeMentionUrl(kind: MentionKind, value: string): string {
  return `mention://${kind}/${hasPercentEscape(value) ? value : encodeURIComponent(value)}`;
}

export function parseMentionUrl(url: string): { kind: MentionKind; value: string } | null {
  const match = /^mention:\/\/([a-z_]+)\/(.+)$/s.exec(url);
  const kind = MENTION_KINDS.find((known) => known === match?.[1]);
  return kind ? { kind, value: match![2]! } : null;
}

/**
 * Removes addresses with unsafe schemes. A drive letter, or a file name before a line number, only looks like a scheme.
 */
export function transformMessageUrl(url: string): string {
  if (url.startsWith("mention://")) return url;
  const decoded = decodePercent(url);
  return isAbsoluteFilePath(decoded) || isRelativeFileLink(decoded) ? url : defaultUrlTransform(url);
}
