// A diagram. Its source is shown until it has stopped changing and the picture is ready, or if it can't be drawn.
import { Minus, Plus } from "lucide-react";
import { type CSSProperties, useEffect, useRef, useState } from "react";
import { CodeFrame } from "../code/code-block.tsx";
import { renderDiagramSvg } from "./render-diagram.ts";

const REST_MS = 350;
const ZOOM = { step: 0.15, smallest: 0.25, largest: 3 };

export function MermaidBlock({ code }: { code: string }) {
  const svg = useDiagram(code);
  const [zoom, setZoom] = useState(1);
  // biome-ignore lint/correctness/useExhaustiveDependencies: resets the zoom when the diagram changes
  useEffect(() => setZoom(1), [code]);
  const change = (by: number) => setZoom((value) => Math.min(ZOOM.largest, Math.max(ZOOM.smallest, value + by)));

  const controls = svg && (
    <>
      <button type="button" title="缩小" aria-label="缩小" onClick={() => change(-ZOOM.step)}>
        <Minus />
      </button>
      <button type="button" title="重置缩放" className="tabular-nums" onClick={() => setZoom(1)}>
        {Math.round(zoom * 100)}%
      </button>
      <button type="button" title="放大" aria-label="放大" onClick={() => change(ZOOM.step)}>
        <Plus />
      </button>
    </>
  );
  return (
    <CodeFrame label="Mermaid" source={code} failure="[MermaidBlock] 复制失败:" controls={controls}>
      {svg ? <DiagramPicture code={code} svg={svg} zoom={zoom} /> : <pre>{code}</pre>}
    </CodeFrame>
  );
}

/** Returns the picture of the current source, or null until it is ready. */
function useDiagram(code: string): string | null {
  const [drawn, setDrawn] = useState<{ code: string; svg: string } | null>(null);
  const generation = useRef(0);
  useEffect(() => {
    const draw = async () => {
      const own = ++generation.current;
      const svg = await renderDiagramSvg(code).catch(() => null);
      if (own === generation.current) setDrawn(svg === null ? null : { code, svg });
    };
    const timer = setTimeout(draw, REST_MS);
    // The diagram has to be drawn again when the page's theme changes, which is a class of the root element.
    const observer = new MutationObserver(() => {
      clearTimeout(timer);
      void draw();
    });
    observer.observe(document.documentElement, { attributeFilter: ["class"] });
    return () => {
      generation.current++;
      clearTimeout(timer);
      observer.disconnect();
    };
  }, [code]);
  return drawn?.code === code ? drawn.svg : null;
}

/** In a shadow root, so that the picture's styles don't affect the page or other pictures. */
function DiagramPicture({ code, svg, zoom }: { code: string; svg: string; zoom: number }) {
  const host = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const root = host.current!.shadowRoot ?? host.current!.attachShadow({ mode: "open" });
    root.innerHTML = `<style>${PICTURE_STYLES}</style>${svg}`;
    const { style, width } = root.querySelector("svg")!;
    // A picture with a `max-width` adapts to its frame. This width then counts as 100%.
    const ownWidth = style.maxWidth ? `min(100%, ${style.maxWidth})` : `${width.baseVal.value}px`;
    style.width = `calc(${ownWidth} * var(--zoom))`;
    style.maxWidth = "none";
  }, [svg]);
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: needs the focus to be scrolled by keyboard
    <div className="diagram" data-diagram={code} role="img" aria-label="图表" tabIndex={0}>
      <div ref={host} style={{ "--zoom": zoom } as CSSProperties} />
    </div>
  );
}

const PICTURE_STYLES = `
  svg { display: block; height: auto; margin: auto; }
  @media (prefers-reduced-motion: reduce) { * { animation: none !important; transition: none !important; } }
`;
