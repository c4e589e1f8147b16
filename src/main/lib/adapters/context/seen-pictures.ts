// Tells a summary what the model has seen in pictures. The stored conversation only has the pictures, which a request for a
// summary leaves out, so the amounts on photographed bills would be lost.
import type { AgentMessage, ExtensionFactory, Message } from "../../agent-loop/agent-loop.ts";
import { readNotes } from "../../media/image-checkpoint.ts";
import { mapPictures, note } from "../../media/picture-messages.ts";

export function seenPicturesExtension(place: Parameters<typeof readNotes>[0]): ExtensionFactory {
  return (api) => {
    api.on("session_before_compact", ({ preparation }) => {
      const notes = readNotes(place);
      preparation.messagesToSummarize = describeSeen(preparation.messagesToSummarize, notes);
      preparation.turnPrefixMessages = describeSeen(preparation.turnPrefixMessages, notes);
    });
  };
}

function describeSeen(messages: AgentMessage[], notes: ReadonlyMap<string, string>): AgentMessage[] {
  return messages.map((message) =>
    mapPictures(message as Message, (picture, id) => {
      const seen = notes.get(id);
      return seen ? note(`[图片里看到的]\n${seen}`) : picture;
    }),
  );
}
