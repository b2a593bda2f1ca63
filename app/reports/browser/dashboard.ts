// The dashboard: how the firm stands this morning, and what needs somebody.
import { viewAddress } from '../../frame/browser/address.ts';
import { type Content, draw, html, nothing } from '../../frame/browser/draw.ts';
import { allTiles, findOwner, type TileEntry } from '../../frame/browser/entries.ts';
import { leadingAmount } from '../../frame/browser/figures.ts';
import { latest } from '../../frame/browser/latest.ts';
import { formatDateDisplay, todayLocal } from '../../frame/browser/local-dates.ts';
import { navigateView } from '../../frame/browser/main-app/navigation.ts';
import { isAborted, request } from '../../frame/browser/request.ts';
import { onCompanyChanged, state } from '../../frame/browser/state.ts';
import { currentView, mountView, registerView, showContent } from '../../frame/browser/view.ts';
import { formatMoney, toCents } from '../../frame/common/money.ts';
import { onJournalChanged } from '../../ledger/browser/journal/journal-changes.ts';
import type { Dashboard } from '../common/dashboard.ts';
import { healthTemplate, updateSaasMetrics } from './business-health.ts';
import { barsTemplate, trendTemplate } from './dashboard-charts.ts';
import { loadDashboardInsights } from './insights.ts';
import { tileHead } from './tile-head.ts';

const longDate = new Intl.DateTimeFormat('en-US', { dateStyle: 'full' });
const weekday = new Intl.DateTimeFormat('en-US', { weekday: 'long', timeZone: 'UTC' });

const ages = [
  { label: 'Not due yet', buckets: ['current'] },
  { label: '1 to 30 days', buckets: ['days1_30'] },
  { label: '31 to 60 days', buckets: ['days31_60'] },
  { label: 'Older', buckets: ['days61_90', 'days90Plus'] },
] as const;

mountView('dashboard', {
  actions: html`<p class="text-muted" id="dashboardDate"></p>`,
  body: html`<div class="empty-state hidden" id="dashboardWithoutFigures"><strong>The company's figures are for its members</strong>
    <p>You find your hours and the projects under Time Tracking.</p>
    <button type="button" class="btn" @click=${() => showContent('time-tracking')}>Open time tracking</button></div>
  <div class="dashboard">
    <section class="tile" id="dashboardCash"></section>
    <section class="tile" id="dashboardReceivables"></section>
    <section class="tile" id="dashboardPayables"></section>
    <section class="tile tile-wide" id="aiInsightsContainer"></section>
    ${healthTemplate()}
    ${allTiles().map(({ id, isWide }) => html`<section class=${isWide ? 'tile tile-wide' : 'tile'} id=${id}></section>`)}
  </div>`,
});
registerView('dashboard', { onShow: () => loadDashboardData() });
onJournalChanged(() => loadDashboard());
onCompanyChanged(() => {
  for (const { id } of allTiles()) element(id).replaceChildren();
});

/** Reads the figures again where they are on screen; elsewhere they are read when the dashboard is shown. */
export async function loadDashboard(): Promise<void> {
  if (currentView() === 'dashboard') await loadDashboardData();
}

export async function loadDashboardData(): Promise<void> {
  const seesFigures = state.role !== 'contractor';
  element('dashboardWithoutFigures').classList.toggle('hidden', seesFigures);
  document.querySelector('.dashboard')!.classList.toggle('hidden', !seesFigures);
  if (!seesFigures) return;
  // Findings take longer, and nobody waits for them.
  void loadDashboardInsights();
  const data = await latest(loadDashboardData, request<Dashboard>('GET', '/api/dashboard'));
  if (!data) return;
  draw(element('dashboardDate'), longDate.format(new Date()));
  draw(element('dashboardCash'), cashTemplate(data));
  draw(element('dashboardReceivables'), receivablesTemplate(data));
  draw(element('dashboardPayables'), payablesTemplate(data));
  draw(element('businessHealthBars'), barsTemplate(data.months));
  updateSaasMetrics(data);
  for (const tile of allTiles()) void fillTile(tile);
}

/** The figures beside a tile that can't be filled say enough. */
async function fillTile({ id, fill }: TileEntry): Promise<void> {
  try {
    await fill(element(id));
  } catch (error) {
    if (!isAborted(error)) console.warn('A tile of the dashboard could not be filled:', error);
  }
}

