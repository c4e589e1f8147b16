/** The id of what answers on this machine until the person has entered a model. */
export const DEMONSTRATION_MODEL = "velmora-demo";
