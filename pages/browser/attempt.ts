/** A failed call is only logged: the panel stays as it was, and the trace tells what went wrong in a page. */
export async function attempt(step: string, call: () => Promise<unknown>): Promise<void> {
  try {
    await call();
  } catch (error) {
    console.error(`[受管浏览器] ${step}失败:`, error);
  }
}
