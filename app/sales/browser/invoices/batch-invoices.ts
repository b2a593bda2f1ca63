// Bills many customers for the same thing at once: who is ticked gets an invoice with the lines below.
import { DocumentLines, documentSheet, type LineClasses } from '../../../documents/browser/document-lines.ts';
import { totalsFields } from '../../../documents/browser/document-totals.ts';
import { addStyles, type Content, drawInPlace, html, repeat } from '../../../frame/browser/draw.ts';
import { complainAbout, field } from '../../../frame/browser/form.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { type Customer, customerList } from '../../../frame/browser/lists.ts';
import { todayLocal } from '../../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../../frame/browser/main-app/company-switch.ts';
import { markModalSaved, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { publish } from '../../../frame/browser/publish.ts';
import { formatMoney } from '../../../frame/common/money.ts';
import { countOf } from '../../../frame/common/words.ts';
import { saveByCtrlEnter } from '../../../ledger/browser/journal/journal-line-entry.ts';
import { saveToBooks } from '../../../ledger/browser/journal/save-to-books.ts';
import { fillTaxFields } from '../../../tax/browser/tax-codes.ts';
import type { BatchResult } from '../../common/invoices.ts';
import styles from './batch-invoices.css' with { type: 'text' };
import { fillTerms, followTerms, rememberTerms } from './payment-terms.ts';

addStyles(styles);

const modalId = 'batchInvoiceModal';
/** More names than anybody reads; the search finds the others. */
const shownAtMost = 200;
/**
 * Given both to documentSheet, which draws the lines, and to DocumentLines, which works with them,
 * so the two can't drift apart.
 */
const classes: LineClasses = {
  product: 'batch-product-select',
  description: 'batch-description',
  account: 'batch-account-select',
  quantity: 'batch-qty',
  price: 'batch-price',
  amount: 'batch-amount',
};

/**
 * The dialog is mounted when the module is loaded, and the code below looks its fields up by id,
 * so this has to stay above it. Opening runs fill, and submitting runs save.
 */
const modal = mountModal({
  id: modalId,
  formId: 'batchInvoiceForm',
  title: 'Bill many customers',
  size: 'full',
  body: html`
    <div class="form-head batch-head">
      <label class="field"><span>Invoice date</span><input class="form-input" type="date" id="batchInvoiceDate" required></label>
      <label class="field"><span>Terms</span><select class="form-select" id="batchTerms"></select></label>
      <label class="field"><span>Due date</span><input class="form-input" type="date" id="batchDueDate"></label>
    </div>
    <section class="batch-customers">
      <div class="toolbar"><label class="search-field">${icon('search')}<span class="visually-hidden">Search customers</span>
          <input type="search" class="form-input" id="batchCustomerSearch" placeholder="Search customers"
            @input=${() => drawCustomers()} @keydown=${keepEnter}></label>
        <label class="checkbox"><input type="checkbox" id="batchTickAll" @change=${tickAll}> <span id="batchMatchCount"></span></label>
        <span class="spacer"></span><strong id="batchCustomerCount" role="status"></strong></div>
      <div id="batchCustomerList"></div>
    </section>
    ${documentSheet('batch', classes)}
    <div class="form-end"><p id="batchPreviewText"></p>${totalsFields('batch', { taxCodes: true })}</div>`,
  footer: html`<span>One invoice <strong id="batchTotalPerInvoice"></strong></span>
    <span>All invoices <strong id="batchGrandTotal"></strong></span><span class="spacer"></span>
    <button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-primary" id="batchSubmitBtn"></button>`,
  onOpen: fill,
  save,
});

let batchInvoiceCustomers: readonly Customer[] = [];
/**
 * The ticks live here and not in the checkboxes: a customer whom the list doesn't show can still
 * be ticked, and each redraw sets the boxes from this set.
 */
const tickedIds = new Set<number>();
/** What the server refused, by customer. */
const refusals = new Map<number, string>();
/**
 * The total of one invoice, in whole cents, kept up to date by onTotals.
 */
let totalCents = 0;

const terms = {
  terms: document.getElementById('batchTerms') as HTMLSelectElement,
  invoiceDate: field('batchInvoiceDate'),
  dueDate: field('batchDueDate'),
};
const lines = new DocumentLines({
  prefix: 'batch',
  classes,
  // Accepts types that end in "income" in any case, such as Income and Other Income. An account
  // counts as active unless it says otherwise.
  accounts: ({ account_type: type, is_active: isActive }) => isActive !== false && /income$/i.test(type),
  onTotals: (totals) => {
    totalCents = totals.totalCents;
    updateBatchSummary();
  },
});
followTerms(terms);
saveByCtrlEnter(modal);
publish({ calculateBatchTotals: () => lines.changed() });

export async function openBatchInvoiceModal(): Promise<boolean> {
  return requireCompanySelection('batch invoice creation') && openModal(modalId);
}

/**
 * Starts each opening from nothing: ticks and refusals of the batch before must not bill or blame
 * anybody now. The reset also empties the search, so the list is drawn unfiltered.
 */
async function fill(): Promise<void> {
  modal.querySelector('form')!.reset();
  tickedIds.clear();
  refusals.clear();
  terms.invoiceDate.value = todayLocal();
  fillTerms(terms);
  // Both are read at the same time, and the lines are filled after both. A failed reading of
  // customers doesn't stop this, as loadBatchCustomers shows it itself.
  await Promise.all([fillTaxFields('batch'), loadBatchCustomers()]);
  lines.fill();
}

async function loadBatchCustomers(): Promise<void> {
  try {
    batchInvoiceCustomers = (await customerList.load()).filter((customer) => customer.is_active !== false);
    drawCustomers();
  } catch {
    drawInPlace(customerPlace(), html`<span class="text-danger">Error loading customers</span>`);
  }
}

const customerPlace = () => document.getElementById('batchCustomerList')!;

/**
 * Looks for the typed text anywhere in the displayed name, ignoring case, so "hotel" also finds a
 * customer by the company in parentheses. An empty search matches everybody.
 */
function matchingCustomers(): readonly Customer[] {
  const typed = field('batchCustomerSearch').value.trim().toLowerCase();
  return typed === ''
    ? batchInvoiceCustomers
    : batchInvoiceCustomers.filter((customer) => displayName(customer).toLowerCase().includes(typed));
}

/** Whoever is ticked stands first, also when the search would hide them: they are billed all the same. */
function drawCustomers(): void {
  const matching = matchingCustomers();
  const ticked = batchInvoiceCustomers.filter(({ id }) => tickedIds.has(id));
  const others = matching.filter(({ id }) => !tickedIds.has(id));
  // The limit counts the unticked only. Of 250 customers with 3 ticked and no search, 247 are
  // others: 203 rows are drawn and 47 are announced as more.
  const shown = [...ticked, ...others.slice(0, shownAtMost)];
  const more = others.length - shownAtMost;
  const allBox = field('batchTickAll');
  // Ticked when no match is left unticked. Without the check on the length, a search that finds
  // nobody would show it ticked.
  allBox.checked = matching.length > 0 && others.length === 0;
  document.getElementById('batchMatchCount')!.textContent = `All (${matching.length})`;
  drawInPlace(customerPlace(), [
    batchInvoiceCustomers.length === 0 ? 'No customers found. Add customers first.' : undefined,
    repeat(
      shown,
      ({ id }) => id,
      (customer) => customerTemplate(customer),
    ),
    more > 0
      ? html`<span class="text-muted">${more.toLocaleString('en-US')} more, search to find them</span>`
      : undefined,
  ]);
  updateBatchSummary();
}

function customerTemplate(customer: Customer): Content {
  const { id } = customer;
  const name = displayName(customer);
  // Updates the summary but doesn't redraw the list, so the row stays where it was clicked; it
  // moves to the top at the next drawing.
  const tick = ({ target }: Event) => {
    if ((target as HTMLInputElement).checked) tickedIds.add(id);
    else tickedIds.delete(id);
    updateBatchSummary();
  };
  // The box is bound to its checked property, because the attribute would no longer change a box
  // that the user has clicked.
  return html`<label class="checkbox batch-customer-item"><input type="checkbox" class="batch-customer-checkbox" value=${id}
    data-name=${name} .checked=${tickedIds.has(id)} @change=${tick}> <span title=${name}>${name}</span>
    ${refusals.has(id) ? html`<span class="text-danger">${refusals.get(id)}</span>` : undefined}</label>`;
}

/**
 * Works on what the search matches, also on matches beyond the rows shown. Ticks outside the
 * search stay as they are, so groups can be gathered by one search after another.
 */
function tickAll({ target }: Event): void {
  for (const { id } of matchingCustomers()) {
    if ((target as HTMLInputElement).checked) tickedIds.add(id);
    else tickedIds.delete(id);
  }
  drawCustomers();
}

/** Enter in the search is no wish to bill anybody. */
function keepEnter(event: KeyboardEvent): void {
  // Plain Enter in a field would submit the form. With Ctrl or Cmd it is let through, as that is
  // the shortcut for saving.
  if (event.key === 'Enter' && !event.ctrlKey && !event.metaKey) event.preventDefault();
}

function displayName({ customer_name: name, company_name: company }: Customer): string {
  return company ? `${name} (${company})` : name;
}

/**
 * Called after changes of ticks and of totals, since the figures need both. The grand total is
 * multiplied in cents: 12,550 cents for 3 customers make 37,650, just what three separate invoices
 * add up to.
 */
function updateBatchSummary(): void {
  const count = tickedIds.size;
  const invoices = countOf(count, 'invoice');
  const each = formatMoney(totalCents);
  const show = (id: string, text: string) => (document.getElementById(id)!.textContent = text);
  show('batchCustomerCount', `${countOf(count, 'customer')} selected`);
  show('batchTotalPerInvoice', each);
  show('batchGrandTotal', formatMoney(totalCents * count));
  show('batchSubmitBtn', count === 0 ? 'Create Invoices' : `Create ${countOf(count, 'Invoice')}`);
  const preview =
    totalCents === 0 ? `${invoices} will be created (add line items)` : `Will create ${invoices} at ${each} each`;
  show('batchPreviewText', count === 0 ? 'Select customers and add line items to preview' : preview);
}

/**
 * Checks the ticks, then the lines, and only then asks the server. It returns true when nobody was
 * refused; false means there is still something to do in the dialog.
 */
async function save(requestKey: string): Promise<boolean> {
  if (tickedIds.size === 0) return complainAbout(field('batchCustomerSearch'), 'Tick the customers to be billed');
  if (!lines.isComplete() || !billsEverything()) return false;
  // One request bills all the ticked customers, and the answer tells for whom it worked. A tax
  // code field without a number other than zero is sent as null.
  const result = await saveToBooks<BatchResult>('POST', '/api/invoices/batch', {
    request_key: requestKey,
    customer_ids: [...tickedIds],
    invoice_date: terms.invoiceDate.value,
    due_date: terms.dueDate.value,
    payment_terms: terms.terms.value,
    tax_rate: field('batchTaxRate').value.trim(),
    tax_code_id: Number(field('batchTaxCode').value) || null,
    items: lines.items(),
  });
  // Without a result it isn't known that anybody was billed, so ticks and lines are left
  // untouched.
  if (!result) return false;
  rememberTerms(terms.terms.value);
  const { created, failed } = result;
  // Success and refusal can come together: of 5 ticked customers 3 may be billed, which is
  // announced here, while the other 2 go on to keepFailed.
  if (created.length > 0) showNotice(`${countOf(created.length, 'invoice')} created`, 'success');
  if (failed.length === 0) return true;
  keepFailed(failed);
  return false;
}

/** A line without an amount would be on every invoice and bill nothing. */
function billsEverything(): boolean {
  const { shownCents } = lines.totals();
  const empty = lines.filledLines().find((line) => shownCents[lines.lines().indexOf(line)] === 0);
  if (!empty) return true;
  return complainAbout(lines.fieldsOf(empty).price, `Line ${lines.lines().indexOf(empty) + 1} has no amount`);
}

/** Those who could not be billed stay ticked, with the reason, and nobody is billed twice. */
function keepFailed(failed: BatchResult['failed']): void {
  // Both are emptied before the refused are put back, which takes the billed customers out of the
  // next request and drops reasons from an earlier try.
  tickedIds.clear();
  refusals.clear();
  for (const { customer_id: id, error } of failed) {
    tickedIds.add(id);
    refusals.set(id, error);
  }
  markModalSaved(modalId);
  // Ticked customers are drawn first, so the refused now head the list with their reasons, and the
  // button counts them alone.
  drawCustomers();
  showNotice(`${failed.length} of the customers could not be billed. They are still ticked.`, 'error');
}
