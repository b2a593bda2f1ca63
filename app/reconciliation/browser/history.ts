// All completed reconciliations of the company, and the way to take one back.

import { html } from '../../frame/browser/draw.ts';
import { icon } from '../../frame/browser/icons.ts';
import { RecordList } from '../../frame/browser/record-list.ts';
import { request } from '../../frame/browser/request.ts';
import { onCompanyChanged } from '../../frame/browser/state.ts';
import { mountView, registerView, showContent, whileShown } from '../../frame/browser/view.ts';
import { centsToDecimal, toCents } from '../../frame/common/money.ts';
import type { HistoryRow } from '../common/sessions.ts';
import { onSessionsRolledBack } from './changes.ts';
import { rollbackReconciliation } from './rollback.ts';
import { printReconciliationReport, viewReconciliationDetails } from './session-details.ts';
import { reconSignForType } from './session-state.ts';

/**
 * Shows the completed reconciliations as a list from which one can be looked at, printed or rolled
 * back. Each showing of the view loads the rows from the server, and so does a rollback while the
 * view is shown; a change of company resets the list. Balances go through natural, so that they
 * carry the sign usual for the type of account.
 */
const view = 'reconciliation-history';

const section = mountView(view, {
  parent: 'reconciliation',
  actions: html`<button type="button" class="btn btn-primary writes" @click=${startAnew}>${icon('reconcile')}Reconcile an account</button>`,
  body: null,
});

/**
 * Counts in whole cents and turns the sign where reconSignForType asks for it: with -1, '-250.00'
 * becomes -25000 cents and then 250.00. A missing or unreadable balance counts as zero.
 */
const natural = (row: HistoryRow, balance: string | null) =>
  centsToDecimal(reconSignForType(row.account_type) * (toCents(balance) ?? 0));

const list = new RecordList<HistoryRow>(section.querySelector<HTMLElement>('.content-body')!, {
  records: 'reconciliations',
  // The server answers with a bare array, while the list expects an object with rows.
  read: async () => ({ rows: await request<HistoryRow[]>('GET', '/api/reconciliation-history') }),
  nameOf: (row) => `${row.account_name}, ${row.statement_date}`,
  columns: [
    { title: 'Account', show: (row) => row.account_name },
    { title: 'Statement', className: 'col-date', show: (row) => row.statement_date },
    {
      title: 'Ending balance',
      className: 'col-amount',
      leads: true,
      show: (row) => natural(row, row.statement_balance),
    },
    { title: 'Lines', className: 'col-number amount roomy', show: (row) => html`${row.transactions_reconciled}` },
    { title: 'Completed', className: 'col-date roomy', show: (row) => row.completed_at?.slice(0, 10) ?? '' },
    {
      title: 'Status',
      className: 'col-status roomy',
      // The server's is_balanced decides, not the difference. The difference takes the same sign
      // as the ending balance, so the two can be compared.
      show: (row) =>
        row.is_balanced
          ? html`<span class="status status-paid">Balanced</span>`
          : html`<span class="status status-soon">Off by ${natural(row, row.difference)}</span>`,
    },
  ],
  open: (row) => viewReconciliationDetails(row.id),
  rowActions: [
    { text: 'Print', icon: 'print', reads: true, run: printReconciliationReport },
    { text: 'Roll back', icon: 'undo', run: (row) => rollbackReconciliation(row.id) },
  ],
  empty: {
    icon: 'reconcile',
    title: 'Nothing reconciled yet',
    text: 'Every statement that you prove against the books stands here, to be looked up, printed or taken back.',
  },
});

registerView(view, { onShow: loadReconciliationHistory });
// Bound to the view being shown, since a hidden list is loaded afresh by onShow anyway.
onSessionsRolledBack(whileShown(view, loadReconciliationHistory));
onCompanyChanged(() => list.reset());

export const showReconciliationHistory = (): Promise<void> => showContent(view);

export async function loadReconciliationHistory(): Promise<void> {
  await list.load();
}

async function startAnew(): Promise<void> {
  // Imported on the click, so that looking at the history doesn't itself call for the code that
  // starts a session.
  await (await import('./session-start.ts')).startNewReconciliation();
}
