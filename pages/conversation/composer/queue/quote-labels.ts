import { formatAgentHistoryQuoteLabel, parseAgentHistoryQuoteToken } from "../../../rules/selection-quotes.ts";

/** In a waiting message, a quote is a long token. This replaces it by a short label for display. */
export function labelQuoteTokens(text: string): string {
  return text.replace(/&quote:[^\s]+/g, (token) => {
    const quote = parseAgentHistoryQuoteToken(token);
    return quote ? `「${formatAgentHistoryQuoteLabel(quote)}」` : token;
  });
}
