// What Jobber's records say, in the words of these books. Nobody else knows the names of its fields (GraphQL schema 2025-04-16).
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import type { Contact } from '../contacts/decision.ts';
import type { Fields } from '../runtime/connector.ts';
import { centsOf, listOf } from '../shops/sale-lines.ts';

/** Payouts come in cents, everything else in decimal amounts of which only the cents are kept. */
const payoutCents = (value: unknown): number => Math.round(Number(value) || 0);
const paymentCents = centsOf;

/** The day as it was sent: Jobber writes it in the zone of the business. */
const dayOf = (value: unknown): string | null => readText(value)?.slice(0, 10) ?? null;

const idOf = (value: unknown): string | null => readText(fieldsOf(value).id);
const nodeIds = (connection: unknown): string[] =>
  listOf(fieldsOf(connection).nodes).flatMap((node) => readText(node.id) ?? []);

export interface JobberPayout {
  id: string;
  number: string | null;
  status: string;
  currency: string | null;
  date: string | null;
  gross: number;
  fees: number;
  net: number;
}

export function normalizePayout(payout: Fields | null): JobberPayout | null {
  const id = readText(payout?.id);
  if (!payout || !id) return null;
  return {
    id,
    number: readText(payout.identifier),
    status: String(payout.status ?? '').toLowerCase(),
    currency: readText(payout.currency),
    // On that day the money is in the bank; the other is when the payout was opened.
    date: dayOf(payout.arrivalDate) ?? dayOf(payout.created),
    gross: payoutCents(payout.grossAmount),
    fees: payoutCents(payout.feeAmount),
    net: payoutCents(payout.netAmount),
  };
}

export interface Allocation {
  kind: 'invoice' | 'quote';
  amount: number;
  invoice_external_id: string | null;
}

/** What payments and refunds have in common. */
interface Movement {
  id: string;
  date: string | null;
  /** Null where the record doesn't say which way its money went. */
  settles_via_jobber_payments: boolean | null;
  method: string | null;
  allocations: Allocation[];
  invoice_id: string | null;
  invoice_number: string | null;
  client_id: string | null;
}

export interface JobberPayment extends Movement {
  kind: 'payment' | 'refund';
  amount: number;
}

export interface JobberRefund extends Movement {
  /** Above 0, whichever sign it came with. */
  amount: number;
  tip: number;
  surcharge: number;
}

export function normalizePayment(record: Fields | null): JobberPayment | null {
  const movement = record && readMovement(record);
  if (!movement) return null;
  return { ...movement, kind: isRefundRecord(record) ? 'refund' : 'payment', amount: paymentCents(record.amount) };
}

export function normalizeRefundRecord(record: Fields | null): JobberRefund | null {
  const movement = record && readMovement(record);
  if (!movement) return null;
  const [amount, tip, surcharge] = [record.amount, record.tipAmount, record.surchargeAmount].map((value) =>
    Math.abs(paymentCents(value)),
  );
  return {
    ...movement,
    amount: amount!,
    tip: tip!,
    surcharge: surcharge! + Math.abs(paymentCents(record.surchargeTaxAmount)),
  };
}

function readMovement(record: Fields): Movement | null {
  const id = readText(record.id);
  if (!id) return null;
  const allocations = normalizeAllocations(record);
  const invoices = allocations.filter((allocation) => allocation.kind === 'invoice');
  const invoice_id = idOf(record.invoice) ?? (invoices.length === 1 ? invoices[0]!.invoice_external_id : null);
  const known = [record.invoice, ...allocationsOf(record).map((each) => each.invoice)].map(fieldsOf);
  return {
    id,
    date: dayOf(record.entryDate),
    settles_via_jobber_payments: settlesViaJobberPayments(record),
    method: readText(record.paymentType),
    allocations,
    invoice_id,
    invoice_number: readText(known.find((invoice) => invoice.id === invoice_id)?.invoiceNumber),
    client_id: paymentClientId(record),
  };
}

