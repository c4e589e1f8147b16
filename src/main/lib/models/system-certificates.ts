// The certificates that the system trusts. In many offices a gateway opens encrypted connections and signs them anew, with a
// root that only the system's list has.
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { isUntrusted } from "./network-failure.ts";

const LIMIT_MS = 60_000;

let reading: Promise<boolean> | undefined;
let isKnown = false;

/** Opens a connection. If its certificate is unknown, learns the system's list, and tries once more. */
export async function withSystemTrust<Result>(connect: () => Promise<Result>): Promise<Result> {
  const wasKnown = isKnown;
  try {
    return await connect();
  } catch (error) {
    if (wasKnown || !isUntrusted(error)) throw error;
    reading ??= trustSystem();
    if (!(await reading)) throw error;
    return connect();
  }
}

/** A process of its own reads the list: on some Macs that takes half a minute, or ends the process. */
async function trustSystem(): Promise<boolean> {
  const script = "JSON.stringify(require('node:tls').getCACertificates('system'))";
  try {
    const { execFile } = await import("node:child_process");
    const { promisify } = await import("node:util");
    const { getCACertificates, setDefaultCACertificates } = await import("node:tls");
    const options = { maxBuffer: 2 ** 26, timeout: LIMIT_MS, windowsHide: true };
    const { stdout } = await promisify(execFile)(process.execPath, ["-p", script], options);
    setDefaultCACertificates([...getCACertificates("default"), ...JSON.parse(stdout)]);
    isKnown = true;
    return true;
  } catch (error) {
    console.error("[网络] 无法读取系统信任的证书:", errorMessage(error));
    return false;
  }
}
