// Invoices and estimates as pages that browsers print, in the measures of their PDFs. A page is one complete HTML document.
import { type Markup, markup, Markup as Raw } from '../../../frame/common/markup.ts';
import { formatCents } from '../currency-symbols.ts';
import { logoAddress } from './branding.ts';
import { type DocumentPaper, estimatePaper, invoicePaper } from './document-paper.ts';
import type { EstimateRecord, InvoiceRecord, RecordLine } from './document-record.ts';
import { asHtml, envelopeAddressHtml, envelopeFoldMarksHtml, envelopePrintCss } from './envelope-page.ts';
import { pageStyles } from './page-styles.ts';
import type { EndSection, Note } from './paper-cells.ts';
import { type PaperRow, rowsOf } from './paper-rows.ts';

/**
 * What sets an invoice apart from an estimate is settled in invoicePaper; pageOf lays out both
 * alike.
 */
export function generatePrintableInvoice(invoice: InvoiceRecord): string {
  return pageOf(invoicePaper(invoice));
}

export function generateEstimatePrintHtml(estimate: EstimateRecord): string {
  return pageOf(estimatePaper(estimate));
}

/** The lines of an estimate as rows of a table with four columns, for the body of an e-mail. */
export function renderEstimateItemRowsHtml(
  items: readonly RecordLine[],
  borderColor = '#eeeeee',
  currency?: string | null,
): string {
  // The 0 is the least number of decimals: a quantity of 2 prints as '2', and 1.5 keeps its half.
  const rows = rowsOf(items, (cents) => formatCents(cents, currency), 0);
  // These are bare table rows, so the caller supplies the table around them.
  return rows.map((row) => rowMarkup(row, `border-bottom:1px solid ${borderColor};padding:8px`).text).join('');
}

/**
 * The amount due stands twice on a page, in whichever head is used and again under the totals;
 * both read `paper.result`, so they agree.
 */
function pageOf(paper: DocumentPaper): string {
  const { envelope, end, footer, firm, kind, number, showsPrice, showsQuantity } = paper;
  // Raw passes the CSS on as finished markup. The envelope's rules follow the page's, so they win
  // where both are equally specific.
  const styles = new Raw(`${pageStyles(paper)}${envelope ? envelopePrintCss() : ''}`);
  // Hidden columns are still written out, and these classes merely mark them for the stylesheet.
  // The wide cells of rowMarkup span 3 or 4 columns and count on all four being there.
  const hidden = [!showsQuantity && 'no-quantity', !showsPrice && 'no-price'].filter(Boolean).join(' ');
  // One head is written: the envelope's before `main`, or the ordinary one inside it. The template
  // counts on markup leaving null and false empty and joining lists without commas.
  return markup`<!doctype html>
<html lang="en">
<head><meta charset="utf-8"><title>${kind} ${number} – ${firm}</title><style>${styles}</style></head>
<body class="${envelope ? 'envelope-mode' : ''}">
${envelope ? envelopeHead(paper) : null}
<main class="invoice-container ${paper.style.style}">
${envelope ? null : ordinaryHead(paper)}
<table class="lines ${hidden}">
<colgroup><col><col class="quantity"><col class="price"><col class="amount"></colgroup>
<thead><tr><th>Description</th><th class="quantity">Qty</th><th class="price">Price</th><th>Amount</th></tr></thead>
<tbody>${paper.rows.map((row) => rowMarkup(row, ''))}</tbody>
</table>
<section class="result ${isLong(paper.notes) ? 'long' : ''}">
<div class="notes">${paper.notes.map(noteMarkup)}</div>
<div class="totals">
${paper.totals.map(({ label, value, strong }) => markup`<div class="${strong ? 'strong' : ''}"><span>${label}</span><span>${value}</span></div>`)}
<div class="due"><span>${paper.result.label}</span><span>${paper.result.value}</span></div>
${paper.resultNote && markup`<p>${paper.resultNote}</p>`}
</div>
</section>
${end.map(sectionMarkup)}
${acceptanceMarkup(paper)}
${footer && markup`<footer>${footer}</footer>`}
</main>
</body>
</html>`.text;
}

