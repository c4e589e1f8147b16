// The canvases of the image editor: the picture, and above it the drawing. A step is cancelled if the browser can't
// create a canvas.
import { type Area, type Point, type Size, turnedSize, workingSize } from "./picture-geometry.ts";

type Surface = CanvasRenderingContext2D;

export interface Layers extends Size {
  base: Surface;
  strokes: Surface;
}

export interface Pen {
  color: string;
  width: number;
}

/** The log messages if the canvas for the picture, or the one for the drawing, can't be created. */
const FAILURES = {
  load: ["failed to get offscreen 2D context", "failed to get draw layer 2D context"],
  reset: ["handleReset failed to get 2D context", "handleReset failed to get draw layer 2D context"],
  crop: ["applyCrop failed to get 2D context", "applyCrop failed to get new draw layer 2D context"],
} as const;

/** Also rejects if the page isn't allowed to read the picture's pixels. */
export async function loadPicture(src: string): Promise<HTMLImageElement> {
  const picture = new Image();
  // Local files have a different origin than the page.
  picture.crossOrigin = "anonymous";
  picture.src = src;
  await picture.decode();
  return picture;
}

export function openLayers(picture: HTMLImageElement, step: "load" | "reset"): Layers | null {
  const layers = createLayers(workingSize({ width: picture.naturalWidth, height: picture.naturalHeight }), step);
  layers?.base.drawImage(picture, 0, 0, layers.width, layers.height);
  return layers;
}

/** The drawing becomes part of the cropped picture. */
export function cropLayers(layers: Layers, area: Area): Layers | null {
  const cropped = createLayers({ width: Math.round(area.width), height: Math.round(area.height) }, "crop");
  const start = (wanted: number, room: number) => -Math.min(Math.round(wanted), room);
  if (cropped) {
    const [x, y] = [start(area.x, layers.width - cropped.width), start(area.y, layers.height - cropped.height)];
    for (const { canvas } of [layers.base, layers.strokes]) cropped.base.drawImage(canvas, x, y);
  }
  return cropped;
}

export function strokeLine({ strokes }: Layers, from: Point, to: Point, pen: Pen): void {
  Object.assign(strokes, { strokeStyle: pen.color, lineWidth: pen.width, lineCap: "round", lineJoin: "round" });
  strokes.beginPath();
  strokes.moveTo(from.x, from.y);
  strokes.lineTo(to.x, to.y);
  strokes.stroke();
}

export function strokeRectangle({ strokes }: Layers, { x, y, width, height }: Area, pen: Pen): void {
  Object.assign(strokes, { strokeStyle: pen.color, lineWidth: pen.width, lineJoin: "miter" });
  strokes.strokeRect(x, y, width, height);
}

/** Returns the result as a PNG data address. */
export function exportLayers(layers: Layers, rotation: number): string | null {
  const result = createSurface(turnedSize(layers, rotation), "handleExport failed to get 2D context");
  if (result) drawTurned(result, layers, rotation);
  return result?.canvas.toDataURL("image/png") ?? null;
}

export interface EditorView {
  layers: Layers;
  rotation: number;
  selection: Area | null;
  /** Darkens everything outside of the selection. */
  isCropping: boolean;
}

/** The picture is shown as large as the window allows, but never enlarged. */
export function showLayers(canvas: HTMLCanvasElement, { layers, rotation, selection, isCropping }: EditorView): void {
  const turned = turnedSize(layers, rotation);
  const { clientWidth, clientHeight } = document.documentElement;
  const scale = Math.min((clientWidth * 0.9) / turned.width, (clientHeight * 0.85) / turned.height, 1);
  const [width, height] = [turned.width, turned.height].map((side) => Math.max(1, Math.floor(side * scale))) as [
    number,
    number,
  ];
  const ratio = window.devicePixelRatio || 1;
  Object.assign(canvas, { width: Math.floor(width * ratio), height: Math.floor(height * ratio) });
  Object.assign(canvas.style, { width: `${width}px`, height: `${height}px` });
  const display = getSurface(canvas, "failed to get display 2D context");
  if (!display) return;
  display.scale(scale * ratio, scale * ratio);
  drawTurned(display, layers, rotation);
  if (!selection) return;
  const box = [selection.x, selection.y, selection.width, selection.height] as const;
  if (isCropping) {
    display.beginPath();
    display.rect(0, 0, layers.width, layers.height);
    display.rect(...box);
    display.fillStyle = "rgba(0,0,0,0.45)";
    display.fill("evenodd");
  }
  Object.assign(display, { strokeStyle: "#fff", lineWidth: 2 / scale });
  display.setLineDash([6 / scale, 3 / scale]);
  display.strokeRect(...box);
}

/** Draws the rotated picture. Afterwards, the target's coordinates are those of the unrotated picture. */
function drawTurned(target: Surface, layers: Layers, rotation: number): void {
  const turned = turnedSize(layers, rotation);
  target.translate(turned.width / 2, turned.height / 2);
  target.rotate((rotation * Math.PI) / 180);
  target.translate(-layers.width / 2, -layers.height / 2);
  for (const { canvas } of [layers.base, layers.strokes]) target.drawImage(canvas, 0, 0);
}

function createLayers(size: Size, step: keyof typeof FAILURES): Layers | null {
  const base = createSurface(size, FAILURES[step][0]);
  const strokes = base && createSurface(size, FAILURES[step][1]);
  return base && strokes && { ...size, base, strokes };
}

function createSurface({ width, height }: Size, failure: string): Surface | null {
  return getSurface(Object.assign(document.createElement("canvas"), { width, height }), failure);
}

function getSurface(canvas: HTMLCanvasElement, failure: string): Surface | null {
  const surface = canvas.getContext("2d");
  if (!surface) console.error(`ImageEditor: ${failure}`);
  return surface;
}
