// What stands on the paper of an invoice or estimate, text by text. The PDF and the page that browsers print draw nothing
// else, so that both show the same figures in the same look.
import { formatDateOnPaper } from '../../../frame/common/dates.ts';
import { sumPercentages, toCents } from '../../../frame/common/money.ts';
import { capitalizeFirst } from '../../../frame/common/words.ts';
import { sumRates } from '../../../tax/common/tax-codes.ts';
import { splitTax } from '../../../tax/common/tax-split.ts';
import { formatCents } from '../currency-symbols.ts';
import { documentTaxes, taxedLine } from '../taxes.ts';
import { defaultBranding, getPdfStyleConfig, isFontFamily, type PdfStyle } from './branding.ts';
import type { DocumentRecord, EstimateRecord, InvoiceRecord, ScheduleItem } from './document-record.ts';
import { type EnvelopeLayout, getEnvelopeLayoutIn, isEnvelopeModeOn } from './envelope.ts';
import {
  arrangeCells,
  type Cells,
  type EndSection,
  type Labelled,
  type Note,
  type ScheduleRow,
} from './paper-cells.ts';
import { type PaperRow, percentText, rowsOf } from './paper-rows.ts';
import { type Parties, paperSizeOf, partiesOf, present } from './parties.ts';
import { waysToPay } from './payment-block.ts';
import { brandingFor, showsField } from './templates.ts';

export interface Acceptance {
  name: string;
  date: string;
  /** A picture as a data URL, or the name as it was typed. */
  signature: { image: string } | { text: string } | null;
}

/**
 * The finished texts and choices for one document. Amounts in `result`, `totals` and `rows` are
 * already formatted, so whoever draws them has nothing left to calculate; `money` is there for
 * further amounts in the same currency.
 */
export interface DocumentPaper extends Parties {
  style: PdfStyle;
  /** What pages are set in; PDFs always take Helvetica. */
  font: string;
  logoPosition: 'left' | 'center' | 'right';
  size: 'letter' | 'a4';
  /** Null where the address needs no window. */
  envelope: EnvelopeLayout | null;
  kind: 'Invoice' | 'Estimate' | 'Receipt';
  number: string;
  /**
   * Null when the record has no status, when the branding hides it, and on receipts.
   */
  status: { text: string; isDone: boolean } | null;
  facts: Labelled[];
  /** What the paper is about: the balance due of an invoice, the total of an estimate. */
  result: Labelled;
  /** Under the result below the lines. */
  resultNote: string;
  showsQuantity: boolean;
  showsPrice: boolean;
  rows: PaperRow[];
  /**
   * Rows above the result, in printing order. An invoice has its Total here because its result is
   * the balance; an estimate has none, since there the total is the result.
   */
  totals: Labelled[];
  notes: Note[];
  end: EndSection[];
  /**
   * Null on invoices, receipts and rejected estimates.
   */
  acceptance: Acceptance | null;
  footer: string;
  /** An amount in the document's currency. */
  money(cents: number): string;
}

/**
 * Up to this many payments get a row each; from the seventh on, a single row sums them up.
 */
const listedPayments = 6;

/**
 * Takes the shared parts from `commonPaper` and adds what only invoices have. The totals run from
 * subtotal, taxes and discount to the total, then payments as negative amounts, then a deposit if
 * one is still due. With a total of 105.00 and 40.00 paid, the rows end in 105.00 and -40.00, and
 * the balance due is 65.00.
 */
