// How requests to providers name this program.

/** Set by the core when it starts. Agent processes get it from the core. */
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

/** These providers only answer requests of programs that they know. */
export function requiresVelmoraUserAgent(provider: string): boolean {
  return PROVIDERS_WITH_OWN_USER_AGENT.includes(provider);
}
