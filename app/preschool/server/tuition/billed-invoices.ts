// What the invoices of a month say that was billed already. Their lines are known by what they say, so that whoever corrects an
// invoice by hand is understood.
import { formatMoney, sumCents } from '../../../frame/common/money.ts';
import { query } from '../../../frame/server/database.ts';
import type { PlannedInvoice } from '../../common/preschool.ts';

export interface BilledInvoice {
  kind: PlannedInvoice['kind'];
  customer_id: number;
  customer_name: string;
  invoice_number: string;
  items: { description: string; amount: number }[];
}

/** By kind and customer: 'family 12'. */
export type BilledInvoices = ReadonlyMap<string, BilledInvoice>;

export async function readBilled(companyId: number, firstDay: string): Promise<BilledInvoices> {
  const { rows } = await query<BilledInvoice>(
    `SELECT kind, billed_customer_id AS customer_id, customer_name, invoice_number, COALESCE((
         SELECT json_agg(json_build_object('description', description, 'amount', amount))
         FROM invoice_items WHERE invoice_id = invoice.id
       ), '[]') AS items
     FROM ps_billed_invoices billed JOIN invoices invoice ON invoice.id = invoice_id
       JOIN customers customer ON customer.id = billed_customer_id
     WHERE billed.company_id = $1 AND billed_month = $2`,
    [companyId, firstDay],
  );
  return new Map(rows.map((invoice) => [`${invoice.kind} ${invoice.customer_id}`, invoice]));
}

/**
 * Whoever joins after the month was billed is on no invoice, and no later run makes up for it. Nor for a subsidy that was raised
 * before its family is billed: the agency's part has left the family's invoice by then.
 */
export function findForgotten(
  {
    customer_name,
    kind,
    lines,
  }: Pick<PlannedInvoice, 'customer_name' | 'kind'> & { lines: readonly { description: string; cents: number }[] },
  billed: BilledInvoice | undefined,
  label: string,
): string | null {
  if (!billed) return null;
  const missing = lines.flatMap(({ description, cents }) => {
    const items = billed.items.filter((item) => item.description === description);
    if (items.length === 0) return [{ description, cents }];
    const rest = kind === 'subsidy' ? cents - sumCents(items.map(({ amount }) => amount)) : 0;
    return rest > 0 ? [{ description, cents: rest }] : [];
  });
  if (!missing.some(({ cents }) => cents > 0)) return null;
  const listed = missing.map(({ description, cents }) => `${description} (${formatMoney(cents)})`).join(', ');
  return `${customer_name} was billed for ${label} already, without ${listed}. Add this to invoice ${billed.invoice_number}.`;
}

/** The agency that was billed by this line, for a child which may have another one by now. */
export const findAsked = (line: string, billed: BilledInvoices): BilledInvoice | undefined =>
  billed
    .values()
    .find(({ kind, items }) => kind === 'subsidy' && items.some(({ description }) => description === line));

/** What agencies were billed beyond their part, which the families pay since a subsidy was lowered. */
export function findSurplus(subsidies: ReadonlyMap<string, number>, billed: BilledInvoices): string[] {
  return [...billed.values()].flatMap(({ kind, customer_name, invoice_number, items }) =>
    (kind === 'subsidy' ? [...Map.groupBy(items, ({ description }) => description)] : []).flatMap(([line, lines]) => {
      const asked = sumCents(lines.map(({ amount }) => amount));
      const part = subsidies.get(line) ?? asked;
      if (asked <= part) return [];
      return `${customer_name} was billed ${formatMoney(asked)} as "${line}", but its part is ${formatMoney(part)}. Take ${formatMoney(asked - part)} off invoice ${invoice_number}.`;
    }),
  );
}

/** What the family's invoice has taken off a child's tuition for an agency, or null where that tuition isn't on it. */
export function findTakenOff(tuitionLine: string, firstName: string, family: BilledInvoice | undefined): number | null {
  if (!family?.items.some(({ description }) => description === tuitionLine)) return null;
  // Agencies may be called otherwise by now.
  const isTakenOff = ({ description }: { description: string }) =>
    description.startsWith('Paid by ') && description.endsWith(` — ${firstName}`);
  return -sumCents(family.items.filter(isTakenOff).map(({ amount }) => amount));
}