export const showDashboard = (): Promise<void> => showContent('dashboard');

const element = (id: string) => document.getElementById(id)!;
const money = (amount: number) => formatMoney(toCents(amount) ?? 0);

function cashTemplate({ totalCash, bankAccounts, cashHistory, undepositedFunds }: Dashboard): Content {
  // The largest say most; the others are in the chart of accounts.
  const shown = bankAccounts.toSorted((one, other) => Math.abs(other.balance) - Math.abs(one.balance)).slice(0, 3);
  const open = (id: number, name: string) => async () =>
    (await import('../../ledger/browser/register/register.ts')).openAccountRegister(id, name);
  return html`${tileHead('Cash', 'accounts', 'Bank accounts')}<p class="lead-figure">${leadingAmount(totalCash)}</p>
    ${trendTemplate(cashHistory)}
    <dl class="facts-row">${shown.map(
      ({ id, accountName, balance }) =>
        html`<div><dt>${accountName}</dt><dd><button type="button" class="btn-link" title="Open the register"
          @click=${open(id, accountName)}>${money(balance)}</button></dd></div>`,
    )}${
      undepositedFunds === 0
        ? nothing
        : html`<div><dt>Undeposited Funds</dt><dd><a href=${viewAddress('bank-deposits')} title="Take them to the bank"
            @click=${(event: MouseEvent) => navigateView(event, 'bank-deposits')}>${money(undepositedFunds)}</a></dd></div>`
    }</dl>`;
}

function receivablesTemplate({ accountsReceivable, receivablesByAge }: Dashboard): Content {
  const sums = ages.map(({ label, buckets }) => {
    return { label, amount: buckets.reduce((sum, bucket) => sum + toCents(receivablesByAge[bucket])!, 0) / 100 };
  });
  return html`${tileHead('Customers owe you', 'invoices', 'Invoices')}<p class="lead-figure">${leadingAmount(accountsReceivable)}</p>
    ${
      accountsReceivable > 0
        ? html`<div class="aging" aria-hidden="true">${sums.map(({ label, amount }, age) =>
            amount > 0
              ? html`<i class="age-${age}" style=${`flex-grow: ${amount}`} title="${label}: ${money(amount)}"></i>`
              : nothing,
          )}</div>`
        : nothing
    }
    <dl class="legend">${sums.map(
      ({ label, amount }, age) => html`<div><dt><i class="age-${age}"></i>${label}</dt><dd>${money(amount)}</dd></div>`,
    )}</dl>`;
}

function payablesTemplate({ accountsPayable, nextBills, furtherBills }: Dashboard): Content {
  const open = (id: number) => (event: Event) => {
    event.preventDefault();
    return findOwner('bill')?.(id);
  };
  const openBills = (event: MouseEvent) => navigateView(event, 'bills');
  return html`${tileHead('You owe vendors', 'bills', 'Bills')}<p class="lead-figure">${leadingAmount(accountsPayable)}</p>
    <ul class="plain-list">${nextBills.map(({ billId, vendorName, dueDate, balanceDue }) => {
      const isLate = dueDate < todayLocal();
      return html`<li><a href=${viewAddress('bills')} @click=${open(billId)}><span>${vendorName ?? 'Bill'}<small
        class=${isLate ? 'text-danger' : nothing}>${describeDue(dueDate, todayLocal())}</small></span><span
        class="amount">${money(balanceDue)}</span></a></li>`;
    })}${
      furtherBills.count > 0
        ? html`<li><a href=${viewAddress('bills')} @click=${openBills}><span>${furtherBills.count} more</span><span
            class="amount">${money(furtherBills.balanceDue)}</span></a></li>`
        : nothing
    }</ul>
    ${nextBills.length === 0 ? html`<p class="text-muted">No bill waits to be paid.</p>` : nothing}`;
}

/** 'Due Friday' within a week, otherwise with the date. */
function describeDue(dueDate: string, today: string): string {
  const days = Math.round((Date.parse(dueDate) - Date.parse(today)) / 86_400_000);
  if (days < 0) return days === -1 ? '1 day late' : `${-days} days late`;
  if (days < 2) return days === 0 ? 'Due today' : 'Due tomorrow';
  return `Due ${days < 7 ? weekday.format(Date.parse(dueDate)) : formatDateDisplay(dueDate)}`;
}
