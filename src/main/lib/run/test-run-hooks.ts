// The calls of a run to features that do nothing. A test puts in those that it is about.
import type { RunHooks } from "./run-needs.ts";
import { createTeamEdition } from "./team-edition.ts";

export function createQuietHooks(): RunHooks {
  return {
    specialists: {
      getSpecialistMcpServers: () => ({}),
      isSpecialistToolAllowed: () => false,
      previewSpecialistWrite: refuse,
      previewSkillLibraryWrite: refuse,
    },
    delegation: {
      startMentionedSpecialist: refuse,
      buildMentionedSpecialistsPrompt: () => "",
      tellSpecialistReplies: () => "",
      resumePendingDelegation: async () => {},
      resumePendingDelegations: async () => {},
    },
    bots: {
      ensureSessionMirror() {},
      renameSessionMirror() {},
      startSessionMirrorRun: async () => {},
      stopSessionMirrorRun() {},
      removeChatBindings() {},
    },
    teams: createTeamEdition(),
    deleteProjectAutomations() {},
    controlSessionWorkflows: async () => ({ controlled: false, childSessionIds: [] }),
    controlWorkflowOfStep: async () => false,
    cancelWorkflowForChild: async () => false,
    cancelBrowserSession() {},
    hideComputerUseOverlay() {},
    personalMemoryTurn: async () => undefined,
  };
}

async function refuse(): Promise<never> {
  throw new Error("The test has no such feature");
}
