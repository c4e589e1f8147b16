// Which tools a chat request offers to the model, and which ones the toolbox lists.
import type { ChatToolInfo, ChatToolMeta } from "@velmora/shared/types/chat.ts";
import type { ProviderToolDefinition } from "@velmora/shared/types/provider-adapter.ts";
import { BUILTIN_TOOLS } from "./builtin-tools.ts";
import { blankValues, getChatToolsConfig, isToolMeta, withHeaders } from "./tool-settings.ts";

interface EnabledTools {
  tools?: ProviderToolDefinition[];
  systemPromptAppend?: string;
}

/** Without `choice`, the stored states are used. */
export function getEnabledTools(
  chosenIds: readonly string[] | undefined,
  { officialCloud }: { officialCloud: boolean },
): EnabledTools {
  const { toolStates, customTools } = getChatToolsConfig();
  const isOn = ({ id }: ChatToolMeta) => (chosenIds ? chosenIds.includes(id) : toolStates[id]?.enabled === true);
  // Leaves out tools with the id of a built-in one, since providers refuse two functions with the same name.
  const isTaken = ({ id }: ChatToolMeta) => BUILTIN_TOOLS.some(({ definition }) => definition.name === id);
  const offered = [
    ...BUILTIN_TOOLS.filter(({ isHosted, meta }) => (isHosted ? officialCloud : isOn(meta))),
    ...customTools
      .filter((meta) => isToolMeta(meta) && isOn(meta) && !isTaken(meta))
      .map((meta) => ({ meta, definition: convertMetaToDefinition(meta) })),
  ];
  const additions = offered.flatMap(({ meta }) => meta.systemPromptAppend || []);
  return {
    ...(offered.length > 0 && { tools: offered.map(({ definition }) => definition) }),
    ...(additions.length > 0 && { systemPromptAppend: additions.join("\n") }),
  };
}

export function convertMetaToDefinition({ id, description, params = [] }: ChatToolMeta): ProviderToolDefinition {
  const properties = params.map(({ name, type, description: about, enum: choices }) => [
    name,
    { type, description: about, ...(choices?.length && { enum: choices }) },
  ]);
  const required = params.filter((param) => param.required).map(({ name }) => name);
  return {
    name: id,
    description,
    parameters: {
      type: "object",
      properties: Object.fromEntries(properties),
      ...(required.length > 0 && { required }),
    },
  };
}

/** For pages. Headers contain keys, so they are sent without their values. */
export function getAllToolInfos(): ChatToolInfo[] {
  const { toolStates, customTools } = getChatToolsConfig();
  const describe = (meta: ChatToolMeta, available: boolean) => ({
    meta: withHeaders(meta, blankValues),
    enabled: toolStates[meta.id]?.enabled === true,
    available,
  });
  return [
    ...BUILTIN_TOOLS.filter(({ isHosted }) => !isHosted).map(({ meta }) => describe(meta, true)),
    ...customTools.filter(isToolMeta).map((meta) => describe(meta, Boolean(meta.httpConfig))),
  ];
}
