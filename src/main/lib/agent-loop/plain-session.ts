// A session of the agent loop that uses only what it is given. The library would otherwise look for more in its own
// folders.
import type { AgentLoop, AgentSession, ResourceLoader } from "./agent-loop.ts";

type SessionOptions = NonNullable<Parameters<AgentLoop["createAgentSession"]>[0]>;
type LoaderOptions = ConstructorParameters<AgentLoop["DefaultResourceLoader"]>[0];

export interface PlainSessionOptions
  extends Pick<LoaderOptions, "cwd" | "agentDir" | "settingsManager">,
    Pick<SessionOptions, "modelRuntime" | "sessionManager" | "model" | "thinkingLevel" | "customTools"> {
  /** Extensions, prompts and skills. */
  resources: Omit<LoaderOptions, "cwd" | "agentDir" | "settingsManager">;
}

export async function createPlainSession(
  loop: Pick<AgentLoop, "DefaultResourceLoader" | "createAgentSession">,
  { resources, ...options }: PlainSessionOptions,
): Promise<{ session: AgentSession; loader: ResourceLoader }> {
  const { cwd, agentDir, settingsManager } = options;
  const loader = new loop.DefaultResourceLoader({
    cwd,
    agentDir,
    settingsManager,
    noContextFiles: true,
    noExtensions: true,
    noSkills: true,
    noPromptTemplates: true,
    noThemes: true,
    ...resources,
  });
  await loader.reload();
  const { session } = await loop.createAgentSession({ ...options, resourceLoader: loader, noTools: "builtin" });
  await session.bindExtensions({});
  return { session, loader };
}
