// The look of a small label within a text. Its parts are inline, since whoever copies the text would otherwise get line
// breaks around them.

export const CHIP = "mx-0.5 inline-block max-w-60 whitespace-nowrap rounded-[5px] px-1.5 align-baseline text-[0.87em]";
export const CHIP_ICON = "mr-1 inline-block align-middle";
/** The rest of the chip's width, next to the icon. */
export const CHIP_TEXT = "inline-block max-w-52 align-top";
