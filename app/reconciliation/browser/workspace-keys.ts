// The workspace without the mouse: move, tick, find, complete, leave.
import { field } from '../../frame/browser/form.ts';
import { openDialogs } from '../../frame/browser/modal-stack.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { moveCursorTo } from './find-lines.ts';
import { marked, shownLines, toggleSelectAll, toggleTransactionReconciliation } from './line-columns.ts';
import { isOpen } from './session-lines.ts';
import { reconciling } from './session-state.ts';

/**
 * Turns keys pressed anywhere in the page into cursor moves, ticks and clicks on the workspace's
 * buttons. One listener on the document lets go of keys that belong elsewhere and looks the others
 * up in `keys`, whose actions can still answer false to hand the key back. The cursor is shared
 * through `marked.cursorId`. Attaching needs its detaching, or the keys would go on working in
 * other views.
 */
const typedIn = 'input:not([type="checkbox"]), textarea, select, [contenteditable="true"]';

export function attachReconciliationKeyboard(): void {
  // Attaching twice does no harm: the browser keeps the same function only once per event.
  document.addEventListener('keydown', reconciliationKeyboardHandler);
}

export function detachReconciliationKeyboard(): void {
  document.removeEventListener('keydown', reconciliationKeyboardHandler);
}

/** Keys that a field, a button, a link or an open dialog has use for are theirs. */
function reconciliationKeyboardHandler(event: KeyboardEvent): void {
  const target = event.target as HTMLElement;
  if (event.defaultPrevented || openDialogs().length > 0 || target.closest(`${typedIn}, button, a, [popover]`)) return;
  const isCommand = event.ctrlKey || event.metaKey;
  if (event.altKey || (isCommand && event.key.toLowerCase() !== 'a')) return;
  const run = isCommand ? tickAll : keys[event.key];
  // The action runs as the last part of this condition, after Shift+Enter and a held Enter are
  // ruled out. Only a plain false gives the key back; undefined or a promise counts as handled.
  if (!run || (event.key === 'Enter' && (event.shiftKey || event.repeat)) || run(target) === false) return;
  event.preventDefault();
  event.stopPropagation();
}

/** False leaves the key to the browser. */
const keys: Record<string, (target: HTMLElement) => unknown> = {
  ArrowDown: (target) => moveCursor(target, 1),
  ArrowUp: (target) => moveCursor(target, -1),
  ' ': tickActive,
  '/': () => {
    // The handler's preventDefault comes after this and keeps the slash out of the field that now
    // has the focus.
    field('reconFind').focus();
    field('reconFind').select();
  },
  Enter: () => clickIfEnabled('completeReconciliation'),
  Escape: () => clickIfEnabled('resumeLater'),
};

function moveCursor(target: HTMLElement, step: 1 | -1): void {
  const lines = shownLines();
  const position = lines.findIndex(({ id }) => id === marked.cursorId);
  // Without a cursor among the shown lines both arrows go to the first one. Past either end there
  // is no line, and the cursor stays.
  const next = position < 0 ? lines[0] : lines[position + step];
  if (target !== document.body) target.blur();
  if (next) moveCursorTo(next);
}

/** Without a cursor the box that has the focus ticks itself. */
function tickActive(target: HTMLElement): boolean {
  const line = reconciling.lines.find(({ id }) => id === marked.cursorId);
  // On a box the answer is false and the browser toggles it; elsewhere it is true, which keeps
  // Space from scrolling the page.
  if (!line) return !target.matches('input');
  if (target !== document.body) target.blur();
  if (line.is_reconciled !== 2) void toggleTransactionReconciliation(line.id, isOpen(line));
  return true;
}

async function tickAll(): Promise<void> {
  // Asked before ticking, because afterwards the lines that were open no longer are.
  const hadOpen = shownLines().some(isOpen);
  if ((await toggleSelectAll(true)) && hadOpen) showNotice('All transactions selected', 'info');
}

function clickIfEnabled(id: string): boolean {
  const button = document.getElementById(id) as HTMLButtonElement;
  if (!button.disabled) button.click();
  return !button.disabled;
}
