// Names that a person's own MCP servers can't have.

/** Ids and names of the built-in servers, the team edition's included. The core drops an entry that has one. */
export const RESERVED_BUILTIN_KEYS: ReadonlySet<string> = new Set([
  "velmora-cloud",
  "velmora_cloud",
  "automation",
  "collaboration",
  "velmora-video",
  "velmora_video",
  "velmora-image",
  "velmora_image",
  "computer-use",
  "computer_use",
]);

/** An entry of this name may stand in a file, but is never connected and never listed. */
export const HIDDEN_MCP_SERVER_NAME = "zodev-arere";
