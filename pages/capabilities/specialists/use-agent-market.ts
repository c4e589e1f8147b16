// Provides the specialists and the skill library, and reloads them after changes. A change resolves after the lists
// were updated, and rejects if the core refuses it.
import type { CreateAgentPersonaInput, UpdateAgentPersonaInput } from "@velmora/shared/types/specialist.ts";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import { withCatalogTexts } from "../../rules/skill-texts.ts";
import { useLiveLoad } from "../../state/use-load.ts";

export function useAgentMarket() {
  const { data, failure, reload } = useLiveLoad(loadAgentsAndLibrary);
  const { agentMarket } = pageBridge;
  return {
    /** The main agent comes first. */
    agents: data?.agents ?? [],
    library: data?.library ?? [],
    /** Only true until the first load has finished. */
    loading: !data && !failure,
    error: failure ? getIpcErrorMessage(failure, "请稍后再试") : undefined,
    createAgent: (input: CreateAgentPersonaInput) => agentMarket.createAgent(input).then(reload),
    updateAgent: (id: string, updates: UpdateAgentPersonaInput["updates"]) =>
      agentMarket.updateAgent(id, updates).then(reload),
    deleteAgent: (id: string) => agentMarket.deleteAgent(id).then(reload),
  };
}

async function loadAgentsAndLibrary() {
  const [agents, library] = await Promise.all([
    pageBridge.agentMarket.listAgents(),
    pageBridge.agentMarket.listLibrary(),
  ]);
  return { agents, library: library.map((skill) => withCatalogTexts(skill)) };
}
