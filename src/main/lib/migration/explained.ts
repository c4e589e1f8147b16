import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { withAgentDataScope } from "../storage/config-paths.ts";
import { explainLackOfRoom } from "../storage/write-failure.ts";

/** Puts errors of the system and of zlib into a Chinese sentence, since pages show nothing else. */
export async function explained<Result>(what: string, operation: () => Promise<Result>): Promise<Result> {
  try {
    return await withAgentDataScope(operation);
  } catch (cause) {
    console.error(`[数据迁移] ${what}:`, cause);
    const message = explainLackOfRoom(cause) ?? errorMessage(cause);
    if (/^\p{Script=Han}/u.test(message)) throw new Error(message, { cause });
    throw new Error(`${what}：${message === "fetch failed" ? "连不上个人服务，请稍后再试" : message}`, { cause });
  }
}
