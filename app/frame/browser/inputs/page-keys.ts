// Keys and wheel as every form of the page understands them.

import { todayLocal } from '../local-dates.ts';
import { moveThroughMenu } from '../menu-keys.ts';
import { watchDateKeys } from './date-keys.ts';

/** Page-wide listeners; called once, when the page starts. */
export function watchPageKeys(): void {
  watchDateKeys();
  document.addEventListener('keydown', fillToday);
  document.addEventListener('keydown', moveBetweenTabs);
  // A form that the browser sends by itself loads the page again, and all that was typed is gone.
  document.addEventListener('submit', (event) => event.preventDefault());
  document.addEventListener('focusin', ({ target }) => {
    if (target instanceof HTMLSelectElement) attachSelectWheelHandler(target);
  });
}

/** Makes Enter save a form that has no submit button. Only the first call for a form counts. */
export function wireEnterKeyForForm(formId: string, saveFn?: () => unknown): void {
  const form = document.getElementById(formId);
  if (!form || form.dataset.enterKeyWired === '1') return;
  form.dataset.enterKeyWired = '1';
  form.addEventListener('keydown', (event) => {
    const field = event.target as HTMLElement;
    if (event.key !== 'Enter' || hasModifier(event) || event.shiftKey || event.defaultPrevented) return;
    if (field.matches('textarea, button, a')) return;
    if (field instanceof HTMLSelectElement) {
      event.preventDefault();
      focusNextFormField(form, field);
      return;
    }
    const list = field.parentElement?.querySelector('.autocomplete-dropdown');
    if (list?.checkVisibility() || !saveFn) return;
    event.preventDefault();
    saveFn();
  });
}

/** One notch of the wheel moves one option, and only while the list has the focus. */
export function attachSelectWheelHandler(select: HTMLSelectElement): void {
  if (select.dataset.wheelWired) return;
  select.dataset.wheelWired = '1';
  select.addEventListener(
    'wheel',
    (event) => {
      if (document.activeElement !== select) return;
      event.preventDefault();
      event.stopPropagation();
      const step = event.deltaY > 0 ? 1 : -1;
      let next = select.selectedIndex + step;
      while (select.options[next]?.disabled) next += step;
      if (next < 0 || next >= select.length) return;
      select.selectedIndex = next;
      select.dispatchEvent(new Event('change', { bubbles: true }));
    },
    { passive: false },
  );
}

/** T in a date field is today. */
function fillToday(event: KeyboardEvent): void {
  const field = event.target;
  if (event.key.toLowerCase() !== 't' || hasModifier(event)) return;
  if (!(field instanceof HTMLInputElement) || field.type !== 'date' || field.disabled || field.readOnly) return;
  event.preventDefault();
  field.value = todayLocal();
  field.dispatchEvent(new Event('input', { bubbles: true }));
  field.dispatchEvent(new Event('change', { bubbles: true }));
}

/** Only the focus moves: each tab reads its data when it is chosen. */
function moveBetweenTabs(event: KeyboardEvent): void {
  const tabs = (event.target as Element).closest<HTMLElement>('[role="tablist"]');
  if (tabs && /^(ArrowLeft|ArrowRight|Home|End)$/.test(event.key)) moveThroughMenu(tabs, event);
}

function focusNextFormField(form: HTMLElement, field: HTMLElement): void {
  const fields = [...form.querySelectorAll<HTMLInputElement>('input, select, textarea')].filter(
    (candidate) => !candidate.disabled && candidate.tabIndex >= 0 && candidate.checkVisibility(),
  );
  fields[fields.indexOf(field as HTMLInputElement) + 1]?.focus();
}

function hasModifier(event: KeyboardEvent): boolean {
  return event.ctrlKey || event.altKey || event.metaKey;
}
