/** The reply of a request whose handler returns nothing. */
// biome-ignore lint/suspicious/noConfusingVoidType: it stands for the return type of a handler
export type Nothing = void;
