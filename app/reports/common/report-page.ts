// A report as a page that browsers print: the same rows, heads and results as in its PDF.
import { formatDateOnPaper } from '../../frame/common/dates.ts';
import { Markup, markup } from '../../frame/common/markup.ts';
import {
  describeTable,
  isEmptyTable,
  type ReportColumn,
  type ReportRow,
  type ReportTable,
  writeLabel,
  writeValue,
} from './report-table.ts';

/** Wider tables stand on the long side of the paper. */
export const columnsOfPortrait = 6;

/**
 * The classes total, grand and section are kinds of rows, which rowMarkup writes as they are, so
 * renaming a kind means changing it here too. The rules for wide tables come last, because some of
 * them override earlier ones of equal weight.
 */
const styles = `@page { margin: 15mm 15mm 16mm; }
body { margin: 0; color: #333; font: 10pt/14.2pt Helvetica, Arial, sans-serif; print-color-adjust: exact; -webkit-print-color-adjust: exact; }
header { margin-bottom: 12pt; padding: 0 8.5pt; } h1 { margin: 2pt 0 4pt; font-size: 18pt; line-height: 22pt; }
header p { margin: 0; } .muted, thead th, .number, .change { color: #666; }
table { width: 100%; border-collapse: collapse; font-variant-numeric: tabular-nums; }
th, td { padding: 0 8.5pt 0 0; text-align: left; vertical-align: top; } td:first-child, th:first-child { padding-left: 8.5pt; }
.figures { display: flex; gap: 32pt; margin: 0 0 12pt; padding: 0 8.5pt; } .figures dd { margin: 0; font-size: 12pt; font-weight: bold; }
thead th { padding-bottom: 3pt; font-size: 9pt; font-weight: normal; vertical-align: bottom; } tr { break-inside: avoid; }
.figure { text-align: right; white-space: nowrap; } .number { display: inline-block; min-width: 32pt; font-size: 9pt; }
.section { break-after: avoid; } .section th { background: #f3f4f6; font-size: 11pt; line-height: 20pt; }
.total td { padding-top: 3pt; padding-bottom: 7pt; font-weight: bold; } .total .figure { border-top: .5pt solid #999; }
.grand td { padding-top: 6pt; padding-bottom: 8pt; border-top: 1.5pt solid #2563eb; font-size: 12pt; font-weight: bold; }
.wide { font-size: 7.5pt; line-height: 11pt; } .wide thead th, .wide .number { font-size: 7pt; } .wide .grand td { font-size: 8.5pt; }
.wide :is(td, th) { padding-right: 4pt; }`;

/**
 * Parts joined with && come out as false where there is nothing to show, so the page relies on
 * markup writing nothing for false. The day of printing comes from the caller.
 */
export function printableReport(table: ReportTable, today: string): string {
  const { title, company, columns, labelTitle, rows, figures = [], emptyText } = table;
  // The column of labels isn't counted: with 6 other columns the page stays upright, with 7 it is
  // turned and set smaller.
  const isWide = columns.length > columnsOfPortrait;
  const page = isWide ? '@page { size: landscape; }' : '';
  return markup`<!doctype html>
<html lang="en"><head><meta charset="utf-8"><title>${table.paperTitle ?? `${title} – ${company}`}</title><style>${new Markup(styles + page)}</style></head>
<body class="${isWide && 'wide'}"><header><p class="muted">${company}</p><h1>${title}</h1><p class="muted">${describeTable(table)}</p></header>
${figures.length > 0 && markup`<dl class="figures">${figures.map((each) => markup`<div><dt class="muted">${each.title}</dt><dd>${each.text}</dd></div>`)}</dl>`}
${isEmptyTable(table) && emptyText && markup`<p>${emptyText}</p>`}
${
  rows.length > 0 &&
  markup`<table><thead><tr><th>${labelTitle}</th>${columns.map((column) => markup`<th class="${classOf(column)}">${column.title}</th>`)}</tr></thead>
<tbody>${rows.map((row) => rowMarkup(row, columns))}</tbody></table>`
}
<p class="muted">Printed ${formatDateOnPaper(today)}</p></body></html>`.text;
}

/**
 * Turns one row into a table row with a cell for the label and one for each column, so that it
 * always fills the width of the head.
 */
function rowMarkup(row: ReportRow, columns: readonly ReportColumn[]): Markup {
  const { kind, number, depth, values } = row;
  const label = writeLabel(row);
  // A section without values is a heading over the full width, hence one more than the columns,
  // for the labels. A section with values goes on below like other rows.
  if (kind === 'section' && values.length === 0)
    return markup`<tr class="section"><th colspan="${columns.length + 1}">${label}</th></tr>`;
  // Values and columns belong together by position. A missing value becomes a blank cell. The kind
  // is handed on because zero is a dash in ordinary rows but a figure in sums, and only the grand
  // total has a currency sign.
  const cells = columns.map(
    (column, index) => markup`<td class="${classOf(column)}">${writeValue(values[index] ?? null, column, kind)}</td>`,
  );
  // Goes between number and label, so account numbers line up at the left edge while the names
  // step in with their depth.
  const indent = new Markup('&emsp;'.repeat(depth));
  return markup`<tr class="${kind}"><td>${number && markup`<span class="number">${number}</span>`}${indent}${label}</td>${cells}</tr>`;
}

/** Texts and dates begin at one edge, figures end at one. */
export function classOf({ type }: ReportColumn): string {
  // Must come before the general case, because changes are right-aligned like other figures but
  // also grey.
  if (type === 'change') return 'figure change';
  return type === 'amount' || type === 'count' ? 'figure' : '';
}
