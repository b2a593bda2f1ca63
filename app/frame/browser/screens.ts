// The full-window screens, of which exactly one is shown.
import { draw, html } from './draw.ts';
import { freezeNudgeNow } from './health/freeze-watchdog.ts';
import { publishedFunction } from './publish.ts';

type ScreenId = 'loginScreen' | 'registerScreen' | 'passwordChangeScreen' | 'mainApp';

/** With null none is shown, as behind the form for the first company. */
export function showScreen(id: ScreenId | null): void {
  publishedFunction('__hideBootSplash')?.();
  for (const screen of document.querySelectorAll('.screen')) screen.classList.toggle('hidden', screen.id !== id);
  // The swap happens outside of what the watchdog sees.
  if (id !== null && id !== 'mainApp') freezeNudgeNow(`screen:${id.replace('Screen', '')}`);
}

export function isScreenShown(id: ScreenId): boolean {
  return document.getElementById(id)?.classList.contains('hidden') === false;
}

/** Notes the moment from which the user can work: the first field has the focus and its handlers. */
export function markUsable(): void {
  performance.mark('usable');
}

export type MessageKind = 'success' | 'error' | 'warning' | 'info';

/** Writes a message into a screen's own place for it; an empty one empties the place. */
export function showMessage(elementId: string, message: unknown, type: MessageKind | string = 'info'): void {
  const place = document.getElementById(elementId);
  if (!place) {
    console.warn('No place for a message:', elementId);
    return;
  }
  const kind = ['success', 'error', 'warning'].includes(type) ? ` message-${type}` : '';
  draw(
    place,
    message ? html`<div class="message${kind}" role=${type === 'error' ? 'alert' : 'status'}>${message}</div>` : null,
  );
}
