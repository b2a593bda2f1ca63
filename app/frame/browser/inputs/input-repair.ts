// Repairs for windows whose engine loses track of the keyboard or the mouse: keys that count as held after they were
// released, characters that never reach their field, and presses that leave the focus elsewhere.
import { sendFreezeTelemetry } from '../health/freeze-watchdog.ts';

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

const fields = 'input, textarea, select';
const segmentedTypes = new Set(['date', 'datetime-local', 'time', 'month', 'week']);
const modifiers = new Set(['Shift', 'Control', 'Alt']);
const shiftedKeysUntilReset = 5;
const inputDueMs = 200;
const inputGivenUpMs = 1_000;
const inputCheckMs = 300;

let consecutiveModifierEvents = 0;
let lastTyped: { field: HTMLInputElement | HTMLTextAreaElement; at: number } | null = null;
let pendingFocus: { target: Field; focusedBefore: Element | null } | null = null;
let isRefocusing = false;

/** Listens for the page's whole life, before any element does. */
export function startInputRepair(options: { isDesktop: boolean }): void {
  watchModifiers();
  watchTyping();
  watchClickFocus();
  if (options.isDesktop) document.addEventListener('mousedown', repairPress, true);
  // Taking the focus away for a moment is no leaving of the field, and must not look like one to the screens.
  for (const type of ['blur', 'focus', 'focusin', 'focusout'])
    window.addEventListener(type, (event) => isRefocusing && event.stopImmediatePropagation(), true);
}

/** Tells the engine that no modifier key is held. */
export function fireModifierReset(): void {
  console.warn('Stuck modifier key detected — resetting keyboard state');
  consecutiveModifierEvents = 0;
  for (const key of modifiers)
    document.dispatchEvent(new KeyboardEvent('keyup', { key, code: `${key}Left`, bubbles: true, cancelable: true }));
}

/** Makes the page redraw its layers, so that clicks land where things are shown. */
export function forceCompositorReflow(): void {
  const { style } = document.body;
  style.transform = 'translateZ(0)';
  requestAnimationFrame(() => style.removeProperty('transform'));
}

function watchModifiers(): void {
  const forget = () => {
    consecutiveModifierEvents = 0;
  };
  document.addEventListener(
    'keydown',
    (event) => {
      consecutiveModifierEvents = event.shiftKey && event.key.length === 1 ? consecutiveModifierEvents + 1 : 0;
      if (consecutiveModifierEvents < shiftedKeysUntilReset) return;
      fireModifierReset();
      const field = document.activeElement;
      if (isTextField(field)) refocus(field);
    },
    true,
  );
  document.addEventListener('keyup', (event) => event.isTrusted && modifiers.has(event.key) && forget(), true);
  window.addEventListener('focus', forget);
  document.addEventListener('visibilitychange', forget);
}

function watchTyping(): void {
  document.addEventListener(
    'keydown',
    (event) => {
      const isCharacter = event.key.length === 1 && !event.ctrlKey && !event.altKey && !event.metaKey;
      const field = event.target;
      if (isCharacter && isTextField(field) && isUsable(field)) lastTyped = { field, at: performance.now() };
    },
    true,
  );
  // A key that a screen handled itself brings no input, and needs none.
  const arrived = () => {
    lastTyped = null;
  };
  document.addEventListener('input', arrived, true);
  window.addEventListener('keydown', (event) => event.defaultPrevented && arrived());
  setInterval(() => {
    const age = lastTyped ? performance.now() - lastTyped.at : 0;
    if (!lastTyped || age <= inputDueMs) return;
    const { field } = lastTyped;
    lastTyped = null;
    if (age >= inputGivenUpMs || document.activeElement !== field) return;
    console.warn('IME desync detected — reconnecting input');
    refocus(field);
  }, inputCheckMs);
}

function watchClickFocus(): void {
  document.addEventListener(
    'mousedown',
    ({ target }) => {
      pendingFocus = isField(target) && isUsable(target) ? { target, focusedBefore: document.activeElement } : null;
    },
    true,
  );
  document.addEventListener(
    'mouseup',
    () => {
      const press = pendingFocus;
      pendingFocus = null;
      // It has arrived. On a busy page the user may have gone back by the next frame.
      if (!press || document.activeElement === press.target) return;
      requestAnimationFrame(() => {
        // Where the press itself moved the focus on, as to a dialog that it opened, nothing was lost.
        const { activeElement } = document;
        const isLost = activeElement === document.body || activeElement === press.focusedBefore;
        if (isLost && activeElement !== press.target) press.target.focus();
      });
    },
    true,
  );
}

const pressable =
  'button, a, option, optgroup, select, label, input, textarea, [onclick], .btn, .autocomplete-item, ' +
  '.autocomplete-dropdown, .modal-close, .dropdown-menu, [role="button"], [role="listbox"], [role="option"]';

/** A press that landed beside the field under the pointer is handed to that field, if both lie in one screen. */
function repairPress(event: MouseEvent): void {
  const pressed = event.target as Element;
  if (event.button !== 0 || pressed.closest(pressable)) return;
  const screen = pressed.closest('.modal, .content-section, .screen');
  const field = document
    .elementsFromPoint(event.clientX, event.clientY)
    .find((element): element is Field => isField(element) && isUsable(element) && element.checkVisibility());
  if (!field || !screen || field.closest('.modal, .content-section, .screen') !== screen) return;
  event.preventDefault();
  event.stopPropagation();
  console.warn('A press landed beside its field:', field.id || field.type);
  field.focus();
  forceCompositorReflow();
  sendFreezeTelemetry('corrected', { field: field.id || field.type });
}

/** Takes the focus away and gives it back at the next frame, with the caret where it was. */
function refocus(field: HTMLInputElement | HTMLTextAreaElement): void {
  const { selectionStart, selectionEnd } = field;
  let hasLostChange = false;
  const keepChange = (event: Event) => {
    event.stopImmediatePropagation();
    hasLostChange = true;
  };
  window.addEventListener('change', keepChange, { capture: true });
  isRefocusing = true;
  field.blur();
  window.removeEventListener('change', keepChange, { capture: true });
  requestAnimationFrame(() => {
    field.focus();
    isRefocusing = false;
    // Fields without a caret have no selection.
    if (selectionStart !== null) field.setSelectionRange(selectionStart, selectionEnd);
    if (hasLostChange) announceChangeOnLeaving(field);
  });
}

/** The engine has spent its change event on the repair; the screen gets it when the user really leaves. */
function announceChangeOnLeaving(field: HTMLElement): void {
  const leaving = new AbortController();
  const once = { once: true, signal: leaving.signal };
  field.addEventListener('change', () => leaving.abort(), once);
  field.addEventListener('blur', () => field.dispatchEvent(new Event('change', { bubbles: true })), once);
}

function isField(target: unknown): target is Field {
  return target instanceof Element && target.matches(fields);
}

function isTextField(target: unknown): target is HTMLInputElement | HTMLTextAreaElement {
  return isField(target) && !(target instanceof HTMLSelectElement) && !segmentedTypes.has(target.type);
}

function isUsable(field: Field): boolean {
  return !field.disabled && !('readOnly' in field && field.readOnly);
}
