// The content of files that wait to be sent, as base64 text by attachment id. What a session's composer holds outlasts
// the page in the browser's database, since the page's other storage has room for a few megabytes only.
import { draftKey, readKeptDraft } from "./kept-drafts.ts";

/** Name the places of the attachments themselves. */
export const ATTACHMENTS = "attachments";
export const CHAT_ATTACHMENTS = "chat-attachments";
const CONTENTS = "contents";

/** The content may still be on its way. */
export const pendingAttachmentData = new Map<string, string | Promise<string>>();
let hasTidied = false;

/** Rejects when there is no room for the next page. This one has the content all the same. */
export async function keepAttachmentData(id: string, data: string | Promise<string>): Promise<void> {
  pendingAttachmentData.set(id, data);
  // Whoever reads the file tells of its failure.
  const content = await Promise.resolve(data).catch(() => undefined);
  const isWanted = pendingAttachmentData.get(id) === data;
  if (content === undefined || !isWanted) return;
  await inDatabase((contents) => {
    if (!hasTidied) removeForgotten(contents);
    hasTidied = true;
    return contents.put(content, id);
  });
}

/** Rejects if the file could not be read. */
export async function readAttachmentData(id: string): Promise<string | undefined> {
  return pendingAttachmentData.get(id) ?? (await inDatabase<string | undefined>((contents) => contents.get(id)));
}

export function releaseAttachmentData(id: string): void {
  pendingAttachmentData.delete(id);
  inDatabase((contents) => contents.delete(id)).catch((error) => console.warn("[页面存储] 无法清理附件:", error));
}

/** Of attachments that nothing names any more, since their page ended before it had released them. */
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
