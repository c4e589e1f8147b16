// Recognises the error of a provider that was handed another model's thinking: it follows a change of the model in the
// middle of a conversation.

export const THINKING_SIGNATURE_ERROR_CODE = "thinking_signature_invalid";
export const THINKING_SIGNATURE_ERROR_TITLE = "思考内容无法继续";
export const THINKING_SIGNATURE_ERROR_MESSAGE =
  "这个错误通常是因为中途切换了模型，不同模型的思考标签不互认。可以先切回原来的模型再重试；如果这是很早之前的工作，也可以新建一项工作，引用它继续。";

const PATTERNS = [
  /invalid\s+signature[\s\S]{0,240}thinking\s+block/i,
  /thinking\s+block[\s\S]{0,240}invalid\s+signature/i,
  /\bsignature\s*:\s*field\s+required/i,
];

export function isThinkingSignatureError(...texts: (string | null | undefined)[]): boolean {
  const joined = texts.filter(Boolean).join("\n").replaceAll("`", "");
  return PATTERNS.some((pattern) => pattern.test(joined));
}
