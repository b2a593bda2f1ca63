// What one month of care comes to: an invoice for each family, less what agencies pay, and one for each agency.
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { formatMoney, sumCents, sumPercentages, toCents } from '../../../frame/common/money.ts';
import { query } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { ChargeType, PlannedInvoice } from '../../common/preschool.ts';
import { getPsSettings } from '../records/settings.ts';

/** The income accounts of preschools, as `ensurePsAccounts` answers their ids. */
export type PsAccount = 'tuition' | 'discounts' | 'subsidy' | 'fees' | 'registration';

export interface PlannedLine {
  description: string;
  cents: number;
  account: PsAccount;
}

export interface MonthInvoice
  extends Pick<PlannedInvoice, 'customer_id' | 'customer_name' | 'kind' | 'already_billed'> {
  lines: PlannedLine[];
  chargeIds: number[];
  totalCents: number;
}

export interface MonthPlan {
  firstDay: string;
  label: string;
  dueDay: number;
  invoices: MonthInvoice[];
  warnings: string[];
}

interface BilledChild {
  id: number;
  name: string;
  first_name: string;
  family_id: number;
  family_name: string;
  rate: string | null;
  agency_id: number | null;
  agency_name: string | null;
  subsidy: string;
}

interface WaitingCharge {
  id: number;
  family_id: number;
  family_name: string;
  charge_type: ChargeType;
  description: string;
  amount: string;
}

export async function planMonth(companyId: number, month: unknown): Promise<MonthPlan> {
  if (typeof month !== 'string' || !/^\d{4}-(0[1-9]|1[0-2])$/.test(month))
    throw badRequest('Choose the month to bill, such as 2027-02');
  const firstDay = `${month}-01`;
  const lastDay = addDays(addMonths(firstDay, 1), -1);
  const [settings, children, charges, billed] = await Promise.all([
    getPsSettings(companyId),
    readChildren(companyId, firstDay, lastDay),
    readCharges(companyId, lastDay),
    readBilled(companyId, firstDay),
  ]);
  const label = new Date(`${firstDay}T12:00`).toLocaleDateString('en-US', { month: 'long', year: 'numeric' });
  const invoices = new Map<string, MonthInvoice>();
  const invoiceOf = (kind: MonthInvoice['kind'], customer_id: number, customer_name: string) => {
    const key = `${kind} ${customer_id}`;
    const planned = invoices.get(key) ?? {
      ...{ customer_id, customer_name, kind, already_billed: billed.has(key) },
      ...{ lines: [], chargeIds: [], totalCents: 0 },
    };
    invoices.set(key, planned);
    return planned;
  };
  const warnings: string[] = [];
  const families = Map.groupBy(children, (child) => child.family_id);
  for (const siblings of families.values())
    billFamily(siblings, settings.sibling_discount_percent, label, invoiceOf, warnings);
  for (const [key, invoice] of invoices) {
    const warning = findForgotten(invoice, billed.get(key), label);
    if (warning) warnings.push(warning);
  }
  for (const charge of charges) {
    const invoice = invoiceOf('family', charge.family_id, charge.family_name);
    const account = charge.charge_type === 'registration' ? 'registration' : 'fees';
    invoice.lines.push({ description: charge.description, cents: toCents(charge.amount)!, account });
    invoice.chargeIds.push(charge.id);
  }
  for (const invoice of invoices.values())
    invoice.totalCents = invoice.lines.reduce((sum, { cents }) => sum + cents, 0);
  const inOrder = [...invoices.values()].toSorted(
    (one, other) => one.kind.localeCompare(other.kind) || one.customer_name.localeCompare(other.customer_name),
  );
  return { firstDay, label, dueDay: settings.invoice_due_day, invoices: inOrder, warnings };
}

interface BilledInvoice {
  invoice_number: string;
  items: { description: string; amount: number }[] | null;
}

/** By kind and customer. */
async function readBilled(companyId: number, firstDay: string): Promise<Map<string, BilledInvoice>> {
  const { rows } = await query<BilledInvoice & { key: string }>(
    `SELECT kind || ' ' || billed_customer_id AS key, invoice_number,
       (SELECT json_agg(json_build_object('description', description, 'amount', amount))
        FROM invoice_items WHERE invoice_id = invoice.id) AS items
     FROM ps_billed_invoices billed JOIN invoices invoice ON invoice.id = invoice_id
     WHERE billed.company_id = $1 AND billed_month = $2`,
    [companyId, firstDay],
  );
  return new Map(rows.map(({ key, ...invoice }) => [key, invoice]));
}

