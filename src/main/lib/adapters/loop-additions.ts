// The four places where limits, instructions and media take part in a run: its guard, extensions of the agent loop,
// layers around each model request, and a step before a prompt is placed.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { scanContent } from "@velmora/shared/utils/content-scan.ts";
import type { AgentLoop, ExtensionFactory, StreamFn } from "../agent-loop/agent-loop.ts";
import { pruneComputerUseScreenshots } from "../media/screenshot-pruning.ts";
import { listAttachedMedia, syncAttachedMedia } from "../media/session-media.ts";
import type { AgentQuery } from "../run/agent-adapter.ts";
import { appendOutputFormatInstruction } from "../run/output-format.ts";
import { createRunGuard, type RunGuard } from "../run/run-guard.ts";
import { ProjectInstructionScopeController } from "./context/instruction-scope.ts";
import { seenPicturesExtension } from "./context/seen-pictures.ts";
import { contentCompactionExtension } from "./context/write-compaction.ts";
import { withContentProtection } from "./requests/content-protection.ts";
import { type MediaStreamContext, withMediaLinks } from "./requests/media-stream.ts";
import { awayFilesExtension } from "./tools/away-files.ts";
import { unknownToolExtension } from "./tools/unknown-tool.ts";

export interface LoopAdditions {
  guard: RunGuard;
  /** They may only register things, because the loader calls them again whenever it looks for new skills. */
  extensionFactories: ExtensionFactory[];
  /** The layers around the provider's own stream function. */
  wrapStream(inner: StreamFn, loop: Pick<AgentLoop, "createAssistantMessageEventStream">): StreamFn;
  /** Uploads the pictures that the prompt attaches, and returns the prompt with their links. */
  prepareMedia(prompt: string): Promise<string>;
  /** The prompt with the format that its final answer must have. */
  appendOutputFormat(prompt: string): string;
}

export interface LoopAdditionsContext {
  query: AgentQuery;
  /** Shows a message of the run. */
  report(message: SDKMessage): void;
  /** The credential of the latest model request. */
  currentApiKey(): string | undefined;
  /** The way that the run's own requests take. */
  fetch: typeof fetch;
}

export function createLoopAdditions(context: LoopAdditionsContext): LoopAdditions {
  const { query } = context;
  const { officialModelLimits, cwd = process.cwd(), additionalDirectories = [], projectInstructionScope } = query;
  const roots = [cwd, ...additionalDirectories];
  const policy = officialModelLimits?.contentPolicy;
  const media = createMediaContext(context);
  const scope = projectInstructionScope && new ProjectInstructionScopeController({ ...projectInstructionScope, cwd });
  return {
    guard: createRunGuard(query),
    extensionFactories: [
      screenshotExtension,
      unknownToolExtension,
      awayFilesExtension(cwd, query.awaitFolder),
      ...(policy ? [contentCompactionExtension(roots)] : []),
      ...(media ? [seenPicturesExtension(media)] : []),
      ...(scope ? [scope.createExtension()] : []),
    ],
    wrapStream(inner, { createAssistantMessageEventStream }) {
      const linked = media ? withMediaLinks(inner, media, createAssistantMessageEventStream) : inner;
      // Content protection is the outer layer, so that the pictures of a refused request are not uploaded.
      return policy ? withContentProtection(linked, policy) : linked;
    },
    async prepareMedia(prompt) {
      if (!media || listAttachedMedia(prompt).length === 0) return prompt;
      // The request with this prompt will be refused, so its pictures must not be uploaded.
      if (policy && scanContent(prompt, policy).total > 0) return prompt;
      // Renews the credential, since that of the latest request may have expired by now.
      await query.freshOfficialApiKey?.();
      return syncAttachedMedia(media, prompt, roots);
    },
    appendOutputFormat: (prompt) => appendOutputFormatInstruction(prompt, query.outputFormat),
  };
}

const screenshotExtension: ExtensionFactory = (api) => {
  api.on("context_with_system", ({ messages }) => ({ messages: pruneComputerUseScreenshots(messages) }));
};

/** Only official channels have a media service beside them. Other models get their pictures as bytes. */
function createMediaContext(context: LoopAdditionsContext): MediaStreamContext | undefined {
  const { sessionId, baseUrl, mediaDataDir, officialModelLimits, httpIdleTimeoutMs } = context.query;
  if (!officialModelLimits || !baseUrl) return undefined;
  return {
    baseUrl,
    get apiKey() {
      return context.currentApiKey() ?? "";
    },
    sessionId,
    dataDir: mediaDataDir,
    fetchImpl: context.fetch,
    answersLate: httpIdleTimeoutMs === 0,
    onImageProgress: (progress) => context.report({ type: "system", subtype: "image_analysis_progress", ...progress }),
  };
}
