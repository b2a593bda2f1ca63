// A customer's statement as a page that browsers print, in the look of the company's invoices.
import {
  defaultBranding,
  getPdfStyleConfig,
  type InvoiceBranding,
  isFontFamily,
  logoAddress,
} from '../../documents/common/paper/branding.ts';
import { pageStyles } from '../../documents/common/paper/page-styles.ts';
import { paperSizeOf, partiesOf } from '../../documents/common/paper/parties.ts';
import { formatDateOnPaper } from '../../frame/common/dates.ts';
import { Markup, markup } from '../../frame/common/markup.ts';
import { formatMoney, toCents } from '../../frame/common/money.ts';
import { openAmountsByAge, statementRows } from './statement-rows.ts';
import type { CustomerStatement, OpenItem } from './statements.ts';

/** The date, the amounts and the text between them. */
const styles = `.lines { table-layout: fixed; } .lines col.date { width: 88pt; } .lines col.figure { width: 80pt; }
.lines td:nth-child(2), .lines th:nth-child(2) { text-align: left; } .lines td:nth-child(n + 3) { text-align: right; }
.invoice-number { font-size: 10pt; white-space: nowrap; }
.ages { display: flex; gap: 14pt; margin: 20pt 12pt 0 10pt; break-inside: avoid; font-size: 9pt; }
.ages > div { flex: 1; padding-top: 4pt; border-top: 0.5pt solid #bbb; } .ages b { display: block; font-size: 10pt; }
h2 { margin: 24pt 10pt -12pt; font-size: 10pt; }`;

/** `openItems` are what the customer has to pay today, whatever the statement lists. */
export function printableStatement(
  statement: CustomerStatement,
  given: Partial<InvoiceBranding>,
  openItems: readonly OpenItem[],
): string {
  // Given values win over the defaults, even when they are null or explicitly undefined; only
  // absent keys keep the default.
  const branding = { ...defaultBranding, ...given };
  // `partiesOf` and `paperSizeOf` both read this flat record, so names and paper size come from
  // the same data.
  const record = recordOf(statement);
  const { firm, firmLines, customer, customerLines } = partiesOf(record, branding);
  // A font family that `isFontFamily` doesn't know is replaced by the default before it reaches
  // the style sheet.
  const look = pageStyles({
    style: getPdfStyleConfig(branding),
    font: isFontFamily(branding.font_family) ? branding.font_family : defaultBranding.font_family!,
    size: paperSizeOf(record),
  });
  // The date format is handed in, which lets the same rows carry the paper's dates here and other
  // ones elsewhere.
  const { columns, rows } = statementRows(statement, formatDateOnPaper);
  // The arrow function passes the date alone; handing `formatDateOnPaper` to `map` directly would
  // also give it the index as a second argument.
  const [start, end] = [statement.start_date, statement.end_date].map((date) => formatDateOnPaper(date));
  // Open items are a state on one day, so that type shows the end date alone; other statements
  // show the whole span.
  const period = statement.statement_type === 'open' ? end : `${start} to ${end}`;
  // Printed twice, in the header and below the table. A balance that `toCents` can't read appears
  // as zero.
  const balance = formatMoney(toCents(statement.balance) ?? 0);
  const logo = logoAddress(branding);
  const lines = (texts: readonly string[]) => texts.map((text) => markup`<div>${text}</div>`);
  // The style sheet is wrapped in `Markup` because it is finished text, whereas names and cells go
  // in as plain strings. Parts behind `&&` may yield false, null or an empty string, and the page
  // counts on `markup` to print nothing for them. The five `col` elements have to match the five
  // columns that `statementRows` returns, as the styles align cells by position.
  return markup`<!doctype html>
<html lang="en"><head><meta charset="utf-8"><title>Statement ${customer} – ${firm}</title><style>${new Markup(look + styles)}</style></head>
<body><main class="invoice-container">
<header class="invoice-header"><div><div class="firm"><strong>${firm}</strong>${lines(firmLines)}</div>
<div class="customer"><strong>${customer}</strong>${lines(customerLines)}</div></div>
<div class="facts">${logo && markup`<div class="logo"><img src="${logo}" alt=""></div>`}
<h1 class="title">STATEMENT</h1><div class="invoice-number">${period}</div>
<div class="due"><span>Balance Due</span><span>${balance}</span></div></div></header>
<table class="lines"><colgroup><col class="date"><col><col class="figure"><col class="figure"><col class="figure"></colgroup>
<thead><tr>${columns.map((title) => markup`<th>${title}</th>`)}</tr></thead>
<tbody>${rows.map((cells) => markup`<tr>${cells.map((cell) => markup`<td>${cell}</td>`)}</tr>`)}</tbody></table>
<section class="result"><div class="notes">${branding.payment_instructions && markup`<div><strong>How to pay</strong><p>${branding.payment_instructions}</p></div>`}</div>
<div class="totals"><div class="due"><span>Balance Due</span><span>${balance}</span></div></div></section>
${openItems.length > 0 && agesMarkup(openItems)}
</main></body></html>`.text;
}

/**
 * Shows every age group, also those without an amount, so the row keeps its shape: 0 cents becomes
 * a dash, anything else a formatted amount.
 */
function agesMarkup(items: readonly OpenItem[]): Markup {
  return markup`<h2>Open amounts by days overdue</h2><div class="ages">${openAmountsByAge(items).map(
    ({ title, cents }) => markup`<div>${title}<b>${cents === 0 ? '–' : formatMoney(cents)}</b></div>`,
  )}</div>`;
}

/**
 * Renames the statement's nested company and customer to the flat field names of an invoice
 * record, which lets the statement share the invoices' layout of addresses. The customer's
 * `company_name` becomes `customer_company`, because `company_name` is already the firm that sends
 * the statement.
 */
function recordOf({ company, customer }: CustomerStatement) {
  return {
    company_name: company.name,
    company_address: company.address,
    company_city: company.city,
    company_state: company.state,
    company_zip: company.zip,
    company_country: company.country,
    company_phone: company.phone,
    company_email: company.email,
    customer_name: customer.name,
    customer_company: customer.company_name,
    billing_address: customer.address,
    billing_city: customer.city,
    billing_state: customer.state,
    billing_zip: customer.zip,
    billing_country: customer.country,
  };
}
