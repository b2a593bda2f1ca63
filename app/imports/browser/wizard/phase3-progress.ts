// How far the import of the history is, as the server tells it.
import { drawInto, html } from '../../../frame/browser/draw.ts';
import { eventSocket } from '../../../frame/browser/requests/event-socket.ts';

/**
 * Covers the page with an overlay during the import and moves its bar, count and stage text as
 * events come in over the socket. Showing the overlay resets it, takes the focus and makes sure
 * the current socket is listened to; hiding it gives the focus back. The handler stays on the
 * socket after that, so isShown decides whether an event is drawn.
 */
interface ProgressEvent {
  stage?: string;
  current?: number;
  total?: number;
  percentage?: number;
}

const stages: Record<string, string> = { starting: 'Starting…', finalizing: 'Finalizing…' };

let isShown = false;
let formerFocus: HTMLElement | null = null;
let followed: ReturnType<typeof eventSocket> = null;

const part = (name: string) => document.getElementById(`p3Progress${name}`)!;

export function showPhase3ProgressOverlay(total = 0): void {
  if (!document.getElementById('p3ProgressOverlay')) drawInto(document.body, overlayTemplate());
  part('Overlay').classList.remove('hidden');
  part('Bar').style.width = '0%';
  part('Pct').textContent = '0%';
  part('Count').textContent = `0 of ${total} transactions`;
  part('Stage').textContent = 'Starting…';
  // A second call while the overlay is up must not record the overlay itself as the place to
  // return to.
  if (!isShown) formerFocus = document.activeElement as HTMLElement | null;
  isShown = true;
  part('Overlay').focus();
  ensurePhase3ProgressListener();
}

export function hidePhase3ProgressOverlay(): void {
  const overlay = document.getElementById('p3ProgressOverlay');
  // Read before the overlay is hidden, since an element that is no longer displayed can lose the
  // focus. If the focus is elsewhere by then, it is left there.
  const hadFocus = overlay?.contains(document.activeElement);
  isShown = false;
  overlay?.classList.add('hidden');
  if (hadFocus) formerFocus?.focus({ preventScroll: true });
}

/** Each sign-in has a connection of its own. */
export function ensurePhase3ProgressListener(): void {
  const socket = eventSocket();
  // Without this check the same socket would get a further handler at every import. A null socket
  // is remembered too, and differs from the real one that may follow.
  if (socket === followed) return;
  followed = socket;
  socket?.on('import-progress', showProgressOf);
}

function showProgressOf(event: ProgressEvent | null): void {
  if (!isShown || !event) return;
  // Missing or unreadable values become 0, fractions are cut off and the rest is held within the
  // bar: 57.9 gives 57, 130 gives 100.
  const percentage = Math.min(Math.max(Math.trunc(Number(event.percentage) || 0), 0), 100);
  part('Bar').style.width = `${percentage}%`;
  part('Pct').textContent = `${percentage}%`;
  // An event without a total leaves the last count standing.
  if (event.total) part('Count').textContent = `${event.current ?? 0} of ${event.total} transactions`;
  part('Stage').textContent = stages[event.stage ?? ''] ?? 'Importing transactions…';
}

const overlayTemplate =
  () => html`<div id="p3ProgressOverlay" role="status" tabindex="-1" @keydown=${(event: Event) => event.preventDefault()}>
  <div class="p3-progress"><h3>Importing Transactions</h3><p id="p3ProgressStage"></p>
    <div class="p3-track"><div id="p3ProgressBar"></div></div>
    <p class="p3-counts"><span id="p3ProgressCount"></span><span id="p3ProgressPct"></span></p>
    <p class="text-muted text-small">Please don't close this window. Large imports can take several minutes — progress updates here as transactions process.</p>
  </div></div>`;
