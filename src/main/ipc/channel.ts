// Requests about model channels.
import { deleteChannel, listChannels, updateChannel } from "../lib/models/channel-manager.ts";
import type { Handlers } from "./handlers.ts";

export const channelHandlers = (): Handlers<"channel:list" | "channel:update" | "channel:delete"> => ({
  "channel:list": () => listChannels(),
  "channel:update": (_from, id, input) => updateChannel(id, input),
  "channel:delete": (_from, id) => deleteChannel(id),
});