/** Jobber has no notice of refunds: they come as payments of a type of their own. */
export function isRefundRecord({ __typename, adjustmentType }: Fields): boolean {
  const type = readText(__typename);
  return type ? /RefundPaymentRecord$/.test(type) : adjustmentType === 'REFUND';
}

/** The concrete type decides: a card that was taken at the merchant's own terminal never went through Jobber. */
export function settlesViaJobberPayments({ __typename, paymentType }: Fields): boolean | null {
  const type = readText(__typename);
  if (type) return type.startsWith('JobberPayments');
  const method = readText(paymentType);
  return method === null ? null : ['JOBBER_PAYMENTS', 'ACH_BANK_PAYMENT'].includes(method);
}

const allocationsOf = (record: Fields): Fields[] => listOf(record.allocations?.nodes ?? record.allocations);

export function normalizeAllocations(record: Fields): Allocation[] {
  return allocationsOf(record).map((allocation) => {
    const invoice_external_id = idOf(allocation.invoice);
    const isForQuote = !invoice_external_id && idOf(allocation.quote) !== null;
    return { kind: isForQuote ? 'quote' : 'invoice', amount: paymentCents(allocation.amount), invoice_external_id };
  });
}

function paymentClientId(record: Fields): string | null {
  const owners = [
    record,
    record.invoice,
    record.quote,
    ...allocationsOf(record).flatMap((each) => [each.invoice, each.quote]),
  ];
  return owners.map((owner) => idOf(fieldsOf(owner).client)).find((id) => id !== null) ?? null;
}

export interface JobberInvoice {
  id: string;
  number: string | null;
  status: string | null;
  date: string | null;
  subtotal: number;
  tax: number;
  discount: number;
  tip: number;
  total: number;
  job_ids: string[];
  /** Only when the whole invoice is for one job: crediting it to one of several would misstate the profit of each. */
  job_id: string | null;
  client_id: string | null;
}

export function normalizeInvoice(invoice: Fields | null): JobberInvoice | null {
  const id = readText(invoice?.id);
  if (!invoice || !id) return null;
  const amounts = fieldsOf(invoice.amounts);
  const job_ids = nodeIds(invoice.jobs);
  return {
    id,
    number: readText(invoice.invoiceNumber),
    status: readText(invoice.invoiceStatus)?.toLowerCase() ?? null,
    date: dayOf(invoice.issuedDate),
    subtotal: paymentCents(amounts.subtotal),
    tax: paymentCents(amounts.taxAmount),
    discount: paymentCents(amounts.discountAmount),
    tip: paymentCents(amounts.tipsTotal),
    total: paymentCents(amounts.total),
    job_ids,
    job_id: job_ids.length === 1 ? job_ids[0]! : null,
    client_id: idOf(invoice.client),
  };
}

/** What people call the job: "#7 Gutter repair". */
export function normalizeJob(job: Fields | null): { id: string; label: string | null } | null {
  const id = readText(job?.id);
  if (!job || !id) return null;
  const number = readText(job.jobNumber);
  return { id, label: [number && `#${number}`, readText(job.title)].filter(Boolean).join(' ') || null };
}

export function normalizeClient(client: Fields | null): Contact | null {
  const id = readText(client?.id);
  if (!client || !id) return null;
  const [company_name, first_name, last_name] = [client.companyName, client.firstName, client.lastName].map(readText);
  const address = fieldsOf(client.billingAddress);
  return {
    id,
    name: readText(client.name) ?? company_name ?? ([first_name, last_name].filter(Boolean).join(' ') || null),
    company_name: company_name!,
    first_name: first_name!,
    last_name: last_name!,
    emails: eachOnce([client.email, ...listOf(client.emails).map((email) => email.address)]),
    phones: eachOnce([client.phone, ...listOf(client.phones).map((phone) => phone.number)]),
    address: {
      street: readText(address.street) ?? readText(address.street1),
      city: readText(address.city),
      state: readText(address.province),
      postcode: readText(address.postalCode),
      country: readText(address.country),
    },
  };
}

const eachOnce = (values: readonly unknown[]): string[] => [
  ...new Set(values.flatMap((value) => readText(value) ?? [])),
];
