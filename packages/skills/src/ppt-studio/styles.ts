// The styles that a person chooses from. They differ in where things stand, not only in their colours.
import { type DeckStyle, PLAIN_STYLE, SANS } from "../pptx/style.ts";
import { Problem } from "../shared/commands.ts";

const EDITORIAL: DeckStyle = {
  fonts: { heading: { latin: "Georgia", chinese: "SimSun" }, text: { latin: "Georgia", chinese: "SimSun" } },
  colors: {
    paper: "FAF6EE",
    ink: "2A2622",
    muted: "73695E",
    accent: "9C2F23",
    onAccent: "FFFFFF",
    soft: "F0E8D9",
    line: "D8CDBA",
  },
  chartColors: ["9C2F23", "3F4A4F", "9A7430", "5E7452", "7A5C78", "80766A"],
  cover: {
    background: "FAF6EE",
    ornaments: [
      { x: 0.9, y: 0.9, w: 11.53, h: 0.05, color: "2A2622" },
      { x: 0.9, y: 6.2, w: 11.53, h: 0.015, color: "2A2622" },
      { x: 11.33, y: 1.35, w: 1.1, h: 1.1, color: "9C2F23", shape: "ellipse" },
    ],
    title: { x: 0.85, y: 2.4, w: 10.2, h: 2.3, fontSize: 54, bold: true, color: "2A2622", valign: "bottom" },
    subtitle: { x: 0.85, y: 4.9, w: 10.2, h: 1, fontSize: 22, color: "9C2F23" },
    details: { x: 0.85, y: 6.35, w: 11.6, h: 0.5, fontSize: 14, color: "73695E", align: "right" },
  },
  section: {
    background: "9C2F23",
    ornaments: [{ x: 4.75, y: 2.3, w: 0.02, h: 2.9, color: "F0E8D9" }],
    title: { x: 5.1, y: 2.3, w: 7.4, h: 1.7, fontSize: 42, bold: true, color: "FAF6EE", valign: "bottom" },
    subtitle: { x: 5.1, y: 4.15, w: 7.4, h: 1.05, fontSize: 20, color: "F0E8D9" },
  },
  page: {
    background: "FAF6EE",
    ornaments: [
      { x: 0, y: 0, w: 4.2, h: 7.5, color: "F0E8D9" },
      { x: 0.65, y: 0.85, w: 0.6, h: 0.06, color: "9C2F23" },
    ],
    title: { x: 0.6, y: 1.1, w: 3.25, h: 4.6, fontSize: 30, bold: true, color: "2A2622" },
    body: { x: 4.8, y: 1.05, w: 7.85, h: 5.6 },
    footer: { x: 0.6, y: 6.55, w: 3.25, h: 0.7, fontSize: 10, color: "73695E", valign: "bottom" },
    number: { x: 11.9, y: 6.95, w: 0.75, h: 0.3, fontSize: 10, color: "73695E", align: "right" },
  },
  cards: "rows",
  tableHead: "ruled",
  figure: "below",
};

