// Where the user chooses how accounts are shown: a block in the settings, and the banner that tells of it once.
import { draw, drawInto, html } from '../../../frame/browser/draw.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { switchRow } from '../../../frame/browser/main-app/setting-row.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { readStored, writeStored } from '../../../frame/browser/storage.ts';
import { showContent } from '../../../frame/browser/view.ts';
import {
  type AccountSortMode,
  getAccountSortMode,
  getShowAccountNumbers,
  hasStoredDisplay,
  KEY_BANNER,
  storeAccountDisplay,
} from './account-display.ts';

/**
 * Draws the controls for account numbers and sorting, and a banner that points to them. Both
 * handlers store the choice first and then call renderAccountDisplayPref, which reads everything
 * back from account-display.ts, so the controls show the effective setting and not merely the last
 * click. The banner appears only while its key is absent from storage, and either of its buttons
 * sets that key.
 */
const bannerId = 'accountDisplayPrefBanner';

/** Draws the block of the settings. */
export async function showAccountDisplaySettings(container: HTMLElement): Promise<void> {
  // Without the chart nothing can be said about what it suggests.
  await accountList.load();
  draw(
    container,
    html`${switchRow({
      id: 'accountShowNumbersToggle',
      title: 'Show account numbers in account lists',
      hint: html`<span id="accountDisplayStatus"></span>`,
      onChange: onAccountShowNumbersToggle,
    })}
      <div class="setting"><div><label for="accountSortModeSelect"><strong>Sort accounts by</strong></label>
          <p id="accountSortModeNote" class="hidden"></p></div>
        <select id="accountSortModeSelect" class="form-select" @change=${onAccountSortModeChange}>
          <option value="name">Name</option>
          <option value="number">Account number</option>
        </select></div>`,
  );
  // The template leaves the controls without their state, so this has to follow the drawing.
  renderAccountDisplayPref();
}

/**
 * Brings the switch, the select and both notes in line with the effective setting.
 */
function renderAccountDisplayPref(): void {
  const toggle = numbersToggle();
  const select = sortSelect();
  // The block may not be on the page, and then there is nothing to update.
  if (!toggle || !select) return;
  const showsNumbers = getShowAccountNumbers();
  toggle.checked = showsNumbers;
  // While numbers are hidden this is 'name', even if 'number' is stored. The stored choice
  // survives, so showing the numbers again brings 'number' back.
  select.value = getAccountSortMode();
  select.disabled = !showsNumbers;
  const note = document.getElementById('accountSortModeNote')!;
  note.classList.toggle('hidden', showsNumbers);
  note.textContent = showsNumbers
    ? ''
    : 'Sorting by account number is unavailable while numbers are hidden — the order would have nothing on screen to explain it.';
  document.getElementById('accountDisplayStatus')!.textContent = hasStoredDisplay()
    ? 'Using your saved choice.'
    : 'Set automatically from your chart of accounts.';
}

function onAccountShowNumbersToggle(): void {
  const show = numbersToggle()!.checked;
  // Only the changed half is passed; the stored sort order stays as it was.
  storeAccountDisplay({ show });
  renderAccountDisplayPref();
  showNotice(
    show ? 'Account numbers will now appear in account lists' : 'Account numbers hidden in account lists',
    'success',
  );
}

function onAccountSortModeChange(): void {
  // The cast holds because the select offers just 'name' and 'number'.
  const sort = sortSelect()!.value as AccountSortMode;
  storeAccountDisplay({ sort });
  renderAccountDisplayPref();
  showNotice(sort === 'number' ? 'Accounts now sort by account number' : 'Accounts now sort alphabetically', 'success');
}

/** Tells of the choice, until the user has seen it. */
export function maybeShowAccountDisplayBanner(): void {
  // An empty account list gives only a provisional answer, and the banner would describe a chart
  // that isn't loaded. Any stored value, whatever it says, counts as seen.
  const isDue = readStored(KEY_BANNER) === null && accountList.current().length > 0;
  // The check by id keeps a second call from adding a second banner.
  if (!isDue || document.getElementById(bannerId)) return;
  drawInto(
    document.getElementById('mainApp')!,
    html`<div id=${bannerId} class="bottom-banner" role="status">
      <p><strong>New:</strong> you can choose whether account numbers appear in account lists, and how accounts are sorted.
        <span class="text-muted">${
          getShowAccountNumbers()
            ? 'Your chart uses account numbers, so they are shown and accounts sort by number.'
            : 'Your chart mostly has no account numbers, so they are hidden and accounts sort A-Z.'
        }</span></p>
      <button type="button" class="btn btn-small" @click=${openAccountDisplaySettings}>Open setting</button>
      <button type="button" class="btn btn-small btn-quiet" @click=${dismissAccountDisplayBanner}>Dismiss</button>
    </div>`,
  );
}

function dismissAccountDisplayBanner(): void {
  document.getElementById(bannerId)?.remove();
  writeStored(KEY_BANNER, 'true');
}

/**
 * Opening the settings also counts as having seen the banner. It works without a banner on the
 * page too, since the removal tolerates a missing element.
 */
export async function openAccountDisplaySettings(): Promise<void> {
  dismissAccountDisplayBanner();
  await showContent('settings', 'my-preferences');
}

/**
 * Null while the block isn't drawn. The change handlers may assert the element, because they run
 * from the controls themselves.
 */
function numbersToggle(): HTMLInputElement | null {
  return document.getElementById('accountShowNumbersToggle') as HTMLInputElement | null;
}

function sortSelect(): HTMLSelectElement | null {
  return document.getElementById('accountSortModeSelect') as HTMLSelectElement | null;
}
