// Renders pictures and videos in an editor. A file's address is only valid for an hour, so it isn't stored in the
// document.
import type { NodeViewRendererProps } from "@tiptap/core";
import type { Node, NodeType } from "@tiptap/pm/model";
import type { NodeView } from "@tiptap/pm/view";
import type { ResolvedFile } from "@velmora/shared/types/files.ts";
import { toast } from "sonner";
import { uiCopy } from "../../rules/ui-copy.ts";
import { createButton, createElement, createIcon } from "./dom.ts";
import { copyImageFromSource, type FileAccessReference, readCopy, resolveMediaSource } from "./media-source.ts";

/** Sent, and bubbling, when a picture of the scratch pad should be opened or edited. */
export const EDIT_IMAGE_EVENT = "scratch-pad-edit-image";

export interface EditImageRequest {
  src: string;
  getPos(): number | undefined;
  nodeType: NodeType;
  mode: "preview" | "editing";
}

export function createImageView(props: NodeViewRendererProps, access: FileAccessReference | null): NodeView {
  const image = createElement("img", "");
  image.draggable = false;
  // An SVG without a size would have no width in its frame.
  image.addEventListener(
    "load",
    () => image.width === 0 && image.checkVisibility() && image.classList.add("velmora-sizeless"),
  );
  const source = followSource(image, "src", access);
  const frame = createElement("span", "scratch-pad-image-resize-wrapper", image, createResizeHandle(props, image));
  if (!access) frame.append(createImageActions(props, image));
  const draw = ({ attrs: { src, alt, title, width } }: Node) => {
    Object.assign(image, { alt, title });
    image.style.width = width ? `${width}px` : "";
    source.show(src);
  };
  const view = createFigure(props.node, frame, draw, source.stop);
  (view.dom as HTMLElement).classList.add("scratch-pad-image-resize-container");
  return view;
}

export function createVideoView({ node }: NodeViewRendererProps, access: FileAccessReference | null): NodeView {
  const video = createElement("video", "");
  video.controls = true;
  video.preload = "metadata";
  const [source, poster] = [followSource(video, "src", access), followSource(video, "poster", access)];
  const draw = ({ attrs }: Node) => {
    video.title = attrs.title;
    source.show(attrs.src);
    poster.show(attrs.poster);
  };
  return createFigure(node, video, draw, () => {
    source.stop();
    poster.stop();
  });
}

function createFigure(first: Node, media: HTMLElement, draw: (node: Node) => void, destroy: () => void): NodeView {
  const dom = createElement(first.isInline ? "span" : "figure", "velmora-media", media);
  dom.contentEditable = "false";
  const caption = createElement("figcaption", "");
  const update = (node: Node) => {
    if (node.type !== first.type) return false;
    draw(node);
    if (caption.textContent !== node.attrs.title) caption.textContent = node.attrs.title;
    if (node.attrs.title && node.isBlock) dom.append(caption);
    else caption.remove();
    return true;
  };
  update(first);
  return {
    dom,
    update,
    destroy,
    ignoreMutation: (mutation) => mutation.type !== "selection",
    stopEvent: ({ target }) => target instanceof Element && target.closest(CONTROLS) !== null,
  };
}

const CONTROLS = "button, .scratch-pad-image-resize-handle";

/** If loading fails and the address is older than this, a new address is requested. */
const AGED_MS = 50 * 60_000;

function followSource(element: HTMLElement, attribute: string, access: FileAccessReference | null) {
  let shown: string | undefined;
  let askedAt = 0;
  let stamp: string | undefined;
  let cancel = () => {};
  const resolve = (source: string, known?: string) => {
    cancel();
    [shown, askedAt] = [source, Date.now()];
    const show = (address: string, file?: ResolvedFile) => {
      stamp = file?.stamp;
      if (address) element.setAttribute(attribute, address);
      else element.removeAttribute(attribute);
      if (!file || !access?.copies || !(element instanceof HTMLImageElement)) return;
      readCopy(file.resolvedPath, access.current)
        .then((content) => content && stamp === file.stamp && access.copies?.set(source, { content, shown: element }))
        // A missing copy is told when it is needed.
        .catch(() => {});
    };
    cancel = resolveMediaSource(source, access, show, known);
  };
  /** Checks whether the file has changed, or exists by now. */
  const look = () => shown && resolve(shown, stamp ?? "");
  access?.looks?.add(look);
  element.addEventListener("error", () => shown && Date.now() - askedAt > AGED_MS && resolve(shown));
  const stop = () => {
    cancel();
    access?.looks?.delete(look);
  };
  return { show: (source: string) => source !== shown && resolve(source), stop };
}

const SMALLEST_PX = 50;

/** Only visible while the editor is editable, by a rule in the style sheet. */
function createResizeHandle({ editor, getPos }: NodeViewRendererProps, image: HTMLImageElement): HTMLElement {
  const handle = createElement("span", "scratch-pad-image-resize-handle");
  handle.addEventListener("pointerdown", (press) => {
    press.preventDefault();
    const start = image.getBoundingClientRect();
    const smallest = SMALLEST_PX * Math.max(1, start.width / (start.height || 1));
    const frame = handle.parentElement!;
    const drag = new AbortController();
    let width = 0;
    const move = ({ clientX }: PointerEvent) => {
      const wanted = Math.max(smallest, start.width + clientX - press.clientX);
      width = Math.round(Math.min(editor.view.dom.clientWidth, wanted));
      image.style.width = `${width}px`;
    };
    const release = () => {
      drag.abort();
      frame.classList.remove("scratch-pad-image-resizing");
      const position = getPos();
      if (!width || position === undefined || !editor.isEditable) return;
      editor.view.dispatch(editor.state.tr.setNodeAttribute(position, "width", width));
      editor.view.focus();
    };
    frame.classList.add("scratch-pad-image-resizing");
    handle.setPointerCapture(press.pointerId);
    handle.addEventListener("pointermove", move, { signal: drag.signal });
    handle.addEventListener("lostpointercapture", release, { signal: drag.signal });
  });
  return handle;
}

function createImageActions({ editor, getPos, node }: NodeViewRendererProps, image: HTMLImageElement): HTMLElement {
  const address = () => image.getAttribute("src") ?? "";
  const open = (mode: EditImageRequest["mode"]) => {
    const detail: EditImageRequest = { src: address(), getPos, nodeType: node.type, mode };
    image.dispatchEvent(new CustomEvent(EDIT_IMAGE_EVENT, { bubbles: true, detail }));
  };
  const copy = async () => {
    const { success, message } = await copyImageFromSource(address(), (data) => pageBridge.copyImageToClipboard(data));
    if (success) toast.success(uiCopy.mediaCopied);
    else toast.error(message);
  };
  const remove = () => {
    const from = getPos();
    if (from !== undefined)
      editor
        .chain()
        .focus()
        .deleteRange({ from, to: from + node.nodeSize })
        .run();
  };
  const action = (label: string, icon: Parameters<typeof createIcon>[0], run: () => void) =>
    Object.assign(createButton(run, createIcon(icon)), { title: label, ariaLabel: label });

  image.style.cursor = "pointer";
  image.addEventListener("click", (event) => {
    event.stopPropagation();
    event.preventDefault();
    open("preview");
  });
  return createElement(
    "span",
    "velmora-image-actions",
    action("复制图片", "copy", copy),
    action("编辑图片", "edit", () => open("editing")),
    action("删除图片", "delete", remove),
  );
}