export function invoicePaper(record: InvoiceRecord): DocumentPaper {
  const money = moneyOf(record);
  const paidCents = toCents(record.amount_paid) ?? 0;
  const depositCents = toCents(record.deposit_due) ?? 0;
  const balance = money((toCents(record.total_amount) ?? 0) - paidCents);
  // Decides only about the note under the result: an empty text here leaves that note empty too.
  const dueDate = showsField(record.template ?? null, 'show_due_date') ? formatDateOnPaper(record.due_date) : '';
  const branding = brandingFor(record.branding ?? null, record.template ?? null);
  const ways = waysToPay(record.payment_block);
  return {
    ...commonPaper(record, {
      document_date: { label: 'Invoice Date', text: formatDateOnPaper(record.invoice_date) },
      due_date: { label: 'Due Date', text: formatDateOnPaper(record.due_date), strong: true },
      payment_terms: { label: 'Terms', text: record.payment_terms },
      payment_instructions: { label: 'How to pay', text: branding.payment_instructions },
      thank_you: { label: '', text: branding.thank_you_message, muted: true, speaksForItself: true },
      other_ways_to_pay: { label: '', section: ways.length > 0 ? { type: 'ways', ways } : null },
      terms: { label: 'Terms', text: branding.terms_and_conditions },
    }),
    kind: 'Invoice',
    number: record.invoice_number,
    result: { label: 'Balance Due', value: balance },
    resultNote: dueDate && `Due ${dueDate}`,
    rows: rowsOf(record.items, money, 2),
    totals: [
      ...totalsOf(record),
      { label: 'Total', value: money(toCents(record.total_amount) ?? 0), strong: true },
      ...paymentsOf(record, paidCents, (cents) => money(-cents)),
      ...(depositCents > 0 ? [{ label: 'Deposit due now', value: money(depositCents), strong: true }] : []),
    ],
    acceptance: null,
  };
}

/** What a customer gets for money that came in: the invoice, without anything that asks for more. */
export function receiptPaper(record: InvoiceRecord): DocumentPaper {
  // The blanks come last in the spread so that they win over the company's own texts. The
  // thank-you message stays, as it asks for nothing.
  const branding = { ...defaultBranding, ...record.branding, payment_instructions: '', terms_and_conditions: '' };
  // Emptying these fields makes `invoicePaper` leave out the due note, the deposit row and the
  // payment schedule without knowing about receipts.
  const asked = { due_date: null, payment_terms: null, deposit_due: null, scheduleItems: [], payment_block: null };
  const money = moneyOf(record);
  // Read from the original record, because the copy handed to `invoicePaper` says that nothing was
  // paid.
  const paidCents = toCents(record.amount_paid) ?? 0;
  const openCents = (toCents(record.total_amount) ?? 0) - paidCents;
  // With `amount_paid` at 0 the invoice's totals end at the Total row. The payments are then
  // appended below as positive amounts with their method; otherwise they would appear twice. For
  // 40.00 paid of 105.00 the result is 40.00 and the note says that 65.00 is still open.
  const paper = invoicePaper({ ...record, ...asked, branding, amount_paid: 0 });
  return {
    ...paper,
    kind: 'Receipt',
    status: null,
    totals: [...paper.totals, ...paymentsOf(record, paidCents, money, true)],
    result: { label: 'Amount Paid', value: money(paidCents) },
    resultNote: openCents > 0 ? `Still open: ${money(openCents)}` : 'Paid in full',
  };
}

/**
 * Works like `invoicePaper`, without payments or ways to pay. The estimate's own acceptance terms
 * go before the company's general ones, which also step in when the former are an empty text.
 */
export function estimatePaper(record: EstimateRecord): DocumentPaper {
  const money = moneyOf(record);
  const branding = brandingFor(record.branding ?? null, record.template ?? null);
  return {
    ...commonPaper(record, {
      document_date: { label: 'Date', text: formatDateOnPaper(record.estimate_date) },
      due_date: { label: 'Valid until', text: formatDateOnPaper(record.expiration_date), strong: true },
      terms: { label: 'Terms', text: record.acceptance_terms_text || branding.terms_and_conditions },
    }),
    kind: 'Estimate',
    number: record.estimate_number ?? '',
    result: { label: 'Total', value: money(toCents(record.total_amount) ?? 0) },
    resultNote: '',
    rows: rowsOf(record.items, money, 0),
    totals: totalsOf(record),
    acceptance: acceptanceOf(record),
  };
}

