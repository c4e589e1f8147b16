// Tells a summary what the model has seen in pictures. The stored conversation only has the pictures, which a request for a
// summary leaves out, so the amounts on photographed bills would be lost.
import type { AgentMessage, ExtensionFactory, Message } from "../../agent-loop/agent-loop.ts";
import { readNotes } from "../../media/image-checkpoint.ts";
import { describeSent } from "../../media/media-messages.ts";
import { listSessionMedia, type RegistryPlace } from "../../media/media-registry.ts";
import { mapPictures, note } from "../../media/picture-messages.ts";

export function seenPicturesExtension(place: RegistryPlace): ExtensionFactory {
  return (api) => {
    api.on("session_before_compact", ({ preparation }) => {
      const notes = readNotes(place);
      const tellSeen = (id: string) => (notes.has(id) ? `\n${notes.get(id)}` : "");
      const entries = listSessionMedia(place.sessionId, place.dataDir);
      const describe = (message: AgentMessage): AgentMessage =>
        mapPictures(
          describeSent(message as Message, () => entries, tellSeen),
          (picture, id) => {
            const seen = tellSeen(id);
            return seen ? note(`[图片里看到的]${seen}`) : picture;
          },
        );
      preparation.messagesToSummarize = preparation.messagesToSummarize.map(describe);
      preparation.turnPrefixMessages = preparation.turnPrefixMessages.map(describe);
    });
  };
}
