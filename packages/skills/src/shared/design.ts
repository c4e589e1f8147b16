// How documents of this program look when nobody says otherwise. The fonts are on Windows and come with Office for macOS;
// elsewhere the system puts a similar one in their place.

export const FONTS = { latin: "Arial", chinese: "Microsoft YaHei", code: "Consolas" };

/** Without "#", as the office formats write them. */
export const COLORS = {
  ink: "25303B",
  muted: "6B7785",
  accent: "1F4E79",
  highlight: "D9772B",
  soft: "EAF1F8",
  line: "CBD5E0",
};

export const CHART_COLORS = ["1F4E79", "D9772B", "4A9C8C", "8F6BB0", "C9A227", "7A8794"];
