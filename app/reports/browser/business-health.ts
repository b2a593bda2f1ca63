// The tile of the dashboard that says what a month brings and costs, and how long the money lasts.
import { html, type TemplateResult } from '../../frame/browser/draw.ts';
import { shortAmount } from '../../frame/browser/figures.ts';
import { readStored, writeStored } from '../../frame/browser/storage.ts';
import type { Dashboard } from '../common/dashboard.ts';

const hiddenKey = 'businessHealthVisible';
const olderKey = 'saasMetricsVisible';

export function healthTemplate(): TemplateResult {
  const fact = (label: TemplateResult | string, id: string, cardId?: string) =>
    html`<div id=${cardId ?? `${id}Card`}><dt>${label}</dt><dd id=${id}></dd></div>`;
  return html`<section class="tile tile-tall" id="saasMetricsWidget">
      <header><h2>Business Health</h2><button type="button" class="btn-link" @click=${toggleSaasWidget}>Hide</button></header>
      <div class="bars" id="businessHealthBars"></div>
      <dl class="legend">
        ${fact(html`<i class="bar-in"></i>Monthly revenue`, 'dashMonthlyRevenue')}
        ${fact(html`<i class="bar-out"></i>Monthly spending`, 'dashBurnRate')}
        ${fact('Net', 'dashNetBurn')}${fact('Runway', 'dashRunway')}
        ${fact('Monthly recurring revenue', 'dashMrr')}${fact('Yearly recurring revenue', 'dashArr')}
        ${fact('Active subscriptions', 'dashActiveSubs', 'dashSubsCard')}${fact('Churn', 'dashChurnRate', 'dashChurnCard')}
      </dl></section>
    <p class="hidden" id="businessHealthHidden"><button type="button" class="btn btn-quiet" @click=${toggleSaasWidget}>Show Business Health</button></p>`;
}

export function updateSaasMetrics(data: Dashboard): void {
  writeStored(olderKey, null);
  showWidget();
  const { monthlyRevenue, monthlyBurn, netBurn, runway, hasSaasData, mrr, arr, activeSubscriptions, churnRate } = data;
  write('dashMonthlyRevenue', writeShort(monthlyRevenue));
  write('dashBurnRate', writeShort(monthlyBurn));
  write(
    'dashNetBurn',
    `${netBurn >= 0 ? '+' : ''}${writeShort(netBurn)}`,
    netBurn >= 0 ? 'text-success' : 'text-danger',
  );
  write('dashRunway', ...describeRunway(runway, monthlyBurn));
  for (const id of ['dashMrrCard', 'dashArrCard', 'dashSubsCard', 'dashChurnCard'])
    element(id).classList.toggle('hidden', !hasSaasData);
  write('dashMrr', writeShort(mrr));
  write('dashArr', writeShort(arr));
  write('dashActiveSubs', String(activeSubscriptions ?? 0));
  write('dashChurnRate', `${churnRate ?? 0}%`);
}

/** The choice holds for all companies of this browser. */
export function toggleSaasWidget(): void {
  writeStored(hiddenKey, isHidden() ? null : 'hidden');
  showWidget();
}

/** '$1.2M', '$33.1K', '$999'. */
export function writeShort(amount: number | null | undefined): string {
  return shortAmount(Number(amount) || 0, [
    { from: 1_000_000, unit: 'M', decimals: 1 },
    { from: 1000, unit: 'K', decimals: 1 },
  ]);
}

function describeRunway(months: number | null, monthlyBurn: number): [text: string, className?: string] {
  if (months !== null && months > 0) {
    const text = months > 120 ? '10+ yrs' : `${months} mo`;
    return [text, months < 6 ? 'text-danger' : months < 12 ? 'text-warning' : ''];
  }
  return monthlyBurn > 0 && months === null ? ['Profitable', 'text-success'] : ['--'];
}

const isHidden = () => readStored(hiddenKey) === 'hidden';
const element = (id: string) => document.getElementById(id)!;

function showWidget(): void {
  element('saasMetricsWidget').classList.toggle('hidden', isHidden());
  element('businessHealthHidden').classList.toggle('hidden', !isHidden());
}

function write(id: string, text: string, className = ''): void {
  element(id).textContent = text;
  element(id).className = className;
}
