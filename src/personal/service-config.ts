// Finds the address of the personal service. It is in "personal-config.json", and with `npm start` it can be changed by
// environment variables.

import { readFileSync } from "node:fs";
import { join } from "node:path";
import { parseWithSchema } from "@velmora/shared/utils/schema.ts";
import { isLoopback } from "@velmora/shared/utils/service-address.ts";
import * as z from "zod";
import { serviceOrigin } from "./account.ts";
import type { PersonalPathPrefixes } from "./cloud-route.ts";

const fileSchema = z.object({
  apiOrigin: z.string(),
  modelGateway: z.string().optional(),
  remoteOrigin: z.string().optional(),
  authPathPrefix: z.string().optional(),
  modelPathPrefix: z.string().optional(),
});

export interface PersonalServiceConfig {
  origin: string;
  gateway?: string;
  /** The relay for the phone's remote control, if there is one. */
  remoteOrigin?: string;
  prefixes: Partial<PersonalPathPrefixes>;
}

/** `folder` contains the core's entry file. */
export function readServiceConfig(folder: string, packaged: boolean, env = process.env): PersonalServiceConfig {
  const file = parseWithSchema(fileSchema, JSON.parse(readFileSync(join(folder, "personal-config.json"), "utf8")));
  // An installed build without an address has its own service. The start script passes its addresses in variables.
  const hasOwnService = packaged && file.apiOrigin === "";
  /** An empty variable counts too. */
  const choose = (name: string, value?: string) => (packaged && !hasOwnService ? value : (env[name] ?? value));
  const origin = serviceOrigin(choose("VELMORA_PERSONAL_API_URL", file.apiOrigin)!, packaged && !hasOwnService);
  if (hasOwnService && !isLoopback(new URL(origin))) throw new Error("本机服务必须使用本机地址");
  const { authPathPrefix, modelPathPrefix } = file;
  return {
    origin,
    gateway: packaged ? file.modelGateway : choose("VELMORA_PERSONAL_MODEL_GATEWAY", file.modelGateway),
    remoteOrigin: choose("VELMORA_REMOTE_ORIGIN", file.remoteOrigin) || undefined,
    prefixes: { authPathPrefix, modelPathPrefix },
  };
}
