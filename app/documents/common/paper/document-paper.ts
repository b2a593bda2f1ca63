// What stands on the paper of an invoice or estimate, text by text. The PDF and the page that browsers print draw nothing
// else, so that both show the same figures in the same look.
import { formatDateOnPaper } from '../../../frame/common/dates.ts';
import { toCents } from '../../../frame/common/money.ts';
import { splitTax } from '../../../tax/common/tax-split.ts';
import { formatCents } from '../currency-symbols.ts';
import { documentTaxes } from '../taxes.ts';
import { defaultBranding, getPdfStyleConfig, isFontFamily, type PdfStyle } from './branding.ts';
import type { DocumentRecord, EstimateRecord, InvoiceRecord, ScheduleItem } from './document-record.ts';
import { type EnvelopeLayout, getEnvelopeLayoutIn, isEnvelopeModeOn } from './envelope.ts';
import { type PaperRow, percentText, rowsOf } from './paper-rows.ts';
import { type WayToPay, waysToPay } from './payment-block.ts';
import {
  brandingFor,
  cellsOfRegion,
  fieldsOfTemplate,
  type Region,
  type StandardCellKey,
  showsField,
} from './templates.ts';

export interface Labelled {
  label: string;
  value: string;
  strong?: boolean;
}

export interface Note {
  title?: string;
  text: string;
  muted?: boolean;
}

export type EndSection =
  { type: 'schedule'; rows: ScheduleRow[] } | { type: 'ways'; ways: WayToPay[] } | { type: 'text'; text: string };

export interface ScheduleRow {
  label: string;
  amount: string;
  due: string;
  isPaid: boolean;
}

export interface Acceptance {
  name: string;
  date: string;
  /** A picture as a data URL, or the name as it was typed. */
  signature: { image: string } | { text: string } | null;
}

export interface DocumentPaper {
  style: PdfStyle;
  /** What pages are set in; PDFs always take Helvetica. */
  font: string;
  logoPosition: 'left' | 'center' | 'right';
  size: 'letter' | 'a4';
  /** Null where the address needs no window. */
  envelope: EnvelopeLayout | null;
  kind: 'Invoice' | 'Estimate';
  number: string;
  status: { text: string; isDone: boolean } | null;
  firm: string;
  firmLines: string[];
  customer: string;
  customerLines: string[];
  facts: Labelled[];
  /** What the paper is about: the balance due of an invoice, the total of an estimate. */
  result: Labelled;
  /** Under the result below the lines. */
  resultNote: string;
  showsQuantity: boolean;
  showsPrice: boolean;
  rows: PaperRow[];
  totals: Labelled[];
  notes: Note[];
  end: EndSection[];
  acceptance: Acceptance | null;
  footer: string;
  /** An amount in the document's currency. */
  money(cents: number): string;
}

/** A text that a template can put anywhere, or a section that always follows the totals. */
interface Cell {
  label: string;
  text?: string | null | undefined;
  section?: EndSection | null;
  strong?: boolean;
  muted?: boolean;
  /** It needs no label where it has a line of its own. */
  speaksForItself?: boolean;
}

/** By the keys of templates. Cells without a value are passed over. */
type Cells = Partial<Record<StandardCellKey, Cell>> & Record<`cf_${string}`, Cell>;

const listedPayments = 6;
/** Where Letter is what printers hold; a company that names no country is in one of them. */
const letterCountries =
  /^(|us|usa|u\.s\.a?\.?|united states( of america)?|ca|canada|mx|m[eé]xico|pr|puerto rico|ph|philippines|co|colombia|cl|chile|ve|venezuela)$/i;

export function invoicePaper(record: InvoiceRecord): DocumentPaper {
  const money = moneyOf(record);
  const paidCents = toCents(record.amount_paid) ?? 0;
  const balance = money((toCents(record.total_amount) ?? 0) - paidCents);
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
      ...paymentsOf(record, paidCents),
    ],
    acceptance: null,
  };
}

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

