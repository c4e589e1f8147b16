/**
 * Runs a browser request. If it fails, the error is only logged: the panel doesn't change, and errors of web pages are
 * shown in the activity line.
 */
export async function attempt(step: string, call: () => Promise<unknown>): Promise<void> {
  try {
    await call();
  } catch (error) {
    console.error(`[受管浏览器] ${step}失败:`, error);
  }
}
