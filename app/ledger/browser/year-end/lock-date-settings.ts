// The block of the settings that closes all days up to a date: nothing can be posted, changed or voided there.
import { draw, html } from '../../../frame/browser/draw.ts';
import { formatDateDisplay, toLocalDateStr } from '../../../frame/browser/local-dates.ts';
import { settingRow } from '../../../frame/browser/main-app/setting-row.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';

interface LockDate {
  lock_date: string | null;
  set_at: string | null;
}

/** Draws the block of the settings, with the stored date from the start: it would replace what is typed meanwhile. */
export async function showLockDateSettings(container: HTMLElement): Promise<void> {
  const lock = await readLockDate();
  draw(
    container,
    html`<form @submit=${saveFinancialLockDate}>
      ${settingRow(
        'Lock all transactions on or before',
        html`<input class="form-input writes" type="date" id="financialLockDate">`,
        html`<span id="lockDateStatus" role="status"></span>`,
      )}
      <div class="save-bar writes"><span>Only administrators of the company can move the lock date.</span>
        <button type="button" class="btn btn-quiet" id="clearLockDate" @click=${clearFinancialLockDate}>Remove Lock Date</button>
        <button type="submit" class="btn btn-primary">Set Lock Date</button></div>
    </form>`,
  );
  showLockDate(lock);
}

export async function loadFinancialLockDate(): Promise<void> {
  showLockDate(await readLockDate());
}

const readLockDate = () => request<LockDate>('GET', '/api/settings/lock-date');

function showLockDate(lock: LockDate): void {
  field().value = lock.lock_date ?? '';
  document.getElementById('clearLockDate')!.classList.toggle('hidden', lock.lock_date === null);
  draw(document.getElementById('lockDateStatus')!, statusTemplate(lock));
}

export async function saveFinancialLockDate(): Promise<void> {
  const { value: date } = field();
  if (date === '') showNotice('Please select a lock date', 'error');
  else await changeLockDate(date, `Financial lock date set to ${formatDateDisplay(date)}`);
}

export async function clearFinancialLockDate(): Promise<void> {
  await changeLockDate(null, 'Financial lock date removed — all periods are now open');
}

/** A refusal throws: the page shows the server's sentence, and the block stays as it is. */
async function changeLockDate(date: string | null, done: string): Promise<void> {
  await request('PUT', '/api/settings/lock-date', { lock_date: date });
  showNotice(done, 'success');
  await loadFinancialLockDate();
}

function statusTemplate({ lock_date: date, set_at: setAt }: LockDate): string {
  if (date === null) return 'No lock date set. All periods are open for editing.';
  const setOn = formatDateDisplay(toLocalDateStr(setAt)) || 'unknown';
  return `Lock active: Transactions on or before ${formatDateDisplay(date)} are locked. Set on ${setOn}.`;
}

function field(): HTMLInputElement {
  return document.getElementById('financialLockDate') as HTMLInputElement;
}
