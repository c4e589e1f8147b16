// The files in a chat's input. They are kept while the chat isn't shown. Their data is stored separately from the list,
// and the URLs of pictures have to be revoked.
import type { Store } from "jotai/vanilla";
import { keepContent } from "../conversation/composer/attachments/pending-attachments.ts";
import { releaseAttachments } from "../conversation/sending/composer-content.ts";
import { isImageMediaType } from "../rendering/parts/attachment-files.ts";
import { readAttachmentData } from "../state/attachment-data.ts";
import { chatPendingAttachmentsAtomFamily, type PendingAttachment } from "../state/composer.ts";
import { type NewChatFile, readEditedPicture, showUnsentFiles, toDataUrl } from "./chat-files.ts";

export function createPendingFiles(store: Store, conversationId: string) {
  const listAtom = chatPendingAttachmentsAtomFamily(conversationId);

  function hold({ data, file, ...described }: NewChatFile, id = `pending-${crypto.randomUUID()}`): PendingAttachment {
    keepContent(id, described.filename, data);
    if (!isImageMediaType(described.mediaType)) return { ...described, id };
    return { ...described, id, previewUrl: file ? URL.createObjectURL(file) : toDataUrl(described.mediaType, data) };
  }

  const add = (files: readonly NewChatFile[]) =>
    store.set(listAtom, (list) => [...list, ...files.map((file) => hold(file))]);
  const read = (id: string) =>
    readAttachmentData(id).catch((error) => void console.error("[ChatInput] 读取附件失败:", error));

  return {
    listAtom,
    add,
    /** Removes the files from the list immediately, and returns them with their data. */
    async take(): Promise<NewChatFile[]> {
      const list = store.get(listAtom);
      store.set(listAtom, []);
      const files = await Promise.all(
        list.map(async ({ id, filename, mediaType, size }) => ({ filename, mediaType, size, data: await read(id) })),
      );
      releaseAttachments(list);
      showUnsentFiles(files.filter(({ data }) => data === undefined));
      return files.filter((file): file is NewChatFile => file.data !== undefined);
    },
    /** Restores the previews of pictures that were added before the page was reloaded. */
    async showEarlier() {
      for (const { id, mediaType, previewUrl } of store.get(listAtom)) {
        const data = !previewUrl && isImageMediaType(mediaType) && (await read(id));
        if (!data) continue;
        const shown = { previewUrl: toDataUrl(mediaType, data) };
        store.set(listAtom, (list) => list.map((other) => (other.id === id ? { ...other, ...shown } : other)));
      }
    },
    remove(attachment: PendingAttachment) {
      releaseAttachments([attachment]);
      store.set(listAtom, (list) => list.filter(({ id }) => id !== attachment.id));
    },
    replaceWithEdited(old: PendingAttachment, dataUrl: string) {
      const edited = readEditedPicture(dataUrl, `${old.filename.replace(/\.[^.]*$/, "")}_edited.png`);
      if (!edited) return;
      releaseAttachments([old]);
      store.set(listAtom, (list) => list.map((other) => (other.id === old.id ? hold(edited, old.id) : other)));
    },
    /** Adds an edited picture from a sent message to the next message. */
    addEdited(dataUrl: string) {
      const edited = readEditedPicture(dataUrl, `edited_image_${Date.now()}.png`);
      if (edited) add([edited]);
    },
  };
}
