/** Handles a key that was pressed in the composer while a menu is open. Returns true if the menu has used it. */
export type MenuKeys = (event: KeyboardEvent) => boolean;
