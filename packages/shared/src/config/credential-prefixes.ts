// How API keys begin. Whatever writes or shows a text from outside strikes out every word that starts this way.

/** Of most model providers. */
export const PROVIDER_KEY_PREFIX = "sk-";

/** Of the credentials that the personal service issues. */
export const PERSONAL_KEY_PREFIX = "vlm_";

/** A whole key: one of the prefixes at the start of a word and at least eight characters more. */
export const API_KEY_PATTERN = new RegExp(`\\b(?:${PROVIDER_KEY_PREFIX}|${PERSONAL_KEY_PREFIX})[\\w-]{8,}`, "gi");
