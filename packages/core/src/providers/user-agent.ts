// How requests to providers name this program.

/**
 * Set by the core at start, since those who send requests don't know the installation. An agent process learns it from
 * the core.
 */
let storedVersion = "0.0.0";

export const getVelmoraVersion = () => storedVersion;

export function setVelmoraVersion(version: string): void {
  storedVersion = version;
}

export function getVelmoraUserAgent(): string {
  return `VelmoraPersonal/${storedVersion}`;
}

const PROVIDERS_WITH_OWN_USER_AGENT = [
  "kimi-coding",
  "zhipu-coding",
  "zhipu-coding-team",
  "xiaomi-token-plan",
  "qwen-token-plan",
];

/** These providers serve known programs only. */
export function requiresVelmoraUserAgent(provider: string): boolean {
  return PROVIDERS_WITH_OWN_USER_AGENT.includes(provider);
}
