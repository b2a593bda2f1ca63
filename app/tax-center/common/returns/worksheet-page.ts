// The return worksheet as a page to read beside the return, and to print.
import { type Markup, markup, Markup as Raw } from '../../../frame/common/markup.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { describePeriod } from '../../../reports/common/report-table.ts';
import type { BalanceCheck, ReturnWorksheet, WorksheetLine, WorksheetSection } from './tax-year.ts';

/**
 * Goes into the page through `Raw`, as markup and not as text, so it has to stay a constant:
 * nothing from the worksheet may be put in here.
 */
const styles = `@page { margin: 15mm; }
body { max-width: 760px; margin: 32px auto; padding: 0 16px; color: #333; font: 14px/20px Helvetica, Arial, sans-serif; background: #fff; }
h1 { margin: 2px 0 4px; font-size: 22px; line-height: 28px; } .muted, .behind td { color: #666; } p { margin: 0; }
table { width: 100%; margin-top: 24px; border-collapse: collapse; font-variant-numeric: tabular-nums; }
th, td { padding: 3px 0 3px 12px; text-align: left; vertical-align: top; } :is(th, td):first-child { width: 40px; padding-left: 0; }
caption { padding: 4px 0; font-size: 15px; font-weight: bold; text-align: left; }
thead th { border-bottom: 1px solid #999; color: #666; font-size: 12px; font-weight: normal; }
.figure { width: 130px; text-align: right; white-space: nowrap; } tr { break-inside: avoid; }
.entered td { padding-top: 8px; font-weight: bold; } .behind td { padding-block: 0; font-size: 12px; }
.wrong { color: #b91c1c; font-weight: bold; } @media print { body { margin: 0; padding: 0; font-size: 10pt; } }`;

/**
 * `toCents` can give null, which the `!` rules out for the type checker alone. Callers pass the
 * worksheet's own number fields.
 */
const money = (amount: number) => formatMoney(toCents(amount)!, '');

/**
 * Builds the whole page as one string without adding anything up: lines, totals and the balanced
 * flags are printed as the worksheet brings them. The helpers return `Markup`, so their tables
 * nest as markup, and only the finished page is turned into a string by `.text`.
 */
export function worksheetPage(worksheet: ReturnWorksheet): string {
  const { company, ein, period, formName, basis, sections, checks, unconnected } = worksheet;
  // Without this, a section with no figures would still print its caption and column heads.
  // `sectionMarkup` filters again, for the empty lines within a section that stays.
  const filled = sections.filter((section) => section.lines.some(hasAmount));
  return markup`<!doctype html>
<html lang="en"><head><meta charset="utf-8"><title>${formName} worksheet – ${company}</title><style>${new Raw(styles)}</style></head>
<body><header><p class="muted">${company}${ein && ` · EIN ${ein}`}</p><h1>${formName}: return worksheet</h1>
<p class="muted">${describePeriod(period.start, period.end)}, ${basis} basis. Enter the amounts in bold.</p></header>
${filled.map(sectionMarkup)}
${checksMarkup(checks)}
${unconnected.length > 0 && leftOutMarkup(unconnected)}
</body></html>`.text;
}

/**
 * A balance that began at 500 and ended at 0 keeps its line, since either figure is enough.
 * Amounts below 0 count as well.
 */
const hasAmount = ({ amount, begin }: WorksheetLine) => amount !== 0 || begin !== 0;

function sectionMarkup({ title, balanceSheet, lines }: WorksheetSection): Markup {
  // Serves the line and the accounts behind it alike, so that their figures stand in the same
  // columns. The order must match `heads`: a balance of 500 that grew to 800 gives 500, then 800,
  // while other sections get the amount alone.
  const cells = ({ begin, amount }: { begin: number; amount: number }) =>
    (balanceSheet ? [begin, amount] : [amount]).map((each) => markup`<td class="figure">${money(each)}</td>`);
  const heads = balanceSheet ? ['Beginning of year', 'End of year'] : ['Amount'];
  return markup`<table><caption>${title}</caption>
<thead><tr><th>Line</th><th>Description</th>${heads.map((head) => markup`<th class="figure">${head}</th>`)}</tr></thead>
<tbody>${lines.filter(hasAmount).map(
    (
      line,
    ) => markup`<tr class="entered"><td>${line.line}</td><td>${line.description}${line.less && ' (subtracted)'}</td>${cells(line)}</tr>
${line.accounts.map((account) => markup`<tr class="behind"><td></td><td>${account.number} ${account.name}</td>${cells(account)}</tr>`)}`,
  )}</tbody></table>`;
}

/**
 * `balanceSheet` is optional. Without it the table ends after income, deductions and net.
 */
function checksMarkup({ labels, totalIncome, totalDeductions, net, balanceSheet }: ReturnWorksheet['checks']): Markup {
  const row = (label: string, amount: number) =>
    markup`<tr><td colspan="2">${label}</td><td class="figure">${money(amount)}</td></tr>`;
  // The verdict comes from `balanced` and isn't worked out from the two totals. When it is false,
  // the cell also gets the class `wrong`, which prints it red and bold.
  const sheet = (label: string, { assets, liabilitiesAndEquity, balanced }: BalanceCheck) =>
    markup`<tr><td colspan="2">${label}: total assets ${money(assets)}, total liabilities and equity ${money(liabilitiesAndEquity)}</td>
<td class="figure ${!balanced && 'wrong'}">${balanced ? 'balanced' : 'out of balance'}</td></tr>`;
  return markup`<table><caption>Check figures</caption><tbody>${row(labels.income, totalIncome)}${row(labels.deductions, totalDeductions)}${row(labels.net, net)}
${balanceSheet && [sheet('Beginning of year', balanceSheet.begin), sheet('End of year', balanceSheet.end)]}</tbody></table>`;
}

/**
 * Accounts with an amount of 0 are listed too, as `hasAmount` isn't applied here. The caller
 * leaves the table out when the list is empty.
 */
const leftOutMarkup = (accounts: ReturnWorksheet['unconnected']): Markup =>
  markup`<table><caption class="wrong">Not on the return: accounts with no tax line</caption><tbody>${accounts.map(
    ({ number, name, amount }) =>
      markup`<tr><td colspan="2">${number} ${name}</td><td class="figure">${money(amount)}</td></tr>`,
  )}</tbody></table>`;
