import { BrandMark } from "../../ui/brand-mark.tsx";

/** Stands before everything that the agent says. */
export function AgentAvatar() {
  return (
    <span className="grid size-full place-items-center rounded-lg border border-accent/20 bg-accent/10">
      <BrandMark className="size-5" />
    </span>
  );
}