/** What both kinds of paper say alike, and how they look. */
function commonPaper(record: DocumentRecord, own: Cells) {
  const template = record.template ?? null;
  const branding = brandingFor(record.branding ?? null, template);
  const schedule = (record.scheduleItems ?? []).map((item) => scheduleRow(item, moneyOf(record)));
  // Envelope mode overrides the size that the parties' countries would give, so even a company
  // that otherwise prints on A4 gets Letter here.
  const isWindow = isEnvelopeModeOn(branding);
  return {
    ...partiesOf(record, branding),
    ...arrangeCells(record, {
      ...own,
      sales_rep: { label: 'Sales Rep', text: record.sales_rep_name, isExtra: true },
      customer_email: { label: 'E-mail', text: record.customer_email },
      customer_phone: { label: 'Phone', text: record.customer_phone },
      notes: { label: '', text: record.notes, muted: true, speaksForItself: true },
      payment_schedule: { label: '', section: schedule.length > 0 ? { type: 'schedule', rows: schedule } : null },
    }),
    style: getPdfStyleConfig(branding),
    font: isFontFamily(branding.font_family) ? branding.font_family : defaultBranding.font_family!,
    logoPosition: logoPositionOf(template?.style_config.logo_position),
    // The window's measures are those of a folded Letter page.
    size: isWindow ? 'letter' : paperSizeOf(record),
    envelope: isWindow ? getEnvelopeLayoutIn(branding) : null,
    status: branding.show_status === false ? null : statusOf(record.status),
    showsQuantity: showsField(template, 'show_quantity'),
    showsPrice: showsField(template, 'show_unit_price'),
    footer: branding.custom_footer?.trim() ?? '',
    money: moneyOf(record),
  } satisfies Partial<DocumentPaper>;
}

/** Above the total: the lines' sum, each tax by its name, and what was taken off. */
function totalsOf(record: DocumentRecord): Labelled[] {
  const money = moneyOf(record);
  // A discount of zero gets no row; another is stored as a positive amount and printed negated, so
  // 10.00 appears as minus 10.00.
  const discount = toCents(record.discount_amount) ?? 0;
  return [
    { label: 'Subtotal', value: money(toCents(record.subtotal) ?? 0) },
    ...taxesOf(record).map(({ label, cents }) => ({ label, value: money(cents) })),
    ...(discount === 0 ? [] : [{ label: 'Discount', value: money(-discount) }]),
  ];
}

/** Each tax by its name, and its rate while that is what the document was taxed at: codes change afterwards. */
function taxesOf(record: DocumentRecord): { label: string; cents: number }[] {
  // Without a tax amount the document counts as taxed with 0.
  const document = { ...record, tax_amount: record.tax_amount ?? 0 };
  // Lines at zero percent are left out, or else a 5 % line and an untaxed one under the same code
  // would count as two rates, and the rate could not be named.
  const taxed = record.items.map((line) => taxedLine(document, line)).filter(({ percent }) => Number(percent) !== 0);
  return documentTaxes(document, record.items).flatMap(({ taxCodeId, cents }) => {
    const lines = taxed.filter((line) => line.taxCodeId === taxCodeId);
    // Another amount was typed or imported. A cent is what rounding several codes may have left over.
    const isWorkedOut = Math.abs(sumPercentages(lines) - cents) <= 1;
    // Stays empty when the amount doesn't follow from the lines, which switches off the rate in
    // both kinds of label below. `Number` makes 5 and '5.00' the same entry. For 100.00 at 5 % the
    // lines give 500 cents; a tax of 700 is off by 200, so no rate is kept.
    const rates = new Set(isWorkedOut ? lines.map(({ percent }) => Number(percent)) : []);
    // A code that isn't among the record's codes, or a line without one, ends up with no
    // components and takes the plain label at the end.
    const components = record.tax_codes?.find(({ id }) => id === taxCodeId)?.components ?? [];
    // The components' rates are today's, so they may be printed only if they still add up to the
    // one rate that was charged: 4 + 1 matches 5, while 6 doesn't.
    const isCurrent = rates.size === 1 && rates.has(sumRates(components));
    const parts = splitTax(cents, components).map(({ component, cents }) => {
      return { label: isCurrent ? `${component.name} ${percentText(component.rate)}` : component.name, cents };
    });
    // No row is written for a tax of zero that has no components to name.
    if (parts.length > 0 || cents === 0) return parts;
    return [{ label: rates.size === 1 ? `Sales tax ${percentText([...rates][0])}` : 'Sales tax', cents }];
  });
}

