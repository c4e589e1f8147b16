import { BrandMark } from "../../ui/brand-mark.tsx";
import { IdentityAvatar } from "./identity-avatar.tsx";

const AVATAR = { kind: "AGENT_ICON", background_color: "#2563EB" };

const FACE = (
  <span className="grid size-full place-items-center rounded-lg border border-accent/20 bg-accent/10">
    <BrandMark className="size-5" />
  </span>
);

/** The agent's picture, shown beside its messages. */
export function AgentAvatar() {
  return <IdentityAvatar avatar={AVATAR} displayName="Velmora" face={FACE} />;
}
