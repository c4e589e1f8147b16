// The credential for one chat reply. It is valid for a quarter of an hour, and a reply with many tool calls may take
// longer.
import { releaseModelChannelKey, resolveModelChannelKey } from "../models/model-channel-credentials.ts";

const RENEW_AFTER_MS = 10 * 60_000;

export interface ReplyCredential {
  /** Returns a credential that is valid long enough for the next request. */
  current(): Promise<string>;
  release(): Promise<void>;
}

export async function obtainReplyCredential(channelId: string, conversationId: string): Promise<ReplyCredential> {
  const obtain = async () => ({ since: Date.now(), key: await resolveModelChannelKey(channelId, conversationId) });
  let held = await obtain();
  return {
    async current() {
      if (Date.now() - held.since > RENEW_AFTER_MS) {
        const old = held;
        held = await obtain();
        await releaseModelChannelKey(old.key);
      }
      return held.key;
    },
    release: () => releaseModelChannelKey(held.key),
  };
}
