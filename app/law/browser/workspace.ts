// A law firm's workspace: matters, clients' money in trust, and what both come to. Each tab reads its data when it is chosen.
import type { Place } from '../../frame/browser/address.ts';
import { notePlace } from '../../frame/browser/address.ts';
import { draw, html } from '../../frame/browser/draw.ts';
import { icon } from '../../frame/browser/icons.ts';
import { askFor } from '../../frame/browser/latest.ts';
import { request } from '../../frame/browser/request.ts';
import { mountView, registerView, showContent, whileShown } from '../../frame/browser/view.ts';
import { onJournalChanged } from '../../ledger/browser/journal/journal-changes.ts';
import type { LedgerEntry } from '../common/trust.ts';
import { onMattersChanged } from './changes.ts';
import { lfOpenNewMatterModal } from './matters/intake.ts';
import { type Pane, tabs } from './tabs.ts';

const view = 'law-firm';
const loaders: Record<Pane, () => Promise<{ show(pane: HTMLElement, place: Place): unknown }>> = {
  matters: () => import('./matters/matters.ts'),
  trust: () => import('./trust/trust-account.ts'),
  rec: () => import('./trust/three-way.ts'),
  reports: () => import('./reports/reports.ts'),
  rates: () => import('./reports/rates.ts'),
};

mountView(view, {
  actions: html`<button type="button" class="btn btn-primary writes" id="lfNewMatter" @click=${() => lfOpenNewMatterModal()}>${icon('add')}New Matter</button>`,
  tabs: tabs.map(
    ({
      key,
      title,
    }) => html`<button type="button" class="tab" role="tab" id="lfTab_${key}" aria-controls="lfPane_${key}"
      @click=${() => lawFirmShowTab(key)}>${title}</button>`,
  ),
  body: tabs.map(
    ({ key }) =>
      html`<div class="law-pane hidden" role="tabpanel" id="lfPane_${key}" aria-labelledby="lfTab_${key}"></div>`,
  ),
});

let shown: { pane: Pane; place: Place } = { pane: 'matters', place: {} };

registerView(view, {
  onShow: (options: { tab?: Pane; place?: Place } = {}, place: Place = {}) => {
    const { tab, ...rest } = { ...place, ...options.place, ...(options.tab && { tab: options.tab }) };
    return lawFirmShowTab(tabs.find(({ key }) => key === tab)?.key ?? 'matters', rest);
  },
});
for (const follow of [onMattersChanged, onJournalChanged])
  follow(whileShown(view, () => lawFirmShowTab(shown.pane, shown.place)));

export const loadLawFirmDashboard = (): Promise<void> => showContent(view);

/** Shows a tab, with the record or the filters that `place` names in it. */
export async function lawFirmShowTab(key: Pane, place: Place = {}): Promise<void> {
  const isSame = shown.pane === key;
  shown = { pane: key, place };
  notePlace(view, { tab: key, ...place });
  // Three-way reconciliations have a button of their own to press.
  document.getElementById('lfNewMatter')!.classList.toggle('btn-primary', key !== 'rec');
  for (const tab of tabs) {
    const pane = paneOf(tab.key);
    document.getElementById(`lfTab_${tab.key}`)!.ariaSelected = String(tab.key === key);
    pane.classList.toggle('hidden', tab.key !== key);
    if (tab.key !== key) draw(pane, null);
  }
  const pane = paneOf(key);
  const asking = askFor(pane);
  const { show } = await loaders[key]();
  if (!asking.isLatest()) return;
  if (!isSame) draw(pane, null);
  await show(pane, place);
}

const paneOf = (key: Pane) => document.getElementById(`lfPane_${key}`)!;

/** Leads from a journal entry to the ledger of the client whose money it moved. */
export async function openTrustPosting(id: number): Promise<void> {
  const entry = await request<LedgerEntry>('GET', `/api/trust/entries/${id}`);
  const place = { account: String(entry.trust_account_id), client: String(entry.customer_id) };
  await showContent(view, { tab: 'trust', place });
}
