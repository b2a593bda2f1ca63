// The paystub of a paycheck: what the pay consists of, and what each amount has come to this year. It fills the stubs of the
// check that is printed.
import { type Markup, markup } from '../../frame/common/markup.ts';
import { formatMoney, toCents } from '../../frame/common/money.ts';
import type { PrintedCheck, StubLine } from './printed-check.ts';

/** Points between two rows, and what there is for all of them below the head. */
const rowHeight = 14.5;
const roomForRows = 150;

/**
 * Returns a copy with the stub filled. `checkDocument` then shows it on both stubs in place of the
 * table of split lines.
 */
export function withPaystub(check: PrintedCheck, company: string): PrintedCheck {
  return { ...check, stub: paystub(check, company) };
}

function paystub(check: PrintedCheck, company: string): Markup {
  const { payee, amount, checkNumber, date, splitLines = [] } = check;
  // The added one is the row for net pay. Up to nine lines keep the full 14.5 points; 14 lines
  // make 15 rows of 10 points, in letters of 8.
  const height = Math.min(rowHeight, roomForRows / (splitLines.length + 1));
  const size = Math.min(9.5, height - 2);
  return markup`<div class="paystub">
<div class="paystub-head"><b>${payee}</b><span>Net pay <strong>${formatMoney(toCents(amount) ?? 0)}</strong></span></div>
<div class="paystub-head"><span>${company}</span><span>${[checkNumber && `Check ${checkNumber}`, dateOf(date)]
    .filter(Boolean)
    .join(' · ')}</span></div>
<table style="font-size: ${size.toFixed(1)}pt; line-height: ${height.toFixed(1)}pt">${splitLines.map(rowOf)}
<tr><th>Net pay</th><th class="paystub-net">${written(amount)}</th><th></th></tr></table></div>`;
}

function rowOf({ accountName, amount, memo }: StubLine): Markup {
  return markup`<tr><td>${accountName}</td><td>${written(amount)}</td><td>${memo}</td></tr>`;
}

function written(amount: number | string): string {
  return formatMoney(toCents(amount) ?? 0, '').replace('-', '−');
}

/** 'Jun 18, 2027' */
function dateOf(date: string | null): string {
  const day = date && new Date(`${date.slice(0, 10)}T00:00:00Z`);
  // Midnight UTC is also formatted in UTC; in local time, zones west of it would show the day
  // before. Without a date the empty text is filtered out above, and no separator is left over.
  return day ? day.toLocaleDateString('en-US', { dateStyle: 'medium', timeZone: 'UTC' }) : '';
}

/**
 * These rules have to follow those for `.check-stub` in the page's styles: both are equally
 * specific, so the later ones win. Otherwise cells would get their padding back, and collapsed
 * borders would drop the table's own padding. Of the stub's 7.5 inches, 6.8 remain inside the
 * padding, which leaves 3.32 for the first column.
 */
export const paystubStyles = `.paystub { padding: 0 0.36in 0 0.34in; color: #333; }
.paystub-head { display: flex; align-items: baseline; justify-content: space-between; color: #666; }
.paystub-head b { color: #333; font-size: 1.2em; }
.paystub-head strong { margin-left: 0.3in; color: #333; font-size: 1.55em; }
.paystub table { margin-top: 6pt; padding-top: 4pt; border-top: 0.5pt solid #999; border-collapse: separate; border-spacing: 0; }
.paystub :is(td, th) { padding: 0; font-weight: inherit; text-align: left; }
.paystub :is(td, th):nth-child(2) { width: 1.4in; text-align: right; }
.paystub :is(td, th):nth-child(3) { width: 2.08in; color: #666; text-align: right; }
.paystub th { font-weight: bold; }
.paystub .paystub-net { border-top: 0.5pt solid #999; }`;
