// The fonts that come with the pages: many Linux machines have none for Chinese. They are cut into slices, so a page
// loads only those whose characters it shows. Of the emoji fonts, Chromium draws only those in the format of this one.
import "@fontsource-variable/noto-sans-sc/index.css";
import "@fontsource-variable/jetbrains-mono/index.css";
import "@infolektuell/noto-color-emoji/index.css";
