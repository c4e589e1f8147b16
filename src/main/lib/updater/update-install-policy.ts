// Decides whether this build may install updates. macOS stores permissions by signature, so without a permanent one
// they would be lost with each new version.
import { spawnSync } from "node:child_process";
import { homedir } from "node:os";
import { join } from "node:path";
import { RELEASE_CONFIG } from "./release-config.ts";

export type InstallMode = "automatic" | "manual";

export function detectInstallMode(platform = process.platform, readSignature = askCodesign): InstallMode {
  if (platform !== "darwin") return "automatic";
  const details = readSignature(join(homedir(), "Applications", "Velmora.app"));
  return macSignatureSupportsAutomaticInstall(details, RELEASE_CONFIG.trustedRoots) ? "automatic" : "manual";
}

export function macSignatureSupportsAutomaticInstall(details: string, trustedRoots: readonly string[]): boolean {
  if (details.includes("Signature=adhoc")) return false;
  if (details.includes("Authority=Developer ID Application:")) return true;
  const root = /designated *=>.*certificate root = H"([0-9a-f]{40})"/i.exec(details)?.[1];
  return root !== undefined && trustedRoots.includes(root.toLowerCase());
}

function askCodesign(bundle: string): string {
  const options = { encoding: "utf8", timeout: 10_000 } as const;
  const { stdout, stderr } = spawnSync("/usr/bin/codesign", ["-dvvv", "-r-", bundle], options);
  return `${stdout ?? ""}\n${stderr ?? ""}`;
}
