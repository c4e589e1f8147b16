// Where the personal service is: "personal-config.json" beside the program says it, and under `npm start` the environment
// may say otherwise.
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { parseWithSchema } from "@velmora/shared/utils/schema.ts";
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
  /** An empty variable counts as well. */
  const choose = (name: string, value?: string) => (packaged ? value : (env[name] ?? value));
  const { authPathPrefix, modelPathPrefix } = file;
  return {
    origin: serviceOrigin(choose("VELMORA_PERSONAL_API_URL", file.apiOrigin)!, packaged),
    gateway: choose("VELMORA_PERSONAL_MODEL_GATEWAY", file.modelGateway),
    remoteOrigin: choose("VELMORA_REMOTE_ORIGIN", file.remoteOrigin) || undefined,
    prefixes: { authPathPrefix, modelPathPrefix },
  };
}
