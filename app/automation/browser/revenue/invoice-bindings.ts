// Which invoices billed the open contract. Their lines belong to deferred revenue, since the contract brings the revenue itself.

import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { type Content, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell, figure, leadingAmount } from '../../../frame/browser/figures.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { booksChanged, changeJournal } from '../../../ledger/browser/journal/closed-year.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import type { ContractReconciliation, IncomeLine, ListedInvoiceLink } from '../../common/revenue/disclosures.ts';
import { contractsChanged } from '../changes.ts';
import { mountDetails } from './contract-details.ts';
import { contractPath } from './open-contract.ts';

/**
 * Shows the invoices bound to the open contract, sets what is billed against what is recognized,
 * and warns where an invoice and its bindings disagree. The read function loads links and sums,
 * and bindingsTemplate puts the figures first, then three independent warnings, then one row per
 * link. The warnings look at each invoice once through invoicesOf, while the rows show every link.
 * Moving income lines and removing a binding both end in contractsChanged, but only if something
 * was really changed.
 */
export const openRevRecInvoiceBindings = mountDetails({
  id: 'revRecBindingsModal',
  title: 'Invoice ↔ Contract Bindings',
  create: {
    text: 'Bind an Invoice',
    run: async () => (await import('./binding-form.ts')).openRevRecBindingFormModal(),
  },
  async read() {
    // Both requests run side by side and read waits for both. If either fails, read rejects, so
    // links are never shown without their sums.
    const [links, sums] = await Promise.all([
      request<ListedInvoiceLink[]>('GET', `${contractPath()}/links`),
      request<ContractReconciliation>('GET', `${contractPath()}/reconciliation`),
    ]);
    return links.length > 0 ? bindingsTemplate(links, sums) : noneYet();
  },
});

const noneYet = () => html`<div class="empty-state"><strong>No invoice is bound</strong>
  <p>Bind what you have billed for this contract. The notes to the statements then say what is billed and not earned yet, and the reverse.</p></div>`;

function bindingsTemplate(links: readonly ListedInvoiceLink[], sums: ContractReconciliation): TemplateResult {
  // One of the two differences is shown, never both. A contract asset above zero wins; otherwise
  // the liability is shown, even when it is zero because billing and recognition are level.
  return html`<dl class="figures">${figure('Billed', leadingAmount(sums.billed_total))}${figure('Recognized', leadingAmount(sums.recognized_total))}
      ${
        sums.contract_asset > 0
          ? figure('Earned and not billed', leadingAmount(sums.contract_asset))
          : figure('Billed and not earned', leadingAmount(sums.contract_liability))
      }</dl>
    ${incomeWarning(links)}${discountWarning(links)}${surplusWarning(links)}
    <div class="table-wrap"><table class="table two-lines">
      <thead><tr><th class="col-number">Invoice</th><th class="col-date roomy">Date</th><th class="roomy">Obligation</th>
        <th class="col-amount amount roomy">Total</th><th class="col-amount amount">Bound</th><th><span class="visually-hidden">Actions</span></th></tr></thead>
      <tbody>${links.map(bindingRow)}</tbody></table></div>`;
}

/**
 * Draws a link, not an invoice: an invoice bound to two obligations takes two rows, each with the
 * same invoice total but its own bound amount. A link without an obligation name counts for the
 * whole contract.
 */
function bindingRow(link: ListedInvoiceLink): TemplateResult {
  const number = link.invoice_number;
  return html`<tr><td class="clip" title=${link.invoice_status}>${number}</td><td class="date roomy">${formatDateDisplay(link.invoice_date)}</td>
    <td class="clip roomy">${link.obligation_name ?? 'The whole contract'}</td>${amountCell(link.invoice_total, 'roomy')}
    ${amountCell(link.amount, 'leads col-amount')}
    <td class="row-actions"><button type="button" class="row-button delete writes" title="Remove binding" aria-label="Remove the binding of ${number}"
      @click=${() => deleteRevRecBinding(link)}>${icon('delete')}</button></td></tr>`;
}

/** An invoice that is bound to several obligations has its lines and its discount once. */
const invoicesOf = (links: readonly ListedInvoiceLink[]): ListedInvoiceLink[] => [
  ...new Map(links.map((link) => [link.invoice_id, link])).values(),
];

/** The discount of an invoice that was posted before its contract was entered stays in income until it is saved again. */
function discountWarning(links: readonly ListedInvoiceLink[]): TemplateResult[] {
  // Invoices that still have income lines are left out here, since moving those lines comes first
  // and incomeWarning deals with them.
  return invoicesOf(links)
    .filter((link) => link.income_lines.length === 0 && toCents(link.income_discount) !== 0)
    .map(
      (
        link,
      ) => html`<p class="message message-warning">The discount of ${formatCurrency(link.income_discount)} on ${link.invoice_number}
        lowers income, but its lines are deferred. Open the invoice and save it again: the discount follows them.</p>`,
    );
}

