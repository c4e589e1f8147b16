// The reserved shortcuts. Events of the system are only read while there are any.

const LOOK_MS = 30;

export function createHeldKeys<Key>(look: () => void) {
  const keys = new Map<number, Key>();
  let timer: NodeJS.Timeout | undefined;
  return {
    entries: () => [...keys],
    add(id: number, key: Key): void {
      keys.set(id, key);
      timer ??= setInterval(look, LOOK_MS).unref();
    },
    take(id: number): Key | undefined {
      const key = keys.get(id);
      keys.delete(id);
      if (keys.size === 0) {
        clearInterval(timer);
        timer = undefined;
      }
      return key;
    },
  };
}
