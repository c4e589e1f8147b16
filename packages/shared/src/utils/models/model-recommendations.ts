// The models that the picker recommends, in the order in which it lists them.

export interface ModelRecommendation {
  label: string;
  description: string;
  /** Shown beside the model; may be empty. */
  trigger: string;
  expensive: boolean;
}

export const RECOMMENDED_MODEL_ID = "gpt-6.2-sol";

const ADVANCED: ModelRecommendation = {
  label: "高阶选择",
  description: "能力强大，建议用于复杂分析、编程等高难度任务",
  trigger: "价格较高",
  expensive: true,
};

/** By exact model id. */
export const recommendations: ReadonlyMap<string, ModelRecommendation> = new Map([
  [RECOMMENDED_MODEL_ID, { label: "默认推荐", description: "日常工作首选", trigger: "推荐", expensive: false }],
  [
    "deepseek-v4.1-flash",
    { label: "国产推荐", description: "速度快、能力强、国产、性价比最高", trigger: "", expensive: false },
  ],
  ["claude-opus-5-5", ADVANCED],
  ["claude-opus-5-5-anthropic", ADVANCED],
]);

export function getModelRecommendation(modelId?: string): ModelRecommendation | undefined {
  return recommendations.get(modelId ?? "");
}

export function listRecommendedModels<Model extends { id: string }>(models: readonly Model[]): Model[] {
  return [...recommendations.keys()].flatMap((id) => models.find((model) => model.id === id) ?? []);
}
