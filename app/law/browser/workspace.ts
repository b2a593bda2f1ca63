// A law firm's workspace: matters, clients' money in trust, and what both come to.
import { html } from '../../frame/browser/draw.ts';
import { icon } from '../../frame/browser/icons.ts';
import { request } from '../../frame/browser/request.ts';
import { mountTabbedView } from '../../frame/browser/tabbed-view.ts';
import { showContent } from '../../frame/browser/view.ts';
import { onJournalChanged } from '../../ledger/browser/journal/journal-changes.ts';
import type { LedgerEntry } from '../common/trust.ts';
import { onMattersChanged } from './changes.ts';
import { lfOpenNewMatterModal } from './matters/intake.ts';

const view = 'law-firm';

export const lawFirmShowTab = mountTabbedView(view, {
  prefix: 'lf',
  actions: html`<button type="button" class="btn btn-primary writes" id="lfNewMatter" @click=${() => lfOpenNewMatterModal()}>${icon('add')}New Matter</button>`,
  tabs: [
    { key: 'matters', title: 'Matters', load: () => import('./matters/matters.ts') },
    { key: 'trust', title: 'Trust Account', load: () => import('./trust/trust-account.ts') },
    { key: 'rec', title: 'Three-Way Rec', load: () => import('./trust/three-way.ts') },
    { key: 'reports', title: 'Reports', load: () => import('./reports/reports.ts') },
    { key: 'rates', title: 'Billing Rates', load: () => import('./reports/rates.ts') },
  ],
  follows: [onMattersChanged, onJournalChanged],
  // Three-way reconciliations have a button of their own to press.
  onTab: (key) => document.getElementById('lfNewMatter')!.classList.toggle('btn-primary', key !== 'rec'),
});

export const loadLawFirmDashboard = (): Promise<void> => showContent(view);

/** Leads from a journal entry to the ledger of the client whose money it moved. */
export async function openTrustPosting(id: number): Promise<void> {
  const entry = await request<LedgerEntry>('GET', `/api/trust/entries/${id}`);
  const place = { account: String(entry.trust_account_id), client: String(entry.customer_id) };
  await showContent(view, { tab: 'trust', place });
}
