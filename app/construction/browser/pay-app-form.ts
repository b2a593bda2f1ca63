// An application for payment: the schedule of values with what is billed in this period, and what that comes to.
import { draw, html } from '../../frame/browser/draw.ts';
import { complainAbout, field } from '../../frame/browser/form.ts';
import { dateField } from '../../frame/browser/form-fields.ts';
import { formatCurrency } from '../../frame/browser/format.ts';
import { icon } from '../../frame/browser/icons.ts';
import { readAmountField } from '../../frame/browser/inputs/amount-field.ts';
import { activateHelpTips } from '../../frame/browser/inputs/help-tips.ts';
import { LineTable, lineSheet } from '../../frame/browser/line-table.ts';
import { todayLocal } from '../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { offerPdf } from '../../frame/browser/pdf-window.ts';
import { request } from '../../frame/browser/request.ts';
import { centsToDecimal, formatMoney, sumPercentages, toCents } from '../../frame/common/money.ts';
import { saveToBooks } from '../../ledger/browser/journal/save-to-books.ts';
import type { CreatedPayApp, JobCosting, PayAppTemplate, ScheduleLine } from '../common/construction.ts';
import { jobsChanged } from './changes.ts';
import './help-tips.ts';

/**
 * Runs the dialog in which a job's next pay application is entered. Opening it leads to fill,
 * which reads the template and the job's costing, keeps what later steps need in the module's
 * variables and fills the line table. Changes in the table redraw the totals through showTotals,
 * and save posts the lines with the application number that was read. These variables belong to
 * the job last filled in, so fill has to come before the other two. The names in amounts serve as
 * input names, as keys of the template's lines and as keys of the posted lines.
 */
const amounts = ['scheduled_value', 'previous_billed', 'this_period', 'materials_stored'] as const;
/**
 * Matched to amounts by position: place 2 is this_period and This period. A change in one list
 * needs the same change in the other.
 */
const heads = ['Scheduled value', 'Previously billed', 'This period', 'Materials stored'];

/**
 * The Line button refers to lines, which is created further down. That works because the handler
 * runs on a click, after the module has loaded.
 */
const modal = mountModal({
  id: 'cnPayAppModal',
  title: 'New Pay Application',
  size: 'full',
  body: html`<p class="field-hint">The schedule of values: one line per work category, with what you're billing this period. Previous columns roll forward from the last application automatically.<span data-help-tip="cn-pay-app"></span></p>
    <div class="form-grid">${dateField('Period to', { id: 'cnPaPeriod' })}</div>
    <div id="cnPaTable">${lineSheet('cnPaBody', html`<th>Description of work</th>${heads.map((head) => html`<th class="col-amount amount">${head}</th>`)}`)}</div>
    <div class="toolbar"><button type="button" class="btn btn-quiet" @click=${() => lines.focusNext()}>${icon('add')}Line</button></div>
    <dl class="figures"><div><dt>This period + stored</dt><dd id="cnPaWork"></dd></div><div><dt>− Retainage</dt><dd id="cnPaRet"></dd></div>
      <div><dt>= Invoice (net due)</dt><dd id="cnPaNet"></dd></div></dl>`,
  saveText: 'Create Pay App & Draft Invoice',
  onOpen: fill,
  save,
});
activateHelpTips(modal);

/**
 * Comes after mountModal, because cnPaBody is part of that modal's body and has to be in the page
 * when it is looked up.
 */
const lines = new LineTable<{ id?: number }>({
  container: document.getElementById('cnPaBody')!,
  cells:
    () => html`<td><input class="form-input" name="description" aria-label="Description of work" autocomplete="off" required></td>
    ${amounts.map(
      (name, place) =>
        html`<td><input class="form-input amount amount-field" name=${name} aria-label=${heads[place]} inputmode="decimal" autocomplete="off"></td>`,
    )}`,
  onChange: showTotals,
});

/**
 * Set by fill at each opening, and part of the address that save posts to.
 */
let jobId = 0;
/**
 * A decimal as text, handed to sumPercentages as it came from the job.
 */
let retainagePercent = '0';
/**
 * Goes back with the save. The server compares it with the number it would give now and refuses
 * with 409 if another application was created or removed in between.
 */
