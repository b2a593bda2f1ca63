// Which date a form gets that a template fills: the template's next one, or today's. It belongs to this device.
import { draw } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { switchRow } from '../../../frame/browser/main-app/setting-row.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { readStored, writeStored } from '../../../frame/browser/storage.ts';

/**
 * Keeps one choice in the browser's storage and offers a switch for it. The stored text is the
 * single source: drawing and refreshing the switch both read it, and toggling writes it back.
 */
const key = 'memorizedManualDateToday';
const toggleId = 'memorizedManualDateToggle';

/**
 * Only the text "true" counts as on, so with nothing stored a form gets the next scheduled date.
 */
export const memorizedManualDateUsesToday = (): boolean => readStored(key) === 'true';

export function showDatePreference(container: HTMLElement): void {
  draw(
    container,
    switchRow({
      id: toggleId,
      title: 'Date them today',
      hint: 'When you create a transaction from a template by hand, its form opens with today’s date instead of the next scheduled one.',
      isOn: memorizedManualDateUsesToday(),
      onChange: onMemorizedManualDateToggle,
    }),
  );
}

export function renderMemorizedDatePref(): void {
  const toggle = field(toggleId);
  // The switch may not be on the page, in which case there is nothing to refresh.
  if (toggle) toggle.checked = memorizedManualDateUsesToday();
}

export function onMemorizedManualDateToggle(): void {
  const usesToday = field(toggleId).checked;
  // The success notice is shown only if the choice could be written.
  if (!writeStored(key, String(usesToday))) return;
  const date = usesToday ? 'now default to today’s date' : 'use the next scheduled date';
  showNotice(`Manually-created memorized transactions will ${date}`, 'success');
}
