// Laying one environment over another, as the agent's tools need it.

/** Names of which no second spelling may survive: Windows knows only one variable under "Path" and "PATH". */
const CASE_INSENSITIVE_MERGE_KEYS = new Set([
  "path",
  "http_proxy",
  "https_proxy",
  "all_proxy",
  "no_proxy",
  "velmora_cli",
  "claude_code_shell",
  "shell",
  "velmora_windows_shell",
  "velmora_wsl_distro",
]);

type Environment = Record<string, string | undefined>;

/** A new environment in which the later values win. */
export function mergeRuntimeEnv(baseEnv?: Environment, overrideEnv?: Environment): Record<string, string> {
  const replaced = new Set(
    Object.keys(overrideEnv ?? {})
      .map((name) => name.toLowerCase())
      .filter((name) => CASE_INSENSITIVE_MERGE_KEYS.has(name)),
  );
  const merged: Record<string, string> = {};
  for (const [name, value] of Object.entries(baseEnv ?? {})) {
    if (value !== undefined && !replaced.has(name.toLowerCase())) merged[name] = value;
  }
  for (const [name, value] of Object.entries(overrideEnv ?? {})) {
    if (value !== undefined) merged[name] = value;
  }
  return merged;
}
