// How API keys begin. `secrets.ts` knows more of them, and strikes them out of texts.

/** Of most model providers. */
export const PROVIDER_KEY_PREFIX = "sk-";

/** Of the credentials that the personal service issues. */
export const PERSONAL_KEY_PREFIX = "vlm_";
