/** The one model whose runs may have another model look at a picture for them. */
export const VISION_RELAY_RUN_MODEL = "deepseek-v4-pro";
