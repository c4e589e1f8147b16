/** What an open menu does with a key that was pressed in the composer. True when it has used it. */
export type MenuKeys = (event: KeyboardEvent) => boolean;