/** What both kinds of paper say alike, the look and the cells of the template among it. */
function commonPaper(record: DocumentRecord, own: Cells) {
  const template = record.template ?? null;
  const branding = brandingFor(record.branding ?? null, template);
  const fields = record.template_fields ?? [];
  const schedule = (record.scheduleItems ?? []).map((item) => scheduleRow(item, moneyOf(record)));
  const cells: Cells = {
    ...own,
    sales_rep: { label: 'Sales Rep', text: record.sales_rep_name },
    customer_email: { label: 'E-mail', text: record.customer_email },
    customer_phone: { label: 'Phone', text: record.customer_phone },
    notes: { label: '', text: record.notes, muted: true, speaksForItself: true },
    payment_schedule: { label: '', section: schedule.length > 0 ? { type: 'schedule', rows: schedule } : null },
  };
  for (const { field_key: key, field_label: label } of fields)
    cells[`cf_${key}`] = { label, text: customText(record.custom_fields?.[key]) };
  const cellsAt = (region: Region) =>
    cellsOfRegion(template, region, fields).flatMap((key) => cells[key as keyof Cells] ?? []);
  const ofLines = fieldsOfTemplate(template, fields).filter((field) => field.field_scope === 'line');
  const beforeEnd = [...cellsAt('facts'), ...cellsAt('notes')];
  const isWindow = isEnvelopeModeOn(branding);
  return {
    style: getPdfStyleConfig(branding),
    font: isFontFamily(branding.font_family) ? branding.font_family : defaultBranding.font_family!,
    logoPosition: logoPositionOf(template?.style_config.logo_position),
    // The window's measures are those of a folded Letter page.
    size:
      isWindow || letterCountries.test(record.company_country?.trim() ?? '') ? ('letter' as const) : ('a4' as const),
    envelope: isWindow ? getEnvelopeLayoutIn(branding) : null,
    status: branding.show_status === false ? null : statusOf(record.status),
    firm: record.company_name,
    firmLines: present([
      record.company_address,
      cityLine(record.company_city, record.company_state, record.company_zip),
      branding.show_company_phone !== false && record.company_phone,
      branding.show_company_email !== false && record.company_email,
      record.company_website,
      branding.show_tax_id === true && record.company_tax_id && `Tax ID: ${record.company_tax_id}`,
    ]),
    customer: record.customer_name || 'Customer',
    customerLines: present([
      record.customer_company !== record.customer_name && record.customer_company,
      record.billing_address,
      present([cityLine(record.billing_city, record.billing_state, record.billing_zip), foreignCountry(record)]).join(
        ', ',
      ),
    ]),
    facts: cellsAt('facts').flatMap(factOf),
    showsQuantity: showsField(template, 'show_quantity'),
    showsPrice: showsField(template, 'show_unit_price'),
    notes: [...ofLines.map((field) => cells[`cf_${field.field_key}`]!), ...cellsAt('notes')].flatMap(noteOf),
    end: [...beforeEnd.flatMap(({ section }) => section ?? []), ...cellsAt('end').flatMap(endOf)],
    footer: branding.custom_footer?.trim() ?? '',
    money: moneyOf(record),
  };
}

/** Above the total: the lines' sum, each tax by its name, and what was taken off. */
function totalsOf(record: DocumentRecord): Labelled[] {
  const money = moneyOf(record);
  const discount = toCents(record.discount_amount) ?? 0;
  return [
    { label: 'Subtotal', value: money(toCents(record.subtotal) ?? 0) },
    ...taxesOf(record).map(({ label, cents }) => ({ label, value: money(cents) })),
    ...(discount === 0 ? [] : [{ label: 'Discount', value: money(-discount) }]),
  ];
}