/**
 * Unlike envelopeHead, this prints the facts in one list, extra ones included, with the amount due
 * last.
 */
function ordinaryHead(paper: DocumentPaper): Markup {
  const { firm, firmLines, customer, customerLines, facts, result } = paper;
  return markup`<header class="invoice-header">
<div>
<div class="firm"><strong>${firm}</strong>${firmLines.map((line) => markup`<div>${line}</div>`)}</div>
<div class="customer"><strong>${customer}</strong>${customerLines.map((line) => markup`<div>${line}</div>`)}</div>
</div>
<div class="facts">
${logoMarkup(paper)}
${titleMarkup(paper)}
${facts.map(({ label, value, strong }) => markup`<div class="fact ${strong ? 'strong' : ''}"><span>${label}</span><span>${value}</span></div>`)}
<div class="due"><span>${result.label}</span><span>${result.value}</span></div>
</div>
</header>`;
}

/** Nothing but these blocks stands where the envelope's window may reach. */
function envelopeHead(paper: DocumentPaper): Markup {
  // pageOf calls this just when `envelope` is set, which the `!` relies on; another caller has to
  // check that first.
  const layout = paper.envelope!;
  // The address is put together as an HTML string and inserted below through Raw, so the
  // customer's texts must go through asHtml here.
  const address = envelopeAddressHtml(layout, asHtml(paper.customer), paper.customerLines.map(asHtml));
  // Facts marked as extra, such as the custom fields from arrangeCells, leave the block at the
  // top, so a template with many of them doesn't crowd it.
  const others = paper.facts.filter(({ isExtra }) => isExtra);
  const details = [...paper.facts.filter(({ isExtra }) => !isExtra), paper.result];
  // The top block has a set height of `clear` inches. The extra facts come after its closing tag
  // and are not part of that height.
  return markup`<div class="env-top" style="height: ${layout.clear}in">${new Raw(envelopeFoldMarksHtml(layout))}
<div class="env-from"><div class="env-co">${paper.firm}</div>${paper.firmLines.map((line) => markup`<div>${line}</div>`)}</div>
<div class="env-right">${logoMarkup(paper)}${titleMarkup(paper)}
${details.map(({ label, value }) => markup`<div class="env-detail">${label}: <b>${value}</b></div>`)}</div>
${new Raw(address)}</div>
${others.length > 0 && markup`<div class="env-extra">${others.map(({ label, value }) => markup`<div>${label}: <b>${value}</b></div>`)}</div>`}`;
}

function logoMarkup({ style, logoPosition }: DocumentPaper): Markup | null {
  const address = logoAddress({ show_logo: style.showLogo, logo_data: style.logoData, logo_mime_type: style.logoMime });
  return address ? markup`<div class="logo ${logoPosition}"><img src="${address}" alt=""></div>` : null;
}

function titleMarkup({ kind, number, status }: DocumentPaper): Markup {
  // The space before the status belongs to the condition, so a title without a status ends right
  // after the kind.
  return markup`<h1 class="title">${kind.toUpperCase()}${
    status && markup` <span class="status ${status.isDone ? 'done' : ''}">${status.text}</span>`
  }</h1>
<div class="invoice-number">${number}</div>`;
}

