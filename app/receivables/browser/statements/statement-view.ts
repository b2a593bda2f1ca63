// One customer's statement, to be read and printed.

import type { InvoiceBranding } from '../../../documents/common/paper/branding.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { openPaper, printPage } from '../../../frame/browser/paper.ts';
import { request } from '../../../frame/browser/request.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { printableStatement } from '../../common/statement-page.ts';
import { statementRows } from '../../common/statement-rows.ts';
import type { CustomerStatement } from '../../common/statements.ts';

/**
 * Fetches one customer's statement, draws it as a table in a modal mounted while the module loads,
 * and prints it when asked. viewCustomerStatement keeps the statement and its customer id in two
 * module variables, and the Print button reads them later. Printing therefore uses the statement
 * that was read for the screen, whatever its period, and fetches just the branding and the open
 * items in addition.
 */
const modalId = 'customerStatementModal';

const modal = mountModal({
  id: modalId,
  title: html`<span id="stmtModalTitle"></span>`,
  size: 'large',
  body: html`<div class="stack" id="statementPrintArea"></div>`,
  footer: html`<button type="button" class="btn" data-close>Close</button>
    <button type="button" class="btn btn-primary" @click=${printStatement}>${icon('print')}Print</button>`,
});

let shown: CustomerStatement;
let shownCustomer: number;

/** Opens the statement of a period; without one, of the last year. */
export async function viewCustomerStatement(customerId: number, query = new URLSearchParams()): Promise<void> {
  try {
    const reading = request<CustomerStatement>('GET', `/api/customers/${customerId}/statement?${query}`);
    // When latest yields nothing, the opening stops here, and the modal and the remembered
    // statement stay as they were.
    const statement = await latest(modal, reading);
    if (!statement) return;
    shown = statement;
  } catch (error) {
    showFailure(error, 'Error generating statement: ');
    return;
  }
  // Set after the reading has succeeded and with no await since shown was assigned, so the two
  // variables change as a pair. After a failed reading both still belong to the statement drawn
  // before.
  shownCustomer = customerId;
  document.getElementById('stmtModalTitle')!.textContent = `Statement — ${shown.customer.name}`;
  renderStatement(shown);
  await openModal(modalId);
}

function renderStatement(statement: CustomerStatement): void {
  const { start_date: start, end_date: end, statement_type: type } = statement;
  const period =
    type === 'open' ? `Open on ${formatDateDisplay(end)}` : `${formatDateDisplay(start)} to ${formatDateDisplay(end)}`;
  const { columns, rows } = statementRows(statement, formatDateDisplay);
  // On a phone the sums of the last column matter most.
  const room = (index: number) => (index === 2 || index === 3 ? 'roomy' : '');
  draw(
    document.getElementById('statementPrintArea')!,
    html`<dl class="figures"><div><dt>${period}</dt><dd>${formatMoney(toCents(statement.balance) ?? 0)}</dd></div></dl>
      <div class="table-wrap"><table class="table"><thead><tr>${columns.map(
        (title, index) =>
          html`<th class=${index > 1 ? `col-amount amount ${room(index)}` : index === 0 ? 'col-date' : ''}>${title}</th>`,
      )}</tr></thead><tbody>${rows.map(
        (cells) =>
          html`<tr>${cells.map((cell, index) => html`<td class=${index > 1 ? `amount ${room(index)}` : ''}>${cell}</td>`)}</tr>`,
      )}</tbody></table></div>`,
  );
}

/** In the company's look, as its invoices. */
async function printStatement(): Promise<void> {
  // Comes before any request, so a missing paper ends the printing with nothing fetched. The
  // statement and customer are handed to makePage right after, which makes a later change of the
  // module variables harmless to this page.
  const paper = openPaper();
  if (!paper) return;
  await printPage(paper, makePage(shown, shownCustomer));
}

/**
 * The two requests run side by side, and if either fails there is no page. From the second
 * statement just the items are used; rows and balance come from the one on screen.
 */
async function makePage(statement: CustomerStatement, customerId: number): Promise<string> {
  const [branding, open] = await Promise.all([
    request<InvoiceBranding>('GET', '/api/invoice-branding'),
    request<CustomerStatement>('GET', `/api/customers/${customerId}/statement?statement_type=open`),
  ]);
  return printableStatement(statement, branding, open.items);
}