const NIGHT: DeckStyle = {
  fonts: {
    heading: { latin: "Trebuchet MS", chinese: "DengXian" },
    text: { latin: "Trebuchet MS", chinese: "DengXian" },
  },
  colors: {
    paper: "0E1726",
    ink: "E8EEF7",
    muted: "97A6BD",
    accent: "45D6C8",
    onAccent: "0E1726",
    soft: "19263C",
    line: "2D3D58",
  },
  chartColors: ["45D6C8", "8AA2FF", "FFC266", "FF8FA3", "B79CFF", "97A6BD"],
  cover: {
    background: "0E1726",
    ornaments: [
      { x: 3.37, y: 0.45, w: 6.6, h: 6.6, color: "132036", shape: "ellipse" },
      { x: 4.37, y: 1.45, w: 4.6, h: 4.6, color: "192A45", shape: "ellipse" },
      { x: 8.9, y: 1.2, w: 0.26, h: 0.26, color: "45D6C8", shape: "ellipse" },
    ],
    title: {
      x: 1,
      y: 2.15,
      w: 11.33,
      h: 1.9,
      fontSize: 50,
      bold: true,
      color: "FFFFFF",
      align: "center",
      valign: "bottom",
    },
    subtitle: { x: 1.5, y: 4.15, w: 10.33, h: 0.95, fontSize: 22, color: "45D6C8", align: "center" },
    details: { x: 1.5, y: 6.1, w: 10.33, h: 0.5, fontSize: 14, color: "97A6BD", align: "center" },
  },
  section: {
    background: "0E1726",
    ornaments: [{ x: 0, y: 2.3, w: 13.34, h: 2.9, color: "19263C" }],
    title: {
      x: 1,
      y: 2.7,
      w: 11.33,
      h: 1.2,
      fontSize: 42,
      bold: true,
      color: "45D6C8",
      align: "center",
      valign: "bottom",
    },
    subtitle: { x: 1, y: 4.05, w: 11.33, h: 0.95, fontSize: 20, color: "E8EEF7", align: "center" },
  },
  page: {
    background: "0E1726",
    ornaments: [{ x: 6.27, y: 1.5, w: 0.8, h: 0.05, color: "45D6C8" }],
    title: {
      x: 0.9,
      y: 0.55,
      w: 11.53,
      h: 0.85,
      fontSize: 30,
      bold: true,
      color: "FFFFFF",
      align: "center",
      valign: "middle",
    },
    body: { x: 1.2, y: 1.95, w: 10.93, h: 4.75 },
    footer: { x: 2, y: 6.95, w: 9.33, h: 0.3, fontSize: 10, color: "97A6BD", align: "center" },
    number: { x: 12.1, y: 6.95, w: 0.75, h: 0.3, fontSize: 10, color: "45D6C8", align: "right" },
  },
  cards: "numbers",
  tableHead: "ruled",
  figure: "left",
};

const POSTER: DeckStyle = {
  fonts: { heading: { latin: "Arial Black", chinese: "SimHei" }, text: SANS },
  colors: {
    paper: "FFFFFF",
    ink: "1A1A1A",
    muted: "666666",
    accent: "D23C0F",
    onAccent: "FFFFFF",
    soft: "F5F2EF",
    line: "DDD8D3",
  },
  chartColors: ["D23C0F", "1A1A1A", "B87800", "2A6F97", "6B7F3A", "777777"],
  cover: {
    background: "FFFFFF",
    ornaments: [
      { x: 0, y: 0, w: 8.9, h: 7.5, color: "D23C0F" },
      { x: 8.9, y: 0, w: 4.44, h: 4.44, color: "1A1A1A" },
      { x: 9.72, y: 0.82, w: 2.8, h: 2.8, color: "FFC933", shape: "ellipse" },
    ],
    title: { x: 0.7, y: 0.8, w: 7.6, h: 4.1, fontSize: 60, bold: true, color: "FFFFFF" },
    subtitle: { x: 0.7, y: 5.4, w: 7.6, h: 1.4, fontSize: 24, color: "FFFFFF", valign: "bottom" },
    details: { x: 9.3, y: 5.4, w: 3.6, h: 1.4, fontSize: 16, bold: true, color: "1A1A1A", valign: "bottom" },
  },
  section: {
    background: "FFC933",
    ornaments: [{ x: 0, y: 5, w: 13.34, h: 2.5, color: "1A1A1A" }],
    title: { x: 0.7, y: 2, w: 11.9, h: 2.7, fontSize: 60, bold: true, color: "1A1A1A", valign: "bottom" },
    subtitle: { x: 0.7, y: 5.4, w: 11.9, h: 1.2, fontSize: 24, color: "FFFFFF" },
  },
  page: {
    background: "FFFFFF",
    ornaments: [
      { x: 0, y: 0, w: 13.34, h: 1.45, color: "1A1A1A" },
      { x: 11.89, y: 0, w: 1.45, h: 1.45, color: "D23C0F" },
    ],
    title: { x: 0.7, y: 0.15, w: 10.9, h: 1.15, fontSize: 32, bold: true, color: "FFFFFF", valign: "middle" },
    body: { x: 0.7, y: 1.9, w: 11.93, h: 4.85 },
    footer: { x: 0.7, y: 6.95, w: 11.93, h: 0.3, fontSize: 10, color: "666666", align: "right" },
    number: {
      x: 11.89,
      y: 0.38,
      w: 1.44,
      h: 0.7,
      fontSize: 28,
      bold: true,
      color: "FFFFFF",
      align: "center",
      valign: "middle",
    },
  },
  cards: "tiles",
  tableHead: "filled",
  figure: "left",
};

