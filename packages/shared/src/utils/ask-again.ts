// Repeats a request whose failure may pass by itself: after a second, and once more after some seconds.

const PAUSES_MS = [1000, 4000];

export async function askAgain<Answer>(
  ask: () => Promise<Answer>,
  mayPass: (error: unknown) => boolean,
  wait: (ms: number) => Promise<unknown>,
): Promise<Answer> {
  for (const pauseMs of PAUSES_MS) {
    try {
      return await ask();
    } catch (error) {
      if (!mayPass(error)) throw error;
    }
    await wait(pauseMs);
  }
  return ask();
}
