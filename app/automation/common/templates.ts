// Memorized transactions: templates from which the same invoice, bill or journal entry is made again and again.
import { readText } from '../../frame/common/body-columns.ts';
import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';

export const frequencyNames = {
  daily: 'Daily',
  weekly: 'Weekly',
  'bi-weekly': 'Bi-Weekly',
  monthly: 'Monthly',
  quarterly: 'Quarterly',
  'semi-annually': 'Semi-Annually',
  annually: 'Annually',
  manual: 'Manual only',
} as const;

export type Frequency = keyof typeof frequencyNames;

export const isFrequency = (value: unknown): value is Frequency =>
  typeof value === 'string' && Object.hasOwn(frequencyNames, value);

/** `transaction` is any entry memorized as it was posted, checks and deposits among them; `journal_entry` was typed as one. */
export const templateKinds = ['invoice', 'bill', 'transaction', 'journal_entry'] as const;

export type TemplateKind = (typeof templateKinds)[number];

/** The document's content. Keys that nobody here knows pass through. */
export interface TemplateData {
  /** The date of the next document. Older templates lack it: theirs follows from `next_date`. */
  original_invoice_date?: string;
  entity_id?: number | null;
  /** Days from the document's date to its due date. */
  due_date_offset?: number | string | null;
  /** The older form: a date that stays the same, or a number of days. */
  due_date?: number | string | null;
  /** Of invoices and bills. `line_items` is the short form, with a text and an amount each. */
  items?: TemplateLine[];
  line_items?: TemplateLine[];
  subtotal?: number | string | null;
  tax_rate?: number | string | null;
  tax_amount?: number | string | null;
  discount_amount?: number | string | null;
  total_amount?: number | string | null;
  currency_code?: string | null;
  /** Of journal entries. */
  original_type?: string | null;
  description?: string | null;
  reference?: string | null;
  payee_address?: string | null;
  entries?: TemplateEntryLine[];
  [key: string]: unknown;
}

/** Entries of these types belong to documents, and would be taken for lost ones. */
const documentTypes = new Set(['invoice', 'invoice payment', 'sales receipt', 'credit memo', 'bill', 'vendor credit']);

/** Of the entry that a template makes. */
export function entryTypeOf({ original_type }: TemplateData): string {
  const type = readText(original_type) ?? 'General Journal';
  return documentTypes.has(type.toLowerCase()) ? 'General Journal' : type;
}

/** No two checks share a number. "EFT" is none, and stays. */
export function withoutCheckNumber(data: TemplateData): TemplateData {
  const number = readText(data.reference);
  if (!number) return { ...data, reference: null };
  if (!/\d/.test(number)) return data;
  const renamed = (text: unknown) => readText(text)?.replaceAll(`Check #${number}`, 'Check');
  return {
    ...data,
    reference: null,
    description: renamed(data.description),
    entries: data.entries?.map((line) => ({ ...line, memo: renamed(line.memo) })),
  };
}

export interface TemplateLine {
  description?: string | null;
  quantity?: number | string | null;
  unit_price?: number | string | null;
  amount?: number | string | null;
  product_id?: number | null;
  account_id?: number | null;
  [key: string]: unknown;
}

export interface TemplateEntryLine {
  account_id: number;
  debit: number | string | null;
  credit: number | string | null;
  memo?: string | null;
  entity_type?: string | null;
  entity_id?: number | null;
  entity_name?: string | null;
  class_id?: number | null;
  location_id?: number | null;
}

/** A template as the server answers it. */
export interface MemorizedTransaction {
  id: number;
  company_id: number;
  transaction_type: TemplateKind;
  template_name: string;
  entity_type: 'customer' | 'vendor' | 'none';
  entity_id: number;
  /** Of the customer or vendor. */
  entity_name: string | null;
  /** One of `frequencyNames`; older books may hold others, which list but never step. */
  frequency: string;
  days_in_advance: number;
  /** From this day on the next document is due to be made; it is dated `days_in_advance` days later. */
  next_date: string;
  end_date: string | null;
  last_created_date: string | null;
  template_data: TemplateData;
  is_active: boolean;
  auto_create: boolean;
  status: 'active' | 'ended';
  /** Why the last run could not create the next document; null when nothing is wrong. */
  last_failure: string | null;
  /** Set while the template waits for the user to say whether missed documents are made or skipped. */
  missed: MissedDocuments | null;
  created_at: string;
  updated_at: string;
  created_by: number | null;
}

export interface MissedDocuments {
  /** Counted up to `mostMissed`. */
  count: number;
  /** The dates of the first and the last of them. */
  first: string;
  last: string;
}

export interface ListedTemplate extends MemorizedTransaction {
  sort_order: number;
  /** How many documents were made from it, as digits. */
  instances_created: string;
  calculated_dates: { invoice_date: string; due_date: string; processing_date: string };
}

/** The body of POST and PUT /api/memorized-transactions. PUT takes a whole template as it was read, with a few changes. */
export interface TemplateBody {
  transaction_type: TemplateKind;
  template_name: string;
  entity_type: MemorizedTransaction['entity_type'];
  entity_id: number | null;
  frequency: string;
  days_in_advance: number;
  /** The date of the next document. */
  start_date: string;
  end_date: string | null;
  template_data: TemplateData;
  auto_create: boolean;
  /** Only of new ones: the template that this one takes the place of. */
  replace_id?: number;
}

/** A document that came from a template. */
export interface CreatedDocument {
  type: 'invoice' | 'bill' | 'transaction';
  id: number;
  /** Its number, or an entry's reference. */
  number: string | null;
  date: string;
}

/** The answer of POST /api/memorized-transactions/:id/create-now. */
export interface CreatedNow {
  transaction_type: TemplateKind;
  id: number;
  document: CreatedDocument;
  next_date: string;
  reopenedYears: ReopenedYear[];
}

/** The answer of POST /api/memorized-transactions/process-now. */
export interface ProcessedNow {
  message: string;
  note: string;
  /** Templates of the caller's company that stay where they are. */
  failed: { id: number; template_name: string; reason: string }[];
}

/** The answer of POST /api/memorized-transactions/:id/missed, whose body is `{ action: 'create' | 'skip' }`. */
export interface CaughtUp {
  created: number;
  next_date: string;
  reopenedYears: ReopenedYear[];
}