/**
 * Whoever joins after the month was billed is on no invoice, and no later run makes up for it. Nor for a subsidy that was raised
 * before its family is billed: the agency's part has left the family's invoice by then.
 */
function findForgotten(
  { customer_name, kind, lines }: MonthInvoice,
  billed: BilledInvoice | undefined,
  label: string,
): string | null {
  if (!billed) return null;
  const missing = lines.flatMap(({ description, cents }) => {
    const items = (billed.items ?? []).filter((item) => item.description === description);
    if (items.length === 0) return [{ description, cents }];
    const rest = kind === 'subsidy' ? cents - sumCents(items.map(({ amount }) => amount)) : 0;
    return rest > 0 ? [{ description, cents: rest }] : [];
  });
  if (!missing.some(({ cents }) => cents > 0)) return null;
  const listed = missing.map(({ description, cents }) => `${description} (${formatMoney(cents)})`).join(', ');
  return `${customer_name} was billed for ${label} already, without ${listed}. Add this to invoice ${billed.invoice_number}.`;
}

/** The child with the highest rate comes first, and pays it in full. */
function billFamily(
  siblings: readonly BilledChild[],
  discountPercent: string,
  label: string,
  invoiceOf: (kind: MonthInvoice['kind'], id: number, name: string) => MonthInvoice,
  warnings: string[],
): void {
  const withRate = siblings.filter((child) => child.rate !== null);
  for (const child of siblings)
    if (child.rate === null) warnings.push(`${child.name} has no tuition plan or custom rate: no tuition is billed.`);
  for (const [place, child] of withRate.entries()) {
    const rate = toCents(child.rate)!;
    if (rate === 0) continue;
    const { lines } = invoiceOf('family', child.family_id, child.family_name);
    lines.push({ description: `Tuition ${label} — ${child.first_name}`, cents: rate, account: 'tuition' });
    const discount = place === 0 ? 0 : sumPercentages([{ cents: rate, percent: discountPercent }]);
    if (discount > 0)
      lines.push({
        ...{ description: `Sibling discount ${Number(discountPercent)}% — ${child.first_name}`, cents: -discount },
        account: 'discounts',
      });
    const promised = toCents(child.subsidy)!;
    const paid = Math.min(promised, rate - discount);
    if (paid <= 0 || child.agency_id === null) continue;
    if (paid < promised)
      warnings.push(
        `${child.agency_name} pays ${formatMoney(promised)} for ${child.name}, more than the tuition: ${formatMoney(paid)} are billed.`,
      );
    // So Childcare Subsidy Income shows what agencies pay.
    lines.push({ description: `Paid by ${child.agency_name} — ${child.first_name}`, cents: -paid, account: 'tuition' });
    invoiceOf('subsidy', child.agency_id, child.agency_name!).lines.push({
      ...{ description: `Childcare subsidy ${label} — ${child.name}`, cents: paid, account: 'subsidy' },
    });
  }
}

/** Whole months are billed, up to that of the last day of care. */
async function readChildren(companyId: number, firstDay: string, lastDay: string): Promise<BilledChild[]> {
  const { rows } = await query<BilledChild>(
    `SELECT child.id, child.first_name || ' ' || child.last_name AS name, child.first_name, family.id AS family_id,
       family.customer_name AS family_name, COALESCE(tuition_override, monthly_amount) AS rate, agency.id AS agency_id,
       agency.customer_name AS agency_name, subsidy_monthly_amount AS subsidy
     FROM ps_children child JOIN customers family ON family.id = family_customer_id
       LEFT JOIN ps_tuition_plans plan ON plan.id = tuition_plan_id
       LEFT JOIN customers agency ON agency.id = subsidy_agency_customer_id
     WHERE child.company_id = $1 AND (status = 'enrolled' OR status = 'withdrawn' AND withdraw_date >= $2)
       AND (start_date IS NULL OR start_date <= $3)
     ORDER BY family.id, rate DESC NULLS LAST, child.id`,
    [companyId, firstDay, lastDay],
  );
  return rows;
}

async function readCharges(companyId: number, lastDay: string): Promise<WaitingCharge[]> {
  const { rows } = await query<WaitingCharge>(
    `SELECT charge.id, family.id AS family_id, customer_name AS family_name, charge_type, description, amount
     FROM ps_charges charge JOIN ps_children child ON child.id = child_id
       JOIN customers family ON family.id = family_customer_id
     WHERE charge.company_id = $1 AND invoice_id IS NULL AND charge_date <= $2 ORDER BY charge_date, charge.id`,
    [companyId, lastDay],
  );
  return rows;
}
