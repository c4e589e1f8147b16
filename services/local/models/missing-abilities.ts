// Lists what the service can't do until the person enters a provider for it, with explanations.
import type { MissingAbilities, ProvidedAbility } from "@velmora/shared/types/personal.ts";
import type { ModelOffer } from "./model-offer.ts";

const NAMES: Record<ProvidedAbility, string> = { voice: "语音转文字", image: "图片生成", video: "视频生成" };

export function explainMissing(ability: ProvidedAbility, modelsFile: string): string {
  return `还没有${NAMES[ability]}服务：请在 ${modelsFile} 中填写 "${ability}"`;
}

/** `prepared` are the abilities for which tests have prepared answers. */
export function listMissingAbilities(
  offer: ModelOffer,
  modelsFile: string,
  prepared: readonly ProvidedAbility[],
): MissingAbilities {
  const missing = (Object.keys(NAMES) as ProvidedAbility[]).filter((one) => !offer[one] && !prepared.includes(one));
  return Object.fromEntries(missing.map((ability) => [ability, explainMissing(ability, modelsFile)]));
}
