/*
 * Draws the commission as a small sum: gross, less referral and agent's share, leaves the
 * brokerage's net. The deal form and the closing modal both show it, and a net below 0 is marked
 * as danger.
 */
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { formatMoney } from '../../../frame/common/money.ts';
import type { DealSplit } from '../../common/deals.ts';

/**
 * Rounding mends the fraction: 4.35 * 100 gives 434.99999999999994, which becomes 435 cents.
 */
const money = (amount: number | null) => (amount === null ? '—' : formatMoney(Math.round(amount * 100)));

/** How the commission is parted. */
export const splitBox = ({ gross, referral, agentPct, agentShare, brokerageNet }: DealSplit): TemplateResult =>
  html`<dl class="figures"><div><dt>Gross commission</dt><dd>${money(gross)}</dd></div><div><dt>− Referral</dt><dd>${money(referral)}</dd></div>
    <div><dt>− Agent (${agentPct === null ? '—' : `${agentPct}%`})</dt><dd>${money(agentShare)}</dd></div>
    <div class=${(brokerageNet ?? 0) < 0 ? 'text-danger' : ''}><dt>= Brokerage net</dt><dd>${money(brokerageNet)}</dd></div></dl>`;