const GARDEN: DeckStyle = {
  fonts: { heading: { latin: "Calibri", chinese: "KaiTi" }, text: { latin: "Calibri", chinese: SANS.chinese } },
  colors: {
    paper: "FFFFFF",
    ink: "26382F",
    muted: "5C7066",
    accent: "2B7A58",
    onAccent: "FFFFFF",
    soft: "E3F1E8",
    line: "C5DDCF",
  },
  tints: { E3F1E8: 0.88, C5DDCF: 0.75, A9D5BB: 0.6 },
  chartColors: ["2B7A58", "C9772B", "4583A8", "A85C7C", "84862F", "6F7F77"],
  cover: {
    background: "E3F1E8",
    ornaments: [
      { x: 0.6, y: 4.2, w: 2.8, h: 2.8, color: "A9D5BB", shape: "ellipse" },
      { x: 10.6, y: 0.5, w: 2.1, h: 2.1, color: "F7D9A8", shape: "ellipse" },
      { x: 1.9, y: 1.55, w: 9.53, h: 4.4, color: "FFFFFF", shape: "roundRect" },
    ],
    title: {
      x: 2.4,
      y: 1.95,
      w: 8.53,
      h: 1.9,
      fontSize: 46,
      bold: true,
      color: "2B7A58",
      align: "center",
      valign: "bottom",
    },
    subtitle: { x: 2.4, y: 4, w: 8.53, h: 0.95, fontSize: 20, color: "26382F", align: "center" },
    details: { x: 2.4, y: 5.15, w: 8.53, h: 0.5, fontSize: 14, color: "5C7066", align: "center" },
  },
  section: {
    background: "E3F1E8",
    ornaments: [
      { x: 1.3, y: 2.45, w: 2.4, h: 2.4, color: "2B7A58", shape: "ellipse" },
      { x: 2.9, y: 4, w: 1.1, h: 1.1, color: "F7D9A8", shape: "ellipse" },
    ],
    title: { x: 4.5, y: 2.3, w: 8, h: 1.6, fontSize: 42, bold: true, color: "2B7A58", valign: "bottom" },
    subtitle: { x: 4.5, y: 4, w: 8, h: 1, fontSize: 20, color: "26382F" },
  },
  page: {
    background: "E3F1E8",
    ornaments: [
      { x: 0.6, y: 0.62, w: 0.36, h: 0.36, color: "2B7A58", shape: "ellipse" },
      { x: 0.82, y: 0.8, w: 0.24, h: 0.24, color: "E9B465", shape: "ellipse" },
      { x: 0.5, y: 1.4, w: 12.33, h: 5.45, color: "FFFFFF", shape: "roundRect" },
    ],
    title: { x: 1.2, y: 0.4, w: 11.5, h: 0.85, fontSize: 30, bold: true, color: "26382F", valign: "middle" },
    body: { x: 1, y: 1.8, w: 11.33, h: 4.75 },
    footer: { x: 1.3, y: 7, w: 9, h: 0.3, fontSize: 10, color: "5C7066" },
    number: { x: 0.5, y: 7, w: 0.75, h: 0.3, fontSize: 10, bold: true, color: "2B7A58" },
  },
  cards: "steps",
  tableHead: "filled",
  figure: "right",
};

export const STYLES: Record<string, DeckStyle> = {
  商务: PLAIN_STYLE,
  杂志: EDITORIAL,
  深色: NIGHT,
  色块: POSTER,
  清新: GARDEN,
};

export function styleNamed(name: unknown): DeckStyle {
  if (typeof name === "string" && Object.hasOwn(STYLES, name)) return STYLES[name]!;
  throw new Problem(`${name ? `没有“${name}”这种样式。` : ""}用 --style 指定一种：${Object.keys(STYLES).join("、")}。`);
}
