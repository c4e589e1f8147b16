import { formatAgentHistoryQuoteLabel, parseAgentHistoryQuoteToken } from "../../../rules/selection-quotes.ts";

/** A quote in a waiting message is a long token. People see where it comes from and how it begins. */
export function labelQuoteTokens(text: string): string {
  return text.replace(/&quote:[^\s]+/g, (token) => {
    const quote = parseAgentHistoryQuoteToken(token);
    return quote ? `「${formatAgentHistoryQuoteLabel(quote)}」` : token;
  });
}
