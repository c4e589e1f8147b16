// The content of files that haven't been sent yet, as base64 text by attachment id. The browser's database keeps the
// content for the composers after the page is closed, because other page storage is limited to a few megabytes.
import { draftKey, readKeptDraft } from "./kept-drafts.ts";

/** The keys under which the lists of attachments are stored. */
export const ATTACHMENTS = "attachments";
export const CHAT_ATTACHMENTS = "chat-attachments";
const CONTENTS = "contents";

/** A promise while the file is being read. */
export const pendingAttachmentData = new Map<string, string | Promise<string>>();
let hasTidied = false;

/** Rejects if the content couldn't be stored for the next page. This page can still use it. */
export async function keepAttachmentData(id: string, data: string | Promise<string>): Promise<void> {
  pendingAttachmentData.set(id, data);
  // Errors are reported by the code that reads the file.
  const content = await Promise.resolve(data).catch(() => undefined);
  const isWanted = pendingAttachmentData.get(id) === data;
  if (content === undefined || !isWanted) return;
  await inDatabase((contents) => {
    if (!hasTidied) removeForgotten(contents);
    hasTidied = true;
    return contents.put(content, id);
  });
}

/** Rejects if the file couldn't be read. */
export async function readAttachmentData(id: string): Promise<string | undefined> {
  return pendingAttachmentData.get(id) ?? (await inDatabase<string | undefined>((contents) => contents.get(id)));
}

export function releaseAttachmentData(id: string): void {
  pendingAttachmentData.delete(id);
  inDatabase((contents) => contents.delete(id)).catch((error) => console.warn("[页面存储] 无法清理附件:", error));
}

/**
 * Removes the content of attachments that aren't listed any more, because their page was closed before it could delete
 * them.
 */
function removeForgotten(contents: IDBObjectStore): void {
  const named = JSON.stringify([ATTACHMENTS, CHAT_ATTACHMENTS].map(readKeptDraft));
  const ids = contents.getAllKeys();
  ids.onsuccess = () => {
    for (const id of ids.result as string[]) {
      if (!named.includes(id) && !pendingAttachmentData.has(id)) contents.delete(id);
    }
  };
}

async function inDatabase<Result>(act: (contents: IDBObjectStore) => IDBRequest<Result>): Promise<Result | undefined> {
  if (!globalThis.indexedDB) return undefined;
  const opening = indexedDB.open(draftKey(ATTACHMENTS));
  opening.onupgradeneeded = () => opening.result.createObjectStore(CONTENTS);
  const database = await new Promise<IDBDatabase>((resolve, reject) => {
    opening.onsuccess = () => resolve(opening.result);
    opening.onerror = () => reject(opening.error);
  });
  try {
    const transaction = database.transaction(CONTENTS, "readwrite");
    const request = act(transaction.objectStore(CONTENTS));
    await new Promise<void>((resolve, reject) => {
      transaction.oncomplete = () => resolve();
      transaction.onabort = () => reject(transaction.error);
    });
    return request.result;
  } finally {
    database.close();
  }
}
