// The measures of the risk review: shares as bars with the guide that they should stay below, and what customers owe.
import { type Content, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { amountCell } from '../../../frame/browser/figures.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { agingBuckets } from '../../../reports/common/open-documents.ts';
import type { RiskView } from '../../common/risk/risk.ts';
import { compactAmount } from '../center/value-axis.ts';

/**
 * A null share becomes a dash, so that an unknown figure is not mistaken for zero. Shares are
 * already in percent: 12.34 gives "12.3%", not 1234%.
 */
export const percent = (share: number | null): string => (share === null ? '—' : `${share.toFixed(1)}%`);

/**
 * One row of a bar chart. The share is in percent from 0 to 100 and may be null; the amount is
 * printed beside it. Rows with isOther stand for a remainder rather than one named party and are
 * drawn muted.
 */
interface ShareBar {
  name: string;
  share: number | null;
  amount: number;
  isOther?: boolean;
}

/** Beside the longest bar there is room for its text. */
const longest = 70;

/**
 * Bars and guide line share one scale, so a bar that passes the line is above the guide. With a
 * guide of 20 and shares of 35 and 10, the top is 35: the bars become 70.00% and 20.00% wide and
 * the line stands at 40.00%. The line is drawn in each row, its label in the first row alone.
 */
function shareBars(rows: readonly ShareBar[], guide: number): TemplateResult {
  // The guide is part of the maximum so that its line stays inside the plot when the shares are
  // small. The 1 keeps the divisor above zero when the guide and the shares are zero, null or
  // absent.
  const top = Math.max(guide, 1, ...rows.map(({ share }) => share ?? 0));
  // A negative value would make an invalid CSS width, so it is held at zero.
  const width = (value: number) => `${Math.min(Math.max((value / top) * longest, 0), longest).toFixed(2)}%`;
  return html`<div class="share-bars">${rows.map(({ name, share, amount, isOther }, index) => {
    const text = `${percent(share)} · ${compactAmount(amount)}`;
    return html`<div class="share-bar" title="${name} · ${text}"><span class=${isOther ? 'text-muted' : ''}>${name}</span>
      <span class="share-plot"><i class=${isOther ? 'is-other' : ''} style=${`width: ${width(share ?? 0)}`}></i><span>${text}</span>
        <b style=${`left: ${width(guide)}`}>${index === 0 ? html`<small>${guide}%</small>` : nothing}</b></span></div>`;
  })}</div>`;
}

/**
 * A share equal to the limit is still within it: at a limit of 20, 20 passes and 20.1 does not. A
 * null share counts as zero here and so is within.
 */
const limitChip = (share: number | null, limit: number): TemplateResult =>
  (share ?? 0) > limit
    ? html`<span class="status status-refused">Above ${limit}%</span>`
    : html`<span class="status status-paid">Within ${limit}%</span>`;

/**
 * The frame that the three cards share. The tip is a key of HELP_TIPS, which risk.ts fills under
 * the same "cfo-risk-" names; the mark does nothing until activateHelpTips has run over the drawn
 * card.
 */
const card = (title: string, tip: string, content: Content, className = ''): TemplateResult =>
  html`<section class="tile ${className}"><h3 class="section-title">${title} <span data-help-tip=${tip}></span></h3>${content}</section>`;

/**
 * Named customers keep the order in which they arrive; the rest and the unlinked revenue follow as
 * muted rows, so that the bars account for revenue that no listed customer explains.
 */
export function concentrationCard({ concentration, ttm, thresholds }: RiskView): TemplateResult {
  const {
    customer_count,
    total_revenue: total,
    unlinked_revenue: unlinked,
    customers,
    other_customers: others,
  } = concentration;
  // Without a linked customer there are no shares to draw. Revenue that exists but names nobody is
  // mentioned, so that the empty card isn't read as a company without sales.
  if (customer_count === 0) {
    const revenue = total === 0 ? '' : ` (${formatCurrency(total)} of revenue has no customer)`;
    return card(
      'Customer concentration',
      'cfo-risk-concentration',
      html`<p class="text-muted">No revenue in the last 12 months is linked to a customer${revenue}. Invoices name their customer automatically; sales receipts and journal entries need one chosen.</p>`,
    );
  }
  const { top1, top5, top10, hhi, hhi_band: band } = concentration;
  const bars: ShareBar[] = customers.map(({ name, share, revenue }) => ({ name, share, amount: revenue }));
  // The rest arrives already summed up, with its own share. With a count of zero the row would say
  // nothing, so it is left out.
  if (others.count > 0)
    bars.push({
      name: `All other customers (${others.count})`,
      share: others.share,
      amount: others.revenue,
      isOther: true,
    });
  // Less than a cent either way is taken as a rounding remainder. The total must be above zero
  // because it is the divisor: 2,500 unlinked of 10,000 gives a share of 25. A negative unlinked
  // amount keeps its figure in the text but gets a share of zero.
  if (Math.abs(unlinked) >= 0.01 && total > 0)
    bars.push({
      ...{ name: 'Not linked to a customer', amount: unlinked, isOther: true },
      share: Math.max(0, (unlinked / total) * 100),
    });
  // The keys must match the values of hhi_band, by which the last row of the facts picks its chip.
  const bands = {
    high: html`<span class="status status-refused">Highly concentrated</span>`,
    moderate: html`<span class="status status-soon">Moderately concentrated</span>`,
    low: html`<span class="status status-paid">Unconcentrated</span>`,
  };
  return card(
    'Customer concentration',
    'cfo-risk-concentration',
    html`<p class="text-muted">Share of ${formatCurrency(total)} revenue, ${formatDateDisplay(ttm.from)} – ${formatDateDisplay(ttm.to)}. The dashed line is the ${thresholds.top1Pct}% single-customer guide.</p>
      ${shareBars(bars, thresholds.top1Pct)}
      <dl class="facts">
        <div><dt>Top 1</dt><dd>${percent(top1.share)} ${limitChip(top1.share, thresholds.top1Pct)}</dd></div>
        <div><dt>Top 5</dt><dd>${percent(top5.share)} ${limitChip(top5.share, thresholds.top5Pct)}</dd></div>
        <div><dt>Top 10</dt><dd>${percent(top10.share)}</dd></div>
        <div><dt>HHI</dt><dd>${hhi === null ? '—' : hhi.toLocaleString('en-US')} ${bands[band ?? 'low']}</dd></div></dl>`,
  );
}

/**
 * The table takes the first eight categories as they arrive, so the order of the array decides
 * which ones are seen.
 */
const mostCategories = 8;

/**
 * Uses the same bars as the customers, with spend as the amount. No remainder row is added here,
 * so the shares drawn need not add up to 100.
 */
export function vendorCard({ vendors: reliance, thresholds }: RiskView): TemplateResult {
  const { vendor_count: count, total_spend: total, vendors, top5, single_vendor_categories: categories } = reliance;
  // Leaves before any share is drawn; the text further down can then count on at least one vendor.
  if (count === 0)
    return card(
      'Vendor reliance',
      'cfo-risk-vendors',
      html`<p class="text-muted">No purchases in the last 12 months name a vendor. Bills, checks and expenses with a payee fill this in.</p>`,
    );
  return card(
    'Vendor reliance',
    'cfo-risk-vendors',
    html`<p class="text-muted">Share of ${formatCurrency(total)} spend with ${count} named vendor${count === 1 ? '' : 's'}, last 12 months. Top 5: ${percent(top5.share)}. The dashed line is the ${thresholds.topVendorPct}% guide.</p>
      ${shareBars(
        vendors.map(({ name, share, spend }) => ({ name, share, amount: spend })),
        thresholds.topVendorPct,
      )}
      ${
        categories.length === 0
          ? html`<p class="text-muted">No expense category depends on a single vendor.</p>`
          : html`<table class="report-table"><thead><tr><th>Category</th><th>Its only vendor</th><th class="amount change">Share</th><th class="amount change">Spend</th></tr></thead>
            <tbody>${categories.slice(0, mostCategories).map(
              ({ account, vendor, vendor_share, spend }) => html`<tr><td>${account}</td><td>${vendor.name}</td>
                <td class="amount change">${percent(vendor_share)}</td><td class="amount change">${compactAmount(spend)}</td></tr>`,
            )}</tbody></table>`
      }`,
  );
}

/**
 * Labels and order of the aging figures come from agingBuckets, the amounts from the review under
 * the same keys. A bucket that the review leaves out shows as zero instead of breaking the row.
 */
export function receivablesCard({ receivables }: RiskView): TemplateResult {
  const { total, buckets, expected, at_risk, overdue_customers: overdue } = receivables;
  // The short amount keeps the row narrow; the exact one is in the title for whoever hovers over
  // it.
  const figure = (title: string, amount: number) =>
    html`<div><dt>${title}</dt><dd title=${formatCurrency(amount)}>${compactAmount(amount)}</dd></div>`;
  // A zero total alone is not enough for the empty text: as long as a customer is listed as
  // overdue, the figures and the table are drawn.
  return card(
    'Receivables',
    'cfo-risk-aging',
    total === 0 && overdue.length === 0
      ? html`<p class="text-muted">No customer owes anything.</p>`
      : html`<dl class="figures">${Object.entries(agingBuckets).map(([key, label]) => figure(label, buckets[key] ?? 0))}${figure('Open', total)}</dl>
        <h3 class="section-title">Expected collections <span data-help-tip="cfo-risk-expected"></span></h3>
        <dl class="figures">${figure('In 30 days', expected.next_30)}${figure('In 60 days', expected.next_60)}${figure('In 90 days', expected.next_90)}${figure('At risk', at_risk)}</dl>
        ${
          overdue.length === 0
            ? nothing
            : html`<table class="report-table"><thead><tr><th>Most overdue</th><th class="amount">Past due</th></tr></thead>
              <tbody>${overdue.map(({ name, amount }) => html`<tr><td>${name}</td>${amountCell(amount)}</tr>`)}</tbody></table>`
        }`,
    'tile-wide',
  );
}
