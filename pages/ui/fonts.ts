// The fonts that are part of the pages, because many Linux systems have none for Chinese. They are split, so that a
// page only loads the files for the characters that it shows. The emoji font has the only format that Chromium can
// render.
import "@fontsource-variable/noto-sans-sc/index.css";
import "@fontsource-variable/jetbrains-mono/index.css";
import "@infolektuell/noto-color-emoji/index.css";