function taxesOf(record: DocumentRecord): { label: string; cents: number }[] {
  const document = { ...record, tax_amount: record.tax_amount ?? 0 };
  const rates = new Set(record.items.map((line) => Number(line.tax_rate ?? record.tax_rate ?? 0)).filter(Boolean));
  const onlyRate = rates.size === 1 ? [...rates][0]! : null;
  return documentTaxes(document, record.items).flatMap(({ taxCodeId, cents }) => {
    const code = record.tax_codes?.find(({ id }) => id === taxCodeId);
    const parts = splitTax(cents, code?.components ?? []);
    if (parts.length > 0)
      return parts.map((part) => ({
        label: `${part.component.name} ${percentText(part.component.rate)}`,
        cents: part.cents,
      }));
    return cents === 0 ? [] : [{ label: onlyRate ? `Sales tax ${percentText(onlyRate)}` : 'Sales tax', cents }];
  });
}

/** Each payment by its day, while they are few and make up what the invoice counts as paid. */
function paymentsOf({ payments = [], ...record }: InvoiceRecord, paidCents: number): Labelled[] {
  if (paidCents === 0) return [];
  const money = moneyOf(record);
  const known = payments.reduce((sum, { amount }) => sum + (toCents(amount) ?? 0), 0);
  if (known !== paidCents || payments.length > listedPayments) return [{ label: 'Paid', value: money(-paidCents) }];
  return payments.map(({ payment_date: date, amount }) => ({
    label: `Paid ${formatDateOnPaper(date)}`,
    value: money(-(toCents(amount) ?? 0)),
  }));
}

function scheduleRow(item: ScheduleItem, money: (cents: number) => string): ScheduleRow {
  return {
    label: item.label,
    amount: money(toCents(item.amount) ?? 0),
    due: formatDateOnPaper(item.due_date) || item.due_condition || '—',
    isPaid: item.status === 'paid',
  };
}

function acceptanceOf(record: EstimateRecord): Acceptance | null {
  if (record.status === 'rejected') return null;
  const { signature_type: type, signature_data: data } = record;
  const isImage = /^data:image\/(png|jpeg);base64,[\w+/=]+$/.test(data ?? '');
  return {
    name: present([record.accepted_by_name, record.accepted_by_title]).join(', '),
    date: record.accepted_at ? new Date(record.accepted_at).toLocaleDateString('en-US', { dateStyle: 'medium' }) : '',
    signature: isImage ? { image: data! } : type === 'typed' && data ? { text: data } : null,
  };
}

function statusOf(status: string | null | undefined): DocumentPaper['status'] {
  if (!status) return null;
  const text = status[0]!.toUpperCase() + status.slice(1).toLowerCase();
  return { text, isDone: ['paid', 'accepted'].includes(status.toLowerCase()) };
}

function moneyOf({ currency }: Pick<DocumentRecord, 'currency'>): (cents: number) => string {
  return (cents) => formatCents(cents, currency);
}

function cityLine(city?: string | null, state?: string | null, zip?: string | null): string {
  return present([city, present([state, zip]).join(' ')]).join(', ');
}

function foreignCountry(record: DocumentRecord): string | null {
  const [theirs, ours] = [record.billing_country, record.company_country].map((country) => country?.trim() ?? '');
  const isAtHome = letterCountries.test(theirs!) && !ours;
  return theirs && !isAtHome && theirs.toLowerCase() !== ours!.toLowerCase() ? theirs : null;
}

function customText(value: unknown): string {
  if (typeof value === 'boolean') return value ? 'Yes' : '';
  return typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';
}

function logoPositionOf(position: string | null | undefined): DocumentPaper['logoPosition'] {
  return position === 'center' || position === 'right' ? position : 'left';
}

function factOf({ label, text, strong = false }: Cell): Labelled[] {
  return text?.trim() ? [{ label, value: text.trim(), strong }] : [];
}

function noteOf({ label, text, muted, speaksForItself }: Cell): Note[] {
  return text?.trim() ? [{ text: text.trim(), muted, title: speaksForItself ? undefined : label }] : [];
}

function endOf({ label, text, section, speaksForItself }: Cell): EndSection[] {
  if (section) return [section];
  return text?.trim() ? [{ type: 'text', text: speaksForItself ? text.trim() : `${label}: ${text.trim()}` }] : [];
}

function present(values: readonly (string | null | undefined | false)[]): string[] {
  return values.filter((value): value is string => typeof value === 'string' && value.trim() !== '');
}
