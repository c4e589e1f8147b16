// How API keys begin. `secrets.ts` knows more of them, and strikes them out of texts.

/** The beginning of the keys of most model providers. */
export const PROVIDER_KEY_PREFIX = "sk-";

/** The beginning of the keys that the personal service issues. */
export const PERSONAL_KEY_PREFIX = "vlm_";
