// Shows files in an iframe with a separate origin.
import { useEffect, useRef, useState } from "react";
import { ZoomBar } from "./zoom-bar.tsx";

interface FrameProps {
  src: string;
  name: string;
}

export function PdfBody({ src, name }: FrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const [percent, setPercent] = useState(100);
  /** The reading position. A changed file is loaded in a new iframe, which starts at this position. */
  const place = useRef<object>(null);
  useEffect(() => {
    const onMessage = ({ source, data }: MessageEvent) => {
      if (source !== frame.current?.contentWindow) return;
      if (data?.type === "pdf-zoom-changed") setPercent(Number(data.zoom));
      if (data?.type === "pdf-place") place.current = data;
      if (data?.type === "pdf-ready" && place.current) frame.current?.contentWindow?.postMessage(place.current, "*");
      if (data?.type === "pdf-key")
        frame.current?.dispatchEvent(new KeyboardEvent("keydown", { ...data.press, bubbles: true, cancelable: true }));
    };
    window.addEventListener("message", onMessage);
    return () => window.removeEventListener("message", onMessage);
  }, []);
  return (
    <div className="relative h-full bg-side">
      {/* An iframe is only transparent if it has the same colour scheme as the page inside it. */}
      <iframe
        key={src}
        ref={frame}
        src={src}
        title={name || "PDF"}
        sandbox="allow-scripts allow-same-origin"
        className="scheme-light size-full"
      />
      <ZoomBar
        percent={percent}
        onZoom={(direction) => frame.current?.contentWindow?.postMessage({ type: "pdf-zoom", direction }, "*")}
      />
    </div>
  );
}

export function WebPageBody({ src, name }: FrameProps) {
  return (
    <iframe src={src} title={name || "网页"} sandbox="allow-scripts" className="scheme-light size-full bg-[#fff]" />
  );
}
