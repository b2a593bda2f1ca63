// The overlay for work that the user has to wait for. Overlapping work shares it: it goes with the last.
import { drawInto, html } from './draw.ts';

let waiting = 0;

export function showLoading(message = 'Loading...'): void {
  waiting += 1;
  if (!document.getElementById('loading-overlay'))
    drawInto(
      document.body,
      html`<div id="loading-overlay" role="status">
        <div class="loading-box"><div class="spinner"></div><div id="loading-message"></div></div>
      </div>`,
    );
  tellProgress(message);
}

/** Says in the overlay how far the work is. */
export function tellProgress(message: string): void {
  const text = document.getElementById('loading-message');
  if (text) text.textContent = message;
}

export function hideLoading(): void {
  waiting = Math.max(0, waiting - 1);
  if (waiting === 0) document.getElementById('loading-overlay')?.remove();
}

/** Removes the overlay whoever still waits, after an error. */
export function forceHideLoading(): void {
  waiting = 0;
  hideLoading();
}

/** The function with the overlay shown while it runs. */
export function withLoading<Args extends unknown[], Result>(
  work: (...args: Args) => Promise<Result> | Result,
  message?: string,
): (...args: Args) => Promise<Result> {
  return async (...args) => {
    showLoading(message);
    try {
      return await work(...args);
    } finally {
      hideLoading();
    }
  };
}
