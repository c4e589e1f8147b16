/** The panel shows no failures of its own calls: it stays as it was, and what went wrong in a page stands in the trace. */
export async function attempt(step: string, call: () => Promise<unknown>): Promise<void> {
  try {
    await call();
  } catch (error) {
    console.error(`[受管浏览器] ${step}失败:`, error);
  }
}
