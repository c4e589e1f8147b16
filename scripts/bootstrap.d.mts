/** By system: where the project's own Node.js lies below "node_modules". */
export const OWN_NODE_PACKAGES: Record<string, string>;
