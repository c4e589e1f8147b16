// Which messages of a group are meant for the bot.
import { normalizeOpenId } from "@velmora/shared/utils/bot-rules.ts";

export interface GroupMessageFacts {
  /** The group was created for this sender, to show a session. */
  isSessionMirrorGroup: boolean;
  isBotMentioned: boolean;
  groupInfo?: { userCount?: number; members: readonly { openId: string }[] };
  senderOpenId: string;
  botOpenId?: string;
  binding?: { userId: string };
}

export interface GroupMessageAccess {
  accepted: boolean;
  reason: "session-mirror" | "bot-mentioned" | "single-user-group" | "needs-mention";
}

export function resolveGroupMessageAccess(facts: GroupMessageFacts): GroupMessageAccess {
  if (facts.isSessionMirrorGroup) return { accepted: true, reason: "session-mirror" };
  if (facts.isBotMentioned) return { accepted: true, reason: "bot-mentioned" };
  if (isSingleUserGroupForSender(facts)) return { accepted: true, reason: "single-user-group" };
  return { accepted: false, reason: "needs-mention" };
}

function isSingleUserGroupForSender({ binding, groupInfo, senderOpenId, botOpenId }: GroupMessageFacts): boolean {
  const boundUser = normalizeOpenId(binding?.userId);
  if (!groupInfo || (boundUser && boundUser !== senderOpenId)) return false;
  if (groupInfo.userCount !== undefined) return groupInfo.userCount === 1;
  const people = groupInfo.members.filter(({ openId }) => openId !== botOpenId);
  return people.length === 1 && people[0]!.openId === senderOpenId;
}
