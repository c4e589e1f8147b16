/** The ids of the models that can be used in fast mode, in lower case. */
export const CODEX_FAST_MODE_MODEL_IDS: readonly string[] = [
  "gpt-5.4",
  "gpt-5.5",
  "gpt-5.6-sol",
  "gpt-5.6-terra",
  "gpt-5.6-luna",
];

export function isCodexFastModeSupportedModel(modelId: string | undefined): boolean {
  return modelId !== undefined && CODEX_FAST_MODE_MODEL_IDS.includes(modelId.toLowerCase());
}
