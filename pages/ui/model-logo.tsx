import { classNames } from "./class-names.ts";
import { getModelLogo } from "./model-logos.ts";

interface ModelLogoProps {
  modelId?: string;
  provider?: string;
  className?: string;
}

/** The logo of a model's provider. Logos with a single colour have the colour of the surrounding text. */
export function ModelLogo({ modelId, provider, className }: ModelLogoProps) {
  const { src, coloured } = getModelLogo(modelId, provider);
  const size = classNames("inline-block size-4 shrink-0", className);
  if (coloured) return <img src={src} alt="" draggable={false} className={size} />;
  return (
    <span
      aria-hidden
      className={classNames(size, "bg-current")}
      style={{ mask: `url("${src}") center / contain no-repeat` }}
    />
  );
}
