// How the bots are connected, as far as this window knows.
import type { BotIdentity, BridgeConnection, BridgeStatus, WeChatStatus } from "@velmora/shared/types/chat-bridges.ts";
import { atom } from "jotai";

/** By bot id. A bot without an entry isn't connected. */
export type BotStatusMap = Record<string, BridgeStatus & BotIdentity>;

export const feishuBotStatusesAtom = atom<BotStatusMap>({});
export const dingTalkBotStatusesAtom = atom<BotStatusMap>({});
/** Current only while the list of platforms is shown. */
export const weChatStatusAtom = atom<WeChatStatus>({ status: "disconnected" });

const BY_WEIGHT: readonly BridgeConnection[] = ["connected", "error", "connecting"];

/** One bot that works makes the platform work. */
export function aggregateBotStatus(statuses: BotStatusMap): BridgeConnection {
  const present = Object.values(statuses).map(({ status }) => status);
  return BY_WEIGHT.find((status) => present.includes(status)) ?? "disconnected";
}
