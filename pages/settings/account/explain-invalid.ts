// Validation messages for form fields in Chinese. The browser's own messages are in the language of the system.

export function explainInvalid(field: HTMLInputElement, patternHint = "请填写 6 位数字。"): void {
  const { validity, minLength } = field;
  // An old message has to be cleared first, because the browser would treat it as an error.
  if (validity.valueMissing) field.setCustomValidity("请填写这一项。");
  else if (validity.tooShort) field.setCustomValidity(`至少需要 ${minLength} 个字符。`);
  else if (validity.typeMismatch) field.setCustomValidity("请填写完整的邮箱地址，例如 name@example.com。");
  else if (validity.patternMismatch) field.setCustomValidity(patternHint);
}
