// The files that wait in a chat's input. Their bytes lie beside the list, and pictures have an address that must be
// given back.
import { atom } from "jotai";
import type { Store } from "jotai/vanilla";
import { releaseAttachments } from "../conversation/sending/composer-content.ts";
import { isImageMediaType } from "../rendering/parts/attachment-files.ts";
import { pendingAttachmentData } from "../state/attachment-data.ts";
import type { PendingAttachment } from "../state/composer.ts";
import { type NewChatFile, readEditedPicture, toDataUrl } from "./chat-files.ts";

export function createPendingFiles(store: Store) {
  const listAtom = atom<PendingAttachment[]>([]);
  let isOpen = false;

  function hold({ data, file, ...described }: NewChatFile, id = `pending-${crypto.randomUUID()}`): PendingAttachment {
    pendingAttachmentData.set(id, data);
    if (!isImageMediaType(described.mediaType)) return { ...described, id };
    return { ...described, id, previewUrl: file ? URL.createObjectURL(file) : toDataUrl(described.mediaType, data) };
  }

  /** Does nothing if the input was closed while the files were being read. */
  function add(files: readonly NewChatFile[]): void {
    if (isOpen) store.set(listAtom, [...store.get(listAtom), ...files.map((file) => hold(file))]);
  }

  /** Empties the list. */
  function take(): NewChatFile[] {
    const list = store.get(listAtom);
    const files = list.flatMap(({ id, filename, mediaType, size }) => {
      const data = pendingAttachmentData.get(id);
      return typeof data === "string" ? { filename, mediaType, size, data } : [];
    });
    releaseAttachments(list);
    store.set(listAtom, []);
    return files;
  }

  return {
    listAtom,
    add,
    take,
    /** Returns the function that releases everything. */
    open() {
      isOpen = true;
      return () => {
        isOpen = false;
        take();
      };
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
    /** A picture of a sent message, edited, goes along with the next one. */
    addEdited(dataUrl: string) {
      const edited = readEditedPicture(dataUrl, `edited_image_${Date.now()}.png`);
      if (edited) add([edited]);
    },
  };
}
