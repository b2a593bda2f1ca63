// Hands the approved hours of a pay period to payroll, as a file. The last files can be had again: a download may get lost.
import { saveFile } from '../../../frame/browser/downloads.ts';
import { draw, html, nothing } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatMoment } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request, requestFile } from '../../../frame/browser/request.ts';
import { booksKey } from '../../../frame/browser/requests/remote-client.ts';
import { readStored, writeStored } from '../../../frame/browser/storage.ts';
import type { PayrollFile } from '../../common/time-clock.ts';

/**
 * Both are set by openPayrollExport before the dialog opens, because onOpen and download read
 * them.
 */
let period: { start: string; end: string };
let onMarked: () => unknown;

/**
 * Worked out at each use and not once, since `booksKey()` may change while the page stays open.
 * Each key remembers a company code of its own.
 */
const codeKey = () => `adpCompanyCode.${booksKey()}`;

mountModal({
  id: 'payrollExportModal',
  title: 'Export to Payroll',
  size: 'small',
  saveText: 'Download CSV',
  body: html`<p>Exports approved hours for the selected pay period. Only entries not previously exported are included.</p>
    <div class="form-grid">
      <label class="field"><span>Pay Period Start</span><input class="form-input" type="date" id="tcaExpStart" required></label>
      <label class="field"><span>Pay Period End</span><input class="form-input" type="date" id="tcaExpEnd" required></label></div>
    <label class="field"><span>Format</span><select class="form-select" id="tcaExpFormat" @change=${showCode}>
      <option value="gusto">Gusto-compatible CSV</option><option value="adp">ADP-compatible CSV</option></select></label>
    <label class="field" id="tcaExpCodeField"><span>Company code</span><input class="form-input" id="tcaExpCode" autocomplete="off">
      <small class="field-hint">ADP has given it to you.</small></label>
    <label class="checkbox"><input type="checkbox" id="tcaExpMark"> Mark as exported (locks entries from further edits)</label>
    <div id="tcaExpLast"></div>`,
  // The dialog is built once and used again, so each opening overwrites the dates, the tick and
  // the code left from last time. The format stays as chosen, and showCode then fits the code
  // field to it.
  async onOpen() {
    field('tcaExpStart').value = period.start;
    field('tcaExpEnd').value = period.end;
    field('tcaExpMark').checked = true;
    field('tcaExpCode').value = readStored(codeKey()) ?? '';
    showCode();
    await showLastFile();
  },
  save: download,
});

export function openPayrollExport(start: string, end: string, afterMarking: () => unknown): Promise<boolean> {
  period = { start, end };
  onMarked = afterMarking;
  return openModal('payrollExportModal');
}

async function download(): Promise<boolean> {
  const isAdp = field('tcaExpFormat').value === 'adp';
  const code = field('tcaExpCode').value.trim();
  // Only the ADP format needs the code. Without it the dialog stops before any request, so nothing
  // gets marked.
  if (isAdp && !code) return complainAbout(field('tcaExpCode'), 'Please enter the company code');
  const isMarked = field('tcaExpMark').checked;
  // The dates come from the fields, as the user may have changed the proposed period. For the
  // other format the spread of `false` adds no parameter.
  const query = new URLSearchParams({
    start_date: field('tcaExpStart').value,
    end_date: field('tcaExpEnd').value,
    format: field('tcaExpFormat').value,
    mark_exported: String(isMarked),
    ...(isAdp && { company_code: code }),
  });
  try {
    saveFile(await requestFile('GET', `/api/time-clock/export-csv?${query}`));
  } catch (error) {
    // The hours may count as exported although the file didn't arrive.
    await showLastFile();
    // Thrown on, so that the code isn't stored and no success is announced.
    throw error;
  }
  // Remembered only after an export that worked, so a mistyped code that was refused isn't
  // proposed next time.
  if (isAdp) writeStored(codeKey(), code);
  showNotice('Export complete', 'success');
  // Marked punches can no longer be edited, so the caller's list has to be read again. The dialog
  // doesn't wait for it.
  if (isMarked) void onMarked();
  return true;
}

async function showLastFile(): Promise<void> {
  // A failure counts as no files. The list is only an extra, and in the error path of download an
  // exception from here would replace the one that explains the failed export.
  const files = await request<{ files: PayrollFile[] }>('GET', '/api/time-clock/payroll-files').then(
    (answer) => answer.files,
    () => [],
  );
  // Takes the first entry as the latest, so it relies on the server's order.
  const [last] = files;
  // `last` is there whenever this runs, because the button is drawn only with a file.
  const again = async () => saveFile(await requestFile('GET', `/api/time-clock/payroll-files/${last!.id}`));
  draw(
    document.getElementById('tcaExpLast')!,
    last
      ? html`<p class="text-muted text-small">Last file: ${last.punch_count} punches, ${formatMoment(last.created_at)}${
          last.created_by_name ? ` by ${last.created_by_name}` : nothing
        }</p><button type="button" class="btn btn-small" @click=${again}>${icon('download')}${last.file_name}</button>`
      : nothing,
  );
}

function showCode(): void {
  // Hiding keeps what was typed, so switching formats back and forth loses nothing.
  document.getElementById('tcaExpCodeField')!.classList.toggle('hidden', field('tcaExpFormat').value !== 'adp');
}
