// The connection statuses of the bots in this window.
import type { BotIdentity, BridgeConnection, BridgeStatus, WeChatStatus } from "@velmora/shared/types/chat-bridges.ts";
import { atom } from "jotai";

/** By bot id. A bot without an entry isn't connected. */
export type BotStatusMap = Record<string, BridgeStatus & BotIdentity>;

export const feishuBotStatusesAtom = atom<BotStatusMap>({});
export const dingTalkBotStatusesAtom = atom<BotStatusMap>({});
/** Only updated while the list of platforms is shown. */
export const weChatStatusAtom = atom<WeChatStatus>({ status: "disconnected" });

const BY_WEIGHT: readonly BridgeConnection[] = ["connected", "error", "connecting"];

/** The platform is connected if at least one bot is. */
export function aggregateBotStatus(statuses: BotStatusMap): BridgeConnection {
  const present = Object.values(statuses).map(({ status }) => status);
  return BY_WEIGHT.find((status) => present.includes(status)) ?? "disconnected";
}
