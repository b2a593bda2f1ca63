// How long something has been running, counted on the page second by second.

/** '01:02:05'; hours grow past 99. */
export function formatElapsed(seconds: number): string {
  const whole = Math.max(0, Math.floor(seconds));
  const parts = [Math.floor(whole / 3600), Math.floor(whole / 60) % 60, whole % 60];
  return parts.map((part) => String(part).padStart(2, '0')).join(':');
}

/**
 * Shows in the element how long it has been running, beginning with what the server says: the clocks of phones and tablets
 * may be wrong. Answers a function that ends it; it also ends when the element has left the page.
 */
export function showElapsed(element: HTMLElement, secondsSoFar: number): () => void {
  const start = performance.now() - secondsSoFar * 1000;
  const tick = () => {
    element.textContent = formatElapsed((performance.now() - start) / 1000);
  };
  const timer = setInterval(() => (element.isConnected ? tick() : clearInterval(timer)), 1000);
  tick();
  return () => clearInterval(timer);
}

/** Made once: for a week of a large company it writes thousands of times. */
const timeOfDay = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' });

/** '8:05 AM', in the reader's own time. */
export function formatTime(moment: string | Date): string {
  return timeOfDay.format(new Date(moment));
}
