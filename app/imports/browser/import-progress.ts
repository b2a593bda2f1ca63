// Covers the window while one long request runs, so that nobody changes what is being imported.
import { drawInto, html } from '../../frame/browser/draw.ts';
import styles from './import-progress.css' with { type: 'text' };

export interface ProgressOptions {
  title?: string;
  /** For work whose length nobody knows. */
  indeterminate?: boolean;
  /** What is being done, and how much of it. */
  label?: string;
}

const stylesId = 'import-progress-styles';
const finishedMs = 900;
/** A reason takes longer to read. */
const failedMs = 2500;

let overlay: HTMLElement | null = null;
let formerFocus: HTMLElement | null = null;
let removal: ReturnType<typeof setTimeout> | undefined;

/**
 * `start`, and once the request has answered `finish` or `fail`, before any other notice. The overlay goes by itself; another
 * start takes its place at once.
 */
export const ImportProgress = {
  start({ title = 'Importing…', indeterminate = false, label = '' }: ProgressOptions = {}): void {
    addStylesOnce();
    remove();
    formerFocus = document.activeElement as HTMLElement | null;
    overlay = drawInto(
      document.body,
      // The keyboard stays here too: behind the overlay it would press what the mouse can't.
      html`<div id="importProgressOverlay" role="status" tabindex="-1" @keydown=${(event: Event) => event.preventDefault()}>
        <div class="ip-card"><div class="ip-title">${title}</div>
          <div class="ip-track"><div class=${indeterminate ? 'ip-fill ip-indeterminate' : 'ip-fill'}></div></div>
          <div class="ip-percent"></div><div class="ip-label">${label}</div></div></div>`,
    );
    overlay.focus();
  },
  finish(message: string): void {
    end('ip-success', message, finishedMs);
  },
  fail(message: string): void {
    end('ip-error', message, failedMs);
  },
};

function end(outcome: 'ip-success' | 'ip-error', message: string, stayMs: number): void {
  if (!overlay) return;
  const fill = overlay.querySelector<HTMLElement>('.ip-fill')!;
  fill.className = `ip-fill ${outcome}`;
  fill.style.width = '100%';
  overlay.querySelector('.ip-label')!.textContent = message;
  clearTimeout(removal);
  removal = setTimeout(remove, stayMs);
}

function remove(): void {
  clearTimeout(removal);
  const hadFocus = overlay?.contains(document.activeElement);
  overlay?.remove();
  overlay = null;
  if (hadFocus) formerFocus?.focus({ preventScroll: true });
}

function addStylesOnce(): void {
  if (document.getElementById(stylesId)) return;
  document.head.append(Object.assign(document.createElement('style'), { id: stylesId, textContent: styles }));
}
