// Where the personal service is: "personal-config.json" beside the program says it, and under `npm start` the environment
// may say otherwise.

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
  /** Of the phone remote control; absent when there is none. */
  remoteOrigin?: string;
  prefixes: Partial<PersonalPathPrefixes>;
}

/** `folder` is that of the core's main script. */
export function readServiceConfig(folder: string, packaged: boolean, env = process.env): PersonalServiceConfig {
  const file = parseWithSchema(fileSchema, JSON.parse(readFileSync(join(folder, "personal-config.json"), "utf8")));
  // An installed build that names no service has its own, whose addresses its start script hands over.
  const hasOwnService = packaged && file.apiOrigin === "";
  /** An empty variable counts as well. */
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
