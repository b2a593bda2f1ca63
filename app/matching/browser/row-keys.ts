// The list without the mouse: move, accept, ignore, assign, tick, take back.
import { openDialogs } from '../../frame/browser/modal-stack.ts';
import { mayWrite } from '../../frame/browser/state.ts';
import { updateMatchingSelection } from './batch-actions.ts';
import { activateLine, rowOf } from './review-list.ts';
import { findLine, isReady, review, shownLines } from './review-state.ts';
import { act, canUndo, undoLatest } from './undo-notice.ts';

const typedIn = 'input:not([type="checkbox"]), textarea, select, [contenteditable="true"]';

export function attachMatchingKeys(): void {
  document.addEventListener('keydown', onKey);
}

export function detachMatchingKeys(): void {
  document.removeEventListener('keydown', onKey);
}

/** Keys that a field, a button, a link or an open dialog has use for are theirs. */
function onKey(event: KeyboardEvent): void {
  const target = event.target as HTMLElement;
  const isElsewhere = target !== document.body && !target.closest('#matchingTransactionList, .content-title');
  if (event.defaultPrevented || isElsewhere || openDialogs().length > 0) return;
  if (event.ctrlKey || event.altKey || event.metaKey || target.closest(`${typedIn}, button, a, [popover]`)) return;
  const key = event.key.length === 1 ? event.key.toLowerCase() : event.key;
  const move = moves[key];
  if (move) move();
  else if (!actions[key] || review.activeId === null) return;
  // A key that is held down must not settle line after line.
  else if (!event.repeat && mayWrite()) void work(key);
  event.preventDefault();
}

/** Keys that are pressed while a line is on its way count for the next one. */
const waiting: string[] = [];
let isAtWork = false;

async function work(key: string): Promise<void> {
  waiting.push(key);
  if (isAtWork) return;
  isAtWork = true;
  try {
    while (waiting.length > 0) {
      const action = actions[waiting.shift()!]!;
      // After a refusal, or in a field, they would mean something else.
      if (review.activeId === null || (await action(review.activeId)) === false) return;
    }
  } finally {
    waiting.length = 0;
    isAtWork = false;
  }
}

const moves: Record<string, () => void> = {
  ArrowDown: () => moveBy(1),
  j: () => moveBy(1),
  ArrowUp: () => moveBy(-1),
  k: () => moveBy(-1),
};

/** False ends what was pressed ahead. */
const actions: Record<string, (id: number) => unknown> = {
  Enter: acceptOrAssign,
  i: (id) => act(id, 'ignore'),
  ' ': tick,
  a: (id) => focusPicker(id, 'account'),
  p: (id) => focusPicker(id, 'payee'),
  m: (id) => {
    rowOf(id)?.querySelector<HTMLElement>('[data-act="menu"]')?.click();
    return false;
  },
  u: () => canUndo() && undoLatest(),
};

function moveBy(step: 1 | -1): void {
  const ids = shownLines().map((line) => line.id);
  const place = review.activeId === null ? -1 : ids.indexOf(review.activeId);
  const next = place < 0 ? ids[0] : (ids[place + step] ?? ids[place]);
  if (next !== undefined) activateLine(next);
}

/** What lacks only its account asks for that. */
function acceptOrAssign(id: number): unknown {
  const line = findLine(id);
  return line && !isReady(line) && line.status === 'pending' ? focusPicker(id, 'account') : act(id, 'accept');
}

function focusPicker(id: number, kind: 'account' | 'payee'): boolean {
  rowOf(id)?.querySelector<HTMLElement>(`.bm-combo[data-kind="${kind}"]`)?.focus();
  return false;
}

function tick(id: number): void {
  const row = rowOf(id)!;
  const box = row.querySelector<HTMLInputElement>('.matching-checkbox')!;
  box.checked = !box.checked;
  updateMatchingSelection();
  row.focus();
}
