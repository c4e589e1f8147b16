// A step that takes longer than two seconds says in one line what it does; a quick one stays silent.

const PATIENCE_MS = 2000;

export async function announce<T>(what: string, step: () => Promise<T>): Promise<T> {
  const timer = setTimeout(() => console.log(`${what} …`), PATIENCE_MS);
  try {
    return await step();
  } finally {
    clearTimeout(timer);
  }
}
