// What the dialogs of board packs have in common.
import { draw, html, nothing } from '../../../frame/browser/draw.ts';

export function nameDialog(modal: HTMLElement, title: string, subtitle = ''): void {
  modal.querySelector('.modal-title')!.textContent = title;
  modal.querySelector('.modal-subtitle')!.textContent = subtitle;
}

const patienceMs = 2000;

/** Says what takes so long, and counts the seconds, until the work has ended. What stood there comes back when it fails. */
export async function showProgress<Result>(
  place: HTMLElement,
  title: string,
  details: string,
  work: () => Promise<Result>,
): Promise<Result> {
  const usual = [...place.childNodes];
  const startedAt = Date.now();
  draw(
    place,
    html`<div class="pack-progress" role="status"><span class="spinner" aria-hidden="true"></span><strong>${title}</strong>
      ${details ? html`<p class="text-muted">${details}</p>` : nothing}<p class="text-muted" data-elapsed></p></div>`,
  );
  const timer = setInterval(() => {
    const elapsed = Date.now() - startedAt;
    const line = place.querySelector('[data-elapsed]');
    if (line && elapsed >= patienceMs) line.textContent = `${Math.floor(elapsed / 1000)} seconds`;
  }, 500);
  try {
    return await work();
  } catch (error) {
    place.replaceChildren(...usual);
    throw error;
  } finally {
    clearInterval(timer);
  }
}
