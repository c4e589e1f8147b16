// The fonts that come with the pages: many Linux machines have none for Chinese. They are cut into slices, so a page
// loads only those whose characters it shows.
import "@fontsource-variable/noto-sans-sc/index.css";
import "@fontsource-variable/jetbrains-mono/index.css";
import "@fontsource/noto-color-emoji/400.css";
