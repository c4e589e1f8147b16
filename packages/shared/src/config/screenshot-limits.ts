const MIB = 1024 * 1024;

/** What the capture of a message as an image allows. */
export const SCREENSHOT_LIMITS = {
  /** Of the page's fragment before styles and images are put into it. */
  MAX_RAW_HTML_BYTES: 2 * MIB,
  MAX_ELEMENTS: 3000,
  /** Of the fragment, of its styles and of the whole document, each by itself. */
  MAX_HTML_BYTES: 12 * MIB,
  /** Width × height × scale². */
  MAX_PIXELS: 100_000_000,
  MIN_WIDTH: 480,
  MAX_WIDTH: 1600,
} as const;
