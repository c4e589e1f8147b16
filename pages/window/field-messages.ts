// What a form says of a field that can't be sent. The browser's own messages are in the language of the system.

/** The name of the attribute that says what a field with a `pattern` expects. */
export const PATTERN_HINT = "data-pattern-hint";

export function explainFieldsInChinese(): void {
  // These events don't bubble, so they are caught on their way to the field.
  document.addEventListener("invalid", ({ target }) => isField(target) && explain(target), true);
  // Otherwise, the browser would go on treating the message as an error.
  document.addEventListener("input", ({ target }) => isField(target) && target.setCustomValidity(""), true);
  // A field that a button has filled in sends no such event. So the messages also go before a form is sent again.
  document.addEventListener("click", ({ target }) => forgetMessages(target as Element), true);
}

const isField = (target: EventTarget | null): target is HTMLInputElement =>
  target instanceof Element && "setCustomValidity" in target;

function forgetMessages(clicked: Element): void {
  for (const field of clicked.closest("button")?.form?.elements ?? []) {
    if (isField(field)) field.setCustomValidity("");
  }
}

function explain(field: HTMLInputElement): void {
  const { validity, minLength, type, min, max } = field;
  if (validity.valueMissing) field.setCustomValidity("请填写这一项。");
  else if (validity.tooShort) field.setCustomValidity(`至少需要 ${minLength} 个字符。`);
  else if (validity.typeMismatch) {
    const [what, example] = type === "url" ? ["网址", "https://example.com"] : ["邮箱地址", "name@example.com"];
    field.setCustomValidity(`请填写完整的${what}，例如 ${example}。`);
  } else if (validity.badInput) field.setCustomValidity("请填写数字。");
  else if (validity.rangeUnderflow) field.setCustomValidity(`请填写不小于 ${min} 的数。`);
  else if (validity.rangeOverflow) field.setCustomValidity(`请填写不大于 ${max} 的数。`);
  else if (validity.patternMismatch) field.setCustomValidity(field.getAttribute(PATTERN_HINT) ?? "请填写 6 位数字。");
}
