/** Removes providers' keys and addresses from the environment, since agents must use the models of the account. */
export function removeProviderVariables(env: NodeJS.ProcessEnv = process.env): void {
  for (const name of Object.keys(env)) if (name.startsWith("ANTHROPIC_")) delete env[name];
}
