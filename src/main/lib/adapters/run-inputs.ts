// The four places where limits, instructions and media take part in a run: its guard, extensions of the agent loop, layers
// around each model request, and a step before a prompt is placed.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { AgentQueryInput } from "../run/agent-adapter.ts";
import { appendOutputFormatInstruction } from "../run/output-format.ts";
import { type AgentRuntimeGuard, createAgentRuntimeGuard } from "../run/run-guard.ts";
import type { ExtensionFactory, StreamFn } from "./agent-loop.ts";
import { ProjectInstructionScopeController } from "./instruction-scope.ts";

export interface RunInputs {
  guard: AgentRuntimeGuard;
  /** They may only register things: the loader calls them again whenever it looks for new skills. */
  extensionFactories: ExtensionFactory[];
  /** From the provider outwards. */
  streamLayers: ((inner: StreamFn) => StreamFn)[];
  /** The prompt with its media in place. */
  prepareMedia(prompt: string): Promise<string>;
  /** The prompt with the format that its final answer must have. */
  appendOutputFormat(prompt: string): string;
}

export interface RunInputsContext {
  query: AgentQueryInput;
  /** Shows a message of the run. */
  report(message: SDKMessage): void;
  /** The credential of the latest model request. */
  currentApiKey(): string | undefined;
}

export function createRunInputs({ query }: RunInputsContext): RunInputs {
  return {
    guard: createAgentRuntimeGuard(query),
    extensionFactories: createExtensions(query),
    streamLayers: [],
    prepareMedia: async (prompt) => prompt,
    appendOutputFormat: (prompt) => appendOutputFormatInstruction(prompt, query.outputFormat),
  };
}

function createExtensions({ projectInstructionScope, cwd = process.cwd() }: AgentQueryInput): ExtensionFactory[] {
  if (!projectInstructionScope) return [];
  return [new ProjectInstructionScopeController({ ...projectInstructionScope, cwd }).createExtension()];
}
