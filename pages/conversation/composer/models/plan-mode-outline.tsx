import { useLayoutEffect, useRef, useState } from "react";

const WIDTH = 2;
/** Of the composer, where it can't be read. */
const RADIUS = 17;

/** A dashed line around the element that contains it: the agent plans before it works. */
export function PlanModeOutline() {
  const svg = useRef<SVGSVGElement>(null);
  const [box, setBox] = useState({ width: 0, height: 0, radius: RADIUS, border: 0 });
  useLayoutEffect(() => {
    const container = svg.current?.parentElement;
    if (!container) return;
    const measure = () => {
      const { borderTopLeftRadius, borderTopWidth } = getComputedStyle(container);
      setBox({
        width: container.offsetWidth,
        height: container.offsetHeight,
        radius: Number.parseFloat(borderTopLeftRadius) || RADIUS,
        border: Number.parseFloat(borderTopWidth) || 0,
      });
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(container);
    return () => observer.disconnect();
  }, []);

  const { width, height, radius, border } = box;
  const outside = -(WIDTH + border);
  return (
    <svg
      ref={svg}
      aria-hidden="true"
      className="pointer-events-none absolute z-10"
      style={{ left: outside, top: outside, width: width + 2 * WIDTH, height: height + 2 * WIDTH }}
    >
      {width > 0 && height > 0 && (
        <rect
          x={WIDTH / 2}
          y={WIDTH / 2}
          width={width + WIDTH}
          height={height + WIDTH}
          rx={radius + 1}
          fill="none"
          stroke="var(--accent)"
          strokeOpacity={0.45}
          strokeWidth={WIDTH}
          strokeDasharray="9 7"
          strokeLinecap="round"
        />
      )}
    </svg>
  );
}
