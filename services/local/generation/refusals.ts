// Says why a provider has refused a picture or a video, and whether trying again helps.
import { type Answer, type Judgement, judgeRefusal, sentenceIn } from "../models/provider-refusals.ts";

const MAX_SAID_LENGTH = 800;
const MODERATION = /moderation|content[_ ]policy|safety[_ ]system/i;

export const tellsOfModeration = (said: string): boolean => MODERATION.test(said);

const SENTENCES: Record<Judgement["cause"], (judgement: Judgement, keyPlace: string) => string> = {
  busy: ({ seconds }) => `现在请求太多，${seconds ? `${seconds} 秒后` : "过一会儿"}可以再试`,
  "used-up": ({ until }) => `的用量暂时用完了，${until ? `${until} 恢复` : "过一段时间会恢复"}，在那之前再试也没有用`,
  "no-money": () => "的余额已用完，在那里充值后才能再试",
  key: (_, keyPlace) => `没有接受密钥，请检查 ${keyPlace}，改好后再试`,
  content: () => "的内容审核拒绝了请求，原样再试也没有用，可以换个说法",
  "too-long": () => "认为描述太长，缩短后再试",
};

/** `keyPlace` is where the person has entered the key. */
export function explainRefusal(host: string, answer: Answer, keyPlace: string) {
  const { status, said } = answer;
  const judgement: Judgement | undefined = tellsOfModeration(said) ? { cause: "content" } : judgeRefusal(answer);
  const words = quoteProvider(said);
  const explain = () => {
    if (judgement) return SENTENCES[judgement.cause](judgement, keyPlace);
    if (status === 403) return `不允许这个请求，请检查 ${keyPlace}，改好后再试`;
    return status < 500 ? "没有接受这个请求，原样再试也没有用" : `出了故障（${status}），过一会儿可以再试`;
  };
  return {
    message: `${host} ${explain()}。${words && `它的说明：${words}`}`,
    isModeration: judgement?.cause === "content",
  };
}

/** The provider's own sentence. A web page, as proxies send it, has none. */
export function quoteProvider(said: string): string {
  return (sentenceIn(said) ?? (said.trimStart().startsWith("<") ? "" : said)).slice(0, MAX_SAID_LENGTH);
}
