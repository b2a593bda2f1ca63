/** Resolves when the page has a moment, at the latest after this time. */
export function untilIdle(timeoutMs: number): Promise<unknown> {
  // Safari doesn't tell.
  if (!('requestIdleCallback' in window)) return new Promise((resolve) => setTimeout(resolve, 50));
  return new Promise((resolve) => requestIdleCallback(resolve, { timeout: timeoutMs }));
}
