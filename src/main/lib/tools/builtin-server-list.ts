// Lists the built-in servers for the pages of a workspace.
import type { ComputerUseStatus } from "@velmora/shared/types/computer-use.ts";
import type { ProvidedAbility } from "@velmora/shared/types/personal.ts";
import type { BuiltinMcpServerView } from "@velmora/shared/types/workspace.ts";
import { getModelAccount } from "../models/model-account.ts";
import { BUILTIN_MCP_SERVERS, type BuiltinMcpServerDefinition } from "./builtin-server-catalog.ts";
import { isBuiltinMcpDefaultDisabled, isBuiltinMcpUserEnabled } from "./builtin-server-switches.ts";

/** The servers that need something from the personal service. */
const ABILITIES: Partial<Record<string, ProvidedAbility>> = { "velmora-image": "image", "velmora-video": "video" };

export interface BuiltinMcpPlace {
  workspaceSlug?: string;
  builtinMcpOverrides?: Readonly<Record<string, boolean>>;
  computerUse: ComputerUseStatus;
}

export function listBuiltinMcpServers(place: BuiltinMcpPlace): BuiltinMcpServerView[] {
  return BUILTIN_MCP_SERVERS.map((server) => ({
    ...server,
    ...resolveAvailability(server, place),
  }));
}

export function resolveAvailability(
  { id }: Pick<BuiltinMcpServerDefinition, "id">,
  { workspaceSlug, builtinMcpOverrides, computerUse }: BuiltinMcpPlace,
): Pick<BuiltinMcpServerView, "enabled" | "available" | "availabilityReason"> {
  if (!isBuiltinMcpUserEnabled(id, builtinMcpOverrides)) {
    const availabilityReason = isBuiltinMcpDefaultDisabled(id) ? "默认关闭，可手动开启" : "已手动关闭";
    return { enabled: false, available: false, availabilityReason };
  }
  if (id === "collaboration" && !workspaceSlug) {
    return { enabled: true, available: false, availabilityReason: "需要先选择项目" };
  }
  if (id === "computer-use") {
    const { available, reason } = computerUse;
    return { enabled: true, available, ...(reason && { availabilityReason: reason }) };
  }
  const ability = ABILITIES[id];
  const availabilityReason = ability && getModelAccount()?.missingAbilities()[ability];
  return { enabled: true, available: !availabilityReason, ...(availabilityReason && { availabilityReason }) };
}
