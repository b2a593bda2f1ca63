// The fourth phase: bills and invoices with their payments, built from the transactions that were imported.
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { figure } from '../../../frame/browser/figures.ts';
import { showFailure, showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { journalChanged } from '../../../ledger/browser/journal/journal-changes.ts';
import type { BuiltDocuments, UnbuiltDocuments } from '../../common/migration-answers.ts';
import { ImportProgress } from '../import-progress.ts';
import { completePhase, footTemplate, showPhase } from './phase-views.ts';
import { showResolveSuspenseModal } from './suspense.ts';

export const phase4Template = () => html`<div class="wizard-page qb-phase-view hidden" id="qbPhase4">
  <header><h2>Bills and invoices</h2>
    <p>Builds what customers owe and what is to be paid from the transactions of your old books. Nothing is posted a second time.</p></header>
  <dl class="figures" id="phase4Preview"></dl>
  <div class="setting"><div><strong>Accounts that were not found</strong>
    <p>What the file booked on them waits in suspense until you say where it belongs.</p></div>
    <button type="button" class="btn" @click=${showResolveSuspenseModal}>Resolve suspense accounts</button></div>
  ${footTemplate(html`<button type="button" class="btn btn-primary writes" id="runPhase4Btn" @click=${runPhase4Synthesis}>Build Bills &amp; Invoices</button>`)}
</div>`;

/**
 * The view is switched first and the figures follow, so the page does not wait for the server's
 * counts.
 */
export async function startPhase4(): Promise<void> {
  showPhase(4);
  await showUnbuilt();
}

async function showUnbuilt(): Promise<void> {
  const counts = await request<UnbuiltDocuments>('GET', '/api/qb-import/synthesize-preview');
  // Number also takes a count that arrives as text: "1234" becomes 1,234, whereas toLocaleString
  // on the text itself would add no separator.
  const number = (count: number) => Number(count).toLocaleString('en-US');
  draw(document.getElementById('phase4Preview')!, [
    figure('Invoices to build', number(counts.orphan_invoices)),
    figure('Their payments', number(counts.orphan_invoice_payments)),
    figure('Bills to build', number(counts.orphan_bills)),
    figure('Their payments', number(counts.orphan_bill_payments)),
  ]);
}

/**
 * The build that someone starts by hand: it asks first, shows the progress and marks the phase as
 * complete. autoBuildBillsAndInvoices uses the same synthesize but without a question or a
 * progress display.
 */
export async function runPhase4Synthesis(): Promise<void> {
  const agrees = await confirmDialog({
    title: 'Build Bills & Invoices',
    message: 'Build bills and invoices, with their payments, from the imported transactions?',
    confirmText: 'Build',
  });
  if (!agrees) return;
  ImportProgress.start({ title: 'Building bills and invoices…', indeterminate: true });
  try {
    const stats = await synthesize();
    ImportProgress.finish(describe(stats));
    completePhase(4, 'Complete');
    showNotice(describe(stats), 'success');
    // The counts above the button date from before the build, so they are fetched again.
    await showUnbuilt();
  } catch (error) {
    ImportProgress.fail('Nothing was built');
    showFailure(error);
  }
}

/** After the transactions of a product whose files name each document. The import stands, whatever comes of this. */
export async function autoBuildBillsAndInvoices(): Promise<void> {
  // Stays for five seconds. Failures end in a notice further down and are not thrown, so the
  // caller's import does not count as failed.
  showNotice('Building your bills and invoices from the imported transactions…', 'info', null, 5000);
  try {
    const stats = await synthesize();
    // Payments count too, so a run that only adds payments is still announced. If nothing at all
    // was built, no further notice appears.
    if (countBuilt(stats) > 0)
      showNotice(
        `${describe(stats)} Pay Bills, the Vendor Center and the Customer Center now show your QuickBooks history.`,
        ...(['success', null, 12_000] as const),
      );
  } catch (error) {
    const { message } = error as Error;
    showNotice(
      `Your transactions imported, but building bills and invoices from them failed (${message}). Open QuickBooks Import → Phase 4 and click "Build Bills & Invoices" to retry.`,
      ...(['warning', null, 15_000] as const),
    );
  }
}

/**
 * The one request behind both ways of building. It takes no choices, hence the empty body.
 */
async function synthesize(): Promise<BuiltDocuments> {
  const { stats } = await request<{ stats: BuiltDocuments }>('POST', '/api/qb-import/synthesize-bills-invoices', {});
  // Single transactions that could not be built do not make the whole run fail: they go to the
  // console, and the counts of the rest are returned.
  if (stats.errors?.length) console.warn('These transactions got no bill or invoice:', stats.errors);
  // Told before the counts are returned, so both callers cause the same refresh of whatever
  // listens for changes to the journal.
  journalChanged();
  return stats;
}

/**
 * A count that the answer leaves out is taken as 0; otherwise the sum would be NaN and would show
 * up in the notice.
 */
const paymentsOf = ({ billPaymentsCreated = 0, invoicePaymentsCreated = 0 }: BuiltDocuments) =>
  billPaymentsCreated + invoicePaymentsCreated;
const countBuilt = (stats: BuiltDocuments) =>
  (stats.billsCreated ?? 0) + (stats.invoicesCreated ?? 0) + paymentsOf(stats);

/**
 * With 1200 bills, 30 invoices, 5 bill payments and no count of invoice payments it reads "Built
 * 1,200 bills and 30 invoices, with 5 matching payments."
 */
function describe(stats: BuiltDocuments): string {
  const [bills, invoices, payments] = [stats.billsCreated ?? 0, stats.invoicesCreated ?? 0, paymentsOf(stats)].map(
    (count) => count.toLocaleString('en-US'),
  );
  return `Built ${bills} bills and ${invoices} invoices, with ${payments} matching payments.`;
}
