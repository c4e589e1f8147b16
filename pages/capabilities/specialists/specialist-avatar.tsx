import { type AgentPersona, BUILTIN_VELMORA_AGENT_ID } from "@velmora/shared/types/specialist.ts";
import { IconTile } from "../../ui/cards.tsx";
import { classNames } from "../../ui/class-names.ts";
import { QuibbyFace } from "../../ui/quibby-face.tsx";

interface SpecialistAvatarProps {
  specialist: Pick<AgentPersona, "id" | "name" | "avatar">;
  className?: string;
}

export function SpecialistAvatar({ specialist: { id, name, avatar }, className }: SpecialistAvatarProps) {
  return (
    <IconTile className={classNames("size-10 text-xl", className)}>
      {id === BUILTIN_VELMORA_AGENT_ID ? <QuibbyFace className="size-4/5" /> : avatar || [...name][0]}
    </IconTile>
  );
}