/** With its styles in the cells, since mail programs know no others. */
function rowMarkup(row: PaperRow, cellStyle: string): Markup {
  // `style` comes after `cellStyle` because the later of two equal declarations wins. On pages
  // `cellStyle` is empty, and CSS ignores the leading semicolon that remains.
  const wide = (count: number, text: string, style: string) =>
    markup`<td colspan="${count}" class="wide" style="${cellStyle};${style}">${text}</td>`;
  const amount = (style: string) =>
    markup`<td style="${cellStyle};text-align:right;white-space:nowrap;${style}">${row.amount}</td>`;
  // The amount is the sum that rowsOf gathered from the items since the previous subtotal; 3
  // columns and the amount make up the four.
  if (row.type === 'subtotal')
    return markup`<tr style="background:#f8f9fa">${wide(3, row.text, 'text-align:right;font-weight:bold')}${amount('font-weight:bold')}</tr>`;
  if (row.type === 'group_header') return markup`<tr>${wide(4, `▌ ${row.text}`, 'font-weight:bold')}</tr>`;
  if (row.type === 'info') return markup`<tr>${wide(4, row.text, 'color:#666666;white-space:pre-wrap')}</tr>`;
  // Percentage lines end up here, and so would a new line type without a branch of its own. Only a
  // discount is coloured.
  if (row.type !== 'item') {
    const isDiscount = row.type === 'discount_percent';
    return markup`<tr style="font-style:italic">${wide(3, row.text, 'text-align:right')}${amount(isDiscount ? 'color:#c0392b' : '')}</tr>`;
  }
  const indent = row.isComponent ? 'padding-left:24px;' : '';
  // This cell keeps white space for the sake of multi-line descriptions, so a line break added
  // inside it in the template would print as well.
  return markup`<tr><td style="${cellStyle};${indent}white-space:pre-wrap">${row.isComponent && '└ '}${row.text}</td>
<td class="quantity" style="${cellStyle};text-align:right;white-space:nowrap">${row.quantity}</td>
<td class="price" style="${cellStyle};text-align:right;white-space:nowrap">${row.price}</td>${amount('')}</tr>`;
}

/** Long notes stand below the totals instead of beside them. */
function isLong(notes: readonly Note[]): boolean {
  const lines = notes.flatMap(({ text }) => text.split('\n'));
  // Each line counts as one, plus one for every full 50 characters: 120 characters count as 3, an
  // empty line as 1. Sixteen short lines still fit beside the totals, seventeen don't. Titles are
  // not counted.
  return lines.reduce((sum, line) => sum + 1 + Math.floor(line.length / 50), 0) > 16;
}

function noteMarkup({ title, text, muted }: Note): Markup {
  // noteOf leaves out the title of a note that speaks for itself, and then the text stands alone.
  return markup`<div class="${muted ? 'muted' : ''}">${title && markup`<strong>${title}</strong>`}<p>${text}</p></div>`;
}

function sectionMarkup(section: EndSection): Markup {
  if (section.type === 'text') return markup`<p class="small">${section.text}</p>`;
  if (section.type === 'schedule')
    return markup`<table class="schedule"><thead><tr><th colspan="4">PAYMENT SCHEDULE</th></tr></thead>
<tbody>${section.rows.map(
      ({ label, amount, due, isPaid }) => markup`<tr class="${isPaid ? 'paid' : ''}"><td>${label}</td><td>${amount}</td>
<td>${due}</td><td class="state">${isPaid ? 'Paid' : 'Pending'}</td></tr>`,
    )}</tbody></table>`;
  // After the two checks above only 'ways' is left, so a new type of section without `ways` fails
  // to compile here. Lines without a label print their text alone.
  return markup`<section class="ways"><h2>Other Ways to Pay</h2>${section.ways.map(
    ({ title, lines }) => markup`<h3>${title}</h3>
${lines.map(({ label, text }) => markup`<p>${label && `${label} `}${text}</p>`)}`,
  )}</section>`;
}

function acceptanceMarkup({ acceptance }: DocumentPaper): Markup | null {
  if (!acceptance) return null;
  const { signature, name, date } = acceptance;
  // The key decides, not its value: a signature with `image` is drawn as a picture, another one as
  // text in italics. Without a signature the box stays empty, but its caption prints.
  const signed =
    signature &&
    ('image' in signature ? markup`<img src="${signature.image}" alt="Signature">` : markup`<i>${signature.text}</i>`);
  return markup`<section class="acceptance"><strong>Acceptance</strong>
<p>I accept this estimate and its terms on behalf of the customer.</p>
<div class="signatures">
<div><div>${signed}</div>Signature</div><div><div>${name}</div>Name</div><div><div>${date}</div>Date</div>
</div></section>`;
}
