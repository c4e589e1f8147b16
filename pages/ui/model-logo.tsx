import { classNames } from "./class-names.ts";
import { getModelLogo } from "./model-logos.ts";

interface ModelLogoProps {
  modelId?: string;
  provider?: string;
  className?: string;
}

/** The maker's mark of a model. Marks of one colour take the colour of the text around them. */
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