/** Each payment by its day, while they are few and make up what the invoice counts as paid. */
function paymentsOf(
  { payments = [] }: InvoiceRecord,
  paidCents: number,
  show: DocumentPaper['money'],
  namesMethod = false,
): Labelled[] {
  // Nothing paid means no row at all, even if payments are listed.
  if (paidCents === 0) return [];
  const known = payments.reduce((sum, { amount }) => sum + (toCents(amount) ?? 0), 0);
  // The rows must add up to the paid amount that the balance was worked out with. If 50.00 counts
  // as paid but the listed payments make 30.00, or there are none, one row shows 50.00. `show`
  // decides about the sign: invoices pass one that negates, receipts the plain one.
  if (known !== paidCents || payments.length > listedPayments) return [{ label: 'Paid', value: show(paidCents) }];
  return payments.map(({ payment_date: date, payment_method: method, amount }) => ({
    label: `Paid ${formatDateOnPaper(date)}${namesMethod && method ? ` · ${capitalizeFirst(method)}` : ''}`,
    value: show(toCents(amount) ?? 0),
  }));
}

/**
 * The due column takes the date first, then the condition in words, then a dash, so that it is not
 * left blank.
 */
function scheduleRow(item: ScheduleItem, money: (cents: number) => string): ScheduleRow {
  return {
    label: item.label,
    amount: money(toCents(item.amount) ?? 0),
    due: formatDateOnPaper(item.due_date) || item.due_condition || '—',
    isPaid: item.status === 'paid',
  };
}

/**
 * An estimate that nobody has accepted yet still gets an object, with an empty date and no
 * signature; only a rejected one gets null.
 */
function acceptanceOf(record: EstimateRecord): Acceptance | null {
  if (record.status === 'rejected') return null;
  const { signature_type: type, signature_data: data } = record;
  // Only a complete base64 data URL of a PNG or JPEG counts as a picture, whatever the signature
  // type says. Anything else is shown as text if it was typed, and otherwise dropped. Missing data
  // becomes the empty text, which can't match, so `data` is present wherever `isImage` is true.
  const isImage = /^data:image\/(png|jpeg);base64,[\w+/=]+$/.test(data ?? '');
  return {
    name: present([record.accepted_by_name, record.accepted_by_title]).join(', '),
    date: record.accepted_at ? new Date(record.accepted_at).toLocaleDateString('en-US', { dateStyle: 'medium' }) : '',
    signature: isImage ? { image: data! } : type === 'typed' && data ? { text: data } : null,
  };
}

function statusOf(status: string | null | undefined): DocumentPaper['status'] {
  if (!status) return null;
  // 'PAID' and 'paid' both become 'Paid'; the test for done ignores case as well.
  const text = status[0]!.toUpperCase() + status.slice(1).toLowerCase();
  return { text, isDone: ['paid', 'accepted'].includes(status.toLowerCase()) };
}

/**
 * Binds the currency once, so that callers pass around a function that needs nothing but cents.
 */
function moneyOf({ currency }: Pick<DocumentRecord, 'currency'>): (cents: number) => string {
  return (cents) => formatCents(cents, currency);
}

/**
 * An unknown or missing position falls back to the left.
 */
function logoPositionOf(position: string | null | undefined): DocumentPaper['logoPosition'] {
  return position === 'center' || position === 'right' ? position : 'left';
}