let applicationNumber = 1;

/**
 * Opens the dialog, then chooses where typing starts. A first line that already has a description
 * was carried over, so the focus goes to its amount for this period; otherwise it goes to the
 * description. If the dialog did not open, the focus is left alone.
 */
export async function cnOpenPayApp(id: number): Promise<boolean> {
  const isOpen = await openModal('cnPayAppModal', id);
  const [first] = lines.lines();
  // The period mostly is right; what was done in it has to be typed.
  if (isOpen) lines.fieldIn(first!, lines.fieldIn(first!, 'description').value ? 'this_period' : 'description').focus();
  return isOpen;
}

async function fill(id: number): Promise<void> {
  // Both reads run side by side, and nothing is assigned until both have answered. If one fails,
  // the variables still belong together, as they were before.
  const [template, { job }] = await Promise.all([
    request<PayAppTemplate>('GET', `/api/construction/jobs/${id}/pay-apps/next-template`),
    request<JobCosting>('GET', `/api/construction/jobs/${id}/costing`),
  ]);
  jobId = id;
  retainagePercent = job.retainage_percent;
  applicationNumber = template.application_number;
  field('cnPaPeriod').value = todayLocal();
  // Comes after retainagePercent is set, since showTotals works with it whenever the table reports
  // a change.
  lines.fill(template.lines.map(asTyped));
}

/** An amount of 0 is an empty field, to be typed into. */
function asTyped(line: ScheduleLine) {
  // Each text is keyed by the name of its input, which is how the table can place it.
  const texts = amounts.map((name) => [name, line[name] === 0 ? '' : formatMoney(toCents(line[name])!, '')]);
  return { description: line.description, ...Object.fromEntries(texts) };
}

/** As the server works them out. */
function showTotals(): void {
  // Only what is new counts, not what was billed before. With 8,000.00 for this period and
  // 2,000.00 stored at 10 percent, work is 1,000,000 cents, 100,000 are withheld and 900,000 are
  // due.
  const work = lines.sumCents(undefined, 'this_period') + lines.sumCents(undefined, 'materials_stored');
  // The percentage is taken once from the whole sum, as createPayApp does. Taken line by line, the
  // rounding could differ from the server's by some cents.
  const withheld = sumPercentages([{ cents: work, percent: retainagePercent }]);
  for (const [id, cents] of [
    ['cnPaWork', work],
    ['cnPaRet', withheld],
    ['cnPaNet', work - withheld],
  ] as const)
    draw(document.getElementById(id)!, formatMoney(cents));
}

async function save(request_key: string): Promise<unknown> {
  const filled = lines.filledLines();
  if (filled.length === 0)
    return complainAbout(lines.fieldIn(lines.lines()[0]!, 'description'), 'Add at least one line');
  // Turns what was typed back into decimals. An amount that readAmountField gives as null is sent
  // as 0, the counterpart of the empty field that asTyped makes of a 0.
  const schedule = filled.map((line) => ({
    description: lines.fieldIn(line, 'description').value,
    ...Object.fromEntries(
      amounts.map((name) => [name, centsToDecimal(readAmountField(lines.fieldIn(line, name)) ?? 0)]),
    ),
  }));
  // previous_billed is sent along with the lines and stored as sent. The application number is
  // what shows the server that those figures are still current.
  const created = await saveToBooks<CreatedPayApp>('POST', `/api/construction/jobs/${jobId}/pay-apps`, {
    ...{ request_key, application_number: applicationNumber, lines: schedule },
    period_to: field('cnPaPeriod').value || todayLocal(),
  });
  // Without a created application there is no notice, no refresh and no offer of a PDF.
  if (!created) return false;
  const { pay_app, invoice, net_due, retainage_withheld } = created;
  showNotice(
    `Pay App #${pay_app.application_number} created — invoice ${invoice.invoice_number} drafted for ${formatCurrency(net_due)} (retainage ${formatCurrency(retainage_withheld)} withheld)`,
    'success',
  );
  // Neither this nor the offer of the PDF is awaited, so the save is finished before they are.
  void jobsChanged();
  void offerPdf(`/api/construction/pay-apps/${pay_app.id}/g703.pdf`, 'Open the G702/G703 PDF for the owner/architect?');
}
