// Keeps drafts in a crash. The browser writes the page's storage to the disk seconds later, or even a minute if it often
// changes. A database is written at once, but can't be read while a form opens. So it has a copy, from which the storage
// is put right when the program starts.
const DRAFTS = "drafts";
/** The number of changes so far, by which the storage and the database can be compared. */
const COUNT = "velmora-draft-count";

let opened: Promise<IDBDatabase | undefined> | undefined;

function open(): Promise<IDBDatabase | undefined> {
  opened ??= new Promise((resolve) => {
    if (!globalThis.indexedDB) return resolve(undefined);
    const opening = indexedDB.open("velmora-drafts");
    opening.onupgradeneeded = () => {
      const drafts = opening.result.createObjectStore(DRAFTS);
      for (const [key, text] of Object.entries(localStorage)) drafts.put(text, key);
    };
    opening.onsuccess = () => resolve(opening.result);
    opening.onerror = () => {
      console.error("[页面存储] 草稿的数据库打不开:", opening.error);
      resolve(undefined);
    };
  });
  return opened;
}

/** Without a text, the draft is removed. */
export async function copyDraft(key: string, text?: string): Promise<void> {
  if (!globalThis.indexedDB) return;
  const count = Number(localStorage.getItem(COUNT)) + 1;
  localStorage.setItem(COUNT, String(count));
  const transaction = (await open())?.transaction(DRAFTS, "readwrite");
  const drafts = transaction?.objectStore(DRAFTS);
  if (text === undefined) drafts?.delete(key);
  else drafts?.put(text, key);
  drafts?.put(String(count), COUNT);
  // Otherwise, it would be undone if the page closes now.
  transaction?.commit();
}

/** Call this before any form opens. `prefix` is how the keys of drafts begin. */
export async function recoverDrafts(prefix: string): Promise<void> {
  const drafts = (await open())?.transaction(DRAFTS).objectStore(DRAFTS);
  if (!drafts) return;
  const [keys, texts] = [drafts.getAllKeys(), drafts.getAll()];
  await new Promise((resolve) => {
    drafts.transaction.oncomplete = resolve;
    drafts.transaction.onabort = resolve;
  });
  const copies = new Map(keys.result.map((key, index) => [String(key), texts.result[index] as string]));
  if (Number(copies.get(COUNT) ?? 0) <= Number(localStorage.getItem(COUNT))) return;
  for (const key of Object.keys(localStorage)) {
    if (key.startsWith(prefix) && !copies.has(key)) localStorage.removeItem(key);
  }
  for (const [key, text] of copies) if (key.startsWith(prefix) || key === COUNT) localStorage.setItem(key, text);
}
