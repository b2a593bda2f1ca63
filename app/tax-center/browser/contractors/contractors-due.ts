// The contractors of the year, what they were paid, and whether that makes a form due.
import { showModal } from '../../../frame/browser/dialogs.ts';
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { formatNumber } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { RecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import { editTransaction } from '../../../ledger/browser/transactions/transaction-editing.ts';
import type {
  ContractorList,
  ContractorPayments,
  ContractorRow,
  ContractorSummary,
  GenerateAnswer,
} from '../../common/contractors.ts';
import { formStatus, isOut } from './form-status.ts';
import { center, complain } from './tax-year.ts';

/** On screen, to be read again when forms were generated. */
let list: RecordList<ContractorRow, ContractorSummary> | null = null;
/** Of the list on screen. */
let threshold = 600;

/**
 * Whole dollars, for the threshold in sentences: 600 reads $600.
 */
const dollars = (amount: number) => `$${formatNumber(amount, 0)}`;

export async function showContractors(place: HTMLElement): Promise<void> {
  draw(
    place,
    html`<div class="toolbar"><p class="text-muted threshold-note"></p>
      <button type="button" class="btn btn-primary writes" @click=${generate1099ForAll}>${icon('report')}Generate all forms due</button></div>
      <div></div>`,
  );
  // Kept from this showing's own place, so a late answer writes its note there and not into a
  // newer one.
  const note = place.querySelector('.threshold-note')!;
  // Takes the place of the list of an earlier showing, so that generating forms reloads the table
  // now on screen.
  list = new RecordList<ContractorRow, ContractorSummary>(place.lastElementChild as HTMLElement, {
    records: 'contractors',
    columns: [
      { title: 'Contractor', show: nameOf },
      { title: 'Taxpayer number', className: 'col-type roomy', show: ({ tin }) => tin ?? 'Missing' },
      { title: 'Paid', className: 'col-amount', leads: true, show: (row) => row.total_paid },
      { title: 'Form due', className: 'col-status', show: dueStatus },
      { title: 'Form', className: 'col-status roomy', show: (row) => formStatus(row.form_status) },
    ],
    // The vendor's own name alone. The column uses the function below, which adds the linked
    // names.
    nameOf: (row) => row.vendor_name,
    figures: [
      { title: 'Paid to contractors', amount: (summary) => summary.total_paid },
      { title: 'Forms due', count: (summary) => summary.due_count },
      { title: 'Without a taxpayer number', count: (summary) => summary.unnumbered_count, isBad: true },
    ],
    search: {},
    // Runs at each loading, with the list's own query added to the year. The threshold has to be
    // taken over before the rows are returned, because dueStatus compares each row with it when it
    // is drawn.
    async read(query) {
      const answer = await request<ContractorList>('GET', `/api/1099/summary?taxYear=${center.taxYear}&${query}`);
      threshold = answer.threshold;
      draw(note, thresholdNote(answer));
      return { rows: answer.vendors, pagination: answer.pagination!, summary: answer.summary };
    },
    open: showPayments,
    rowActions: [
      { text: 'Payments', icon: 'payment', reads: true, run: showPayments },
      {
        text: 'Generate 1099',
        icon: 'report',
        // A form that has gone out is not generated again from here, while one that is still a
        // draft can be.
        isOffered: (row) => !isOut(row.form_status),
        run: ({ id }) => generate1099ForVendor(id),
      },
    ],
    empty: {
      icon: 'people',
      title: `No contractors in ${center.taxYear}`,
      text: 'Mark the vendors who get a 1099 under Vendor Setup.',
    },
  });
  await list.load();
}

/**
 * Linked vendors share one row: Ann Lee with one linked name reads Ann Lee (also Lee, Ann B.
 * (imported)).
 */
const nameOf = ({ vendor_name: name, linked_names: others }: ContractorRow) =>
  others.length > 0 ? `${name} (also ${others.join(', ')})` : name;

function thresholdNote({ threshold: amount, threshold_year: year, inactive_due: inactive }: ContractorList): string {
  const sentences = [`A 1099-NEC is due from ${dollars(amount)} a year on, without what was paid by card.`];
  // The server may answer with the amount of another year, and the note then says so, since the
  // forms due are judged by it.
  if (year !== center.taxYear)
    sentences.push(`This is the amount for ${year}: that for ${center.taxYear} is not known here yet.`);
  // These vendors have no row in the list, so this sentence is the only sign here that a form is
  // due for them.
  if (inactive.length > 0)
    sentences.push(
      `Inactive vendors are not listed. A form is due for ${inactive.join(', ')}: make them active first.`,
    );
  return sentences.join(' ');
}

function dueStatus({ total_paid: paid, tin }: ContractorRow): TemplateResult {
  // The threshold itself already makes a form due: with 600, a total of 599.99 gives No, and 600
  // gives Yes, or No number where the taxpayer number is missing.
  if (paid < threshold) return html`<span class="status">No</span>`;
  return tin
    ? html`<span class="status status-pending">Yes</span>`
    : html`<span class="status status-overdue">No number</span>`;
}

/** The entries behind a contractor's total. */
async function showPayments({ id, vendor_name: name }: ContractorRow): Promise<void> {
  const path = `/api/1099/payments?taxYear=${center.taxYear}&vendorId=${id}`;
  const { payments, total_paid: total } = await request<ContractorPayments>('GET', path);
  // Uses the dialog that is declared after it, which works because it runs only on a click. The
  // dialog is closed first so that it does not stay open over the editing of the entry.
  const open = async (transactionId: number) => {
    dialog.querySelector<HTMLElement>('.modal-close')?.click();
    await editTransaction(transactionId);
  };
  // The title of a payment joins type, reference and description and drops what is empty, so a
  // check without a reference reads as type and description with one dot between them.
  const dialog = showModal(
    `${name}, payments in ${center.taxYear}`,
    payments.length === 0
      ? html`<p class="text-muted">Nothing was paid from a bank account. What was paid by card is reported by the card's processor.</p>`
      : html`<div class="table-wrap"><table class="table"><thead><tr><th class="col-date">Date</th><th>Payment</th><th class="col-amount amount">Amount</th></tr></thead>
        <tbody>${payments.map(
          (payment) => html`<tr><td class="col-date date">${formatDateDisplay(payment.transaction_date)}</td>
            <td class="clip"><button type="button" class="btn-link" @click=${() => open(payment.transaction_id)}
              >${[payment.transaction_type, payment.reference_number, payment.description].filter(Boolean).join(' · ')}</button></td>
            ${amountCell(payment.amount)}</tr>`,
        )}</tbody>
        <tfoot><tr><td colspan="2">Total</td>${amountCell(total)}</tr></tfoot></table></div>`,
  );
}

/**
 * The answer lists forms and errors separately, so one vendor that fails does not have to hide the
 * others that succeeded.
 */
const generate = (vendorIds: number[]) =>
  request<GenerateAnswer>('POST', '/api/1099/generate', { vendorIds, taxYear: center.taxYear });

export async function generate1099ForVendor(vendorId: number): Promise<void> {
  try {
    const { generated, errors } = await generate([vendorId]);
    // Only one vendor was asked for, so the first entry of either list tells how it went.
    if (generated[0]) {
      showNotice(`1099 generated for ${generated[0].vendorName}`, 'success');
      // The list is null as long as the contractors were never shown, and then there is nothing to
      // read again.
      await list?.load();
    } else if (errors[0]) showNotice(`Error: ${errors[0].error}`, 'error');
  } catch (error) {
    complain(error, 'Error: ', 'Failed to generate');
  }
}

/** For everybody who was paid enough and has a number. Forms that have gone out already stay as they are. */
export async function generate1099ForAll(): Promise<void> {
  try {
    // Asks anew and without the query of the list on screen, so a search or a page chosen there
    // does not narrow who gets a form.
    const answer = await request<ContractorList>('GET', `/api/1099/summary?taxYear=${center.taxYear}`);
    const least = answer.threshold ?? 600;
    // The same limit as in dueStatus, the threshold included, but a contractor without a number is
    // left out here: 2,734.50 with a number is due, and without one it is not.
    const due = answer.vendors.filter((row) => Number(row.total_paid) >= least && row.tin);
    // Kept apart from those due so that the two empty cases get their own notices: nobody
    // qualifies, or everybody's form is already out.
    const waiting = due.filter((row) => !isOut(row.form_status));
    if (due.length === 0) {
      showNotice(`No vendors meet the criteria (above ${dollars(least)} threshold with TIN on file)`, 'warning');
      return;
    }
    if (waiting.length === 0) {
      showNotice('All forms due have been submitted already', 'info');
      return;
    }
    const { generated, errors } = await generate(waiting.map(({ id }) => id));
    // Errors are counted but not spelled out: three forms and one failure read Generated 3 1099
    // form(s), 1 error(s).
    const failed = errors.length > 0 ? `, ${errors.length} error(s)` : '';
    showNotice(`Generated ${generated.length} 1099 form(s)${failed}`, 'success');
    // Shows the new drafts in the column of forms, also when some of the vendors failed.
    await list?.load();
  } catch (error) {
    complain(error);
  }
}
