/** Keys and addresses of a provider in the person's environment must not reach agents, who use the account's models. */
export function removeProviderVariables(env: NodeJS.ProcessEnv = process.env): void {
  for (const name of Object.keys(env)) if (name.startsWith("ANTHROPIC_")) delete env[name];
}