/** An invoice may be corrected after it was bound. */
function surplusWarning(links: readonly ListedInvoiceLink[]): TemplateResult[] {
  // The outer pass takes each invoice once so that it is warned about once, but the sum below has
  // to run over all links, because invoicesOf keeps just one link per invoice.
  return invoicesOf(links).flatMap(({ invoice_id, invoice_number, invoice_total }) => {
    const bound = links.filter((link) => link.invoice_id === invoice_id);
    // Adding whole cents keeps rounding errors of decimal fractions out of the comparison.
    const boundCents = bound.reduce((sum, link) => sum + toCents(link.amount)!, 0);
    // One cent of excess is tolerated. With an invoice total of 100.00, bindings of 100.01 give
    // 10001 cents and pass, while 100.02 gives 10002 and brings the warning.
    if (boundCents <= toCents(invoice_total)! + 1) return [];
    return html`<p class="message message-warning">${formatMoney(boundCents)} of ${invoice_number} are bound, but it comes to
      ${formatCurrency(invoice_total)} now. Remove the binding and bind the invoice again.</p>`;
  });
}

/**
 * Offers to move lines that credit income to the deferred revenue account of the contract. Without
 * such an account the lines are still listed, but without buttons; the button for all of them
 * appears only from two lines on.
 */
function incomeWarning(links: readonly ListedInvoiceLink[]): Content {
  // An invoice counts once its deferred surplus is more than one cent below zero: -0.01 is let
  // pass, -0.02 is not. Each line is given its invoice number, as lines of several invoices end up
  // in one list.
  const lines = invoicesOf(links)
    .filter((link) => toCents(link.deferred_surplus)! < -1)
    .flatMap(({ invoice_number, income_lines }) => income_lines.map((line) => ({ ...line, invoice_number })));
  // Reading the first link is sound because bindingsTemplate is called only with at least one. The
  // account is taken to be the same for all links.
  const account = links[0]!.deferred_revenue_account_id;
  if (lines.length === 0) return null;
  return html`<div class="message message-warning stack" id="revRecIncomeLines">
    <p>These lines credit income. The contract recognizes the same revenue, so it would count twice.${
      lines.length > 1 ? ' Leave those alone that have nothing to do with the contract.' : nothing
    }${account === null ? ' The contract has no deferred revenue account to which they could move.' : nothing}</p>
    ${lines.map(
      (
        line,
      ) => html`<div class="toolbar"><span>${line.invoice_number}: ${line.description || 'Line'}, ${formatCurrency(line.amount)}
          ${line.account_name ? `to ${line.account_name}` : nothing}</span><span class="spacer"></span>
        ${
          account === null
            ? nothing
            : html`<button type="button" class="btn btn-small writes" aria-label="Move ${line.description ?? 'line'} to deferred revenue"
                @click=${() => moveLines([line], account)}>Move to deferred revenue</button>`
        }</div>`,
    )}
    ${
      account !== null && lines.length > 1
        ? html`<div><button type="button" class="btn writes" @click=${() => moveLines(lines, account)}>Move all ${lines.length} lines</button></div>`
        : nothing
    }</div>`;
}

/**
 * Moves the lines one after another, each with its own request, so a stop halfway leaves the
 * earlier ones moved.
 */
async function moveLines(lines: readonly IncomeLine[], account_id: number): Promise<void> {
  let moved = 0;
  try {
    for (const { id } of lines) {
      const path = `/api/invoice-items/${id}/account`;
      const answer = await changeJournal<{ reopenedYears: ReopenedYear[] }>('edit', 'PATCH', path, { account_id });
      // Without an answer the remaining lines are left alone and no success is announced, but the
      // finally block still runs.
      if (!answer) return;
      moved += 1;
      // Reported for each line, since each answer carries its own reopened years.
      booksChanged(answer);
    }
    showNotice(moved === 1 ? 'Line moved to deferred revenue' : `${moved} lines moved to deferred revenue`, 'success');
  } finally {
    // Runs after success, an early return or an error. If the third of three lines fails, moved is
    // 2 and the contract is still refreshed; if the first fails, nothing has changed and it is
    // not.
    if (moved > 0) await contractsChanged();
  }
}

async function deleteRevRecBinding({ id, amount, deferred_surplus }: ListedInvoiceLink): Promise<void> {
  // Adds back what this binding covers to see whether deferred lines would be left without one. A
  // surplus of 0.00 and a binding of 500.00 give 50000 cents, so the hint is shown; a surplus of
  // -500.00 gives 0 and no hint.
  const staysDeferred = toCents(deferred_surplus)! + toCents(amount)! > 1;
  const isDone = await askAndSend({
    title: 'Remove binding',
    message: `Remove this binding? The invoice itself is not affected.${
      staysDeferred
        ? ' Its lines stay in deferred revenue: unless you bind it again, give them their income account back in the invoice.'
        : ''
    }`,
    confirmText: 'Remove',
    danger: true,
    method: 'DELETE',
    path: `${contractPath()}/links/${id}`,
    done: 'Binding removed',
  });
  // A falsy result leaves the list as it is.
  if (isDone) await contractsChanged();
}
