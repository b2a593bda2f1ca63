// What one month of care comes to: an invoice for each family, less what agencies pay, and one for each agency.
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { formatMoney, sumPercentages, toCents } from '../../../frame/common/money.ts';
import { query } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { ChargeType, PlannedInvoice } from '../../common/preschool.ts';
import { getPsSettings } from '../records/settings.ts';
import {
  type BilledInvoices,
  findAsked,
  findForgotten,
  findSurplus,
  findTakenOff,
  readBilled,
} from './billed-invoices.ts';

/** The income accounts of preschools, as `ensurePsAccounts` answers their ids. */
export type PsAccount = 'tuition' | 'discounts' | 'subsidy' | 'fees' | 'registration';

/**
 * The cents are negative for a sibling discount and for the part an agency pays. The description
 * is more than a label: later runs find a billed line by its exact text, so a change of wording
 * would make lines that were billed before look forgotten.
 */
export interface PlannedLine {
  description: string;
  cents: number;
  account: PsAccount;
}

/**
 * Only invoices of the kind 'family' get childIds and chargeIds; on those for agencies both stay
 * empty. totalCents is 0 until planMonth has gathered all lines.
 */
export interface MonthInvoice
  extends Pick<PlannedInvoice, 'customer_id' | 'customer_name' | 'kind' | 'already_billed'> {
  lines: PlannedLine[];
  /** Whose tuition it carries. */
  childIds: number[];
  chargeIds: number[];
  totalCents: number;
}

export interface MonthPlan {
  firstDay: string;
  label: string;
  /**
   * Between 1 and 28, as ps_settings demands, so the day exists in each month.
   */
  dueDay: number;
  invoices: MonthInvoice[];
  warnings: string[];
}

/**
 * Amounts stay the decimal text that the database sends and are turned into cents where they are
 * used. A rate of null means neither a plan nor an override, which is not the same as a rate of 0.
 */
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

/**
 * Reads the settings, the children, the waiting charges and what was billed for the month, and
 * builds the invoices in one map. The order matters: billFamily plans tuition and subsidies for
 * each family, then the plan is compared with what was billed, then charges are added, and only
 * then are totals taken. Invoices that were billed already are planned as well and marked
 * already_billed.
 */
export async function planMonth(companyId: number, month: unknown): Promise<MonthPlan> {
  if (typeof month !== 'string' || !/^\d{4}-(0[1-9]|1[0-2])$/.test(month))
    throw badRequest('Choose the month to bill, such as 2027-02');
  const firstDay = `${month}-01`;
  // The day before the first of the next month, which spares the lengths of months: 2027-02 gives
  // 2027-03-01 and then 2027-02-28.
  const lastDay = addDays(addMonths(firstDay, 1), -1);
  const [settings, children, charges, billed] = await Promise.all([
    getPsSettings(companyId),
    readChildren(companyId, firstDay, lastDay),
    readCharges(companyId, lastDay),
    readBilled(companyId, firstDay),
  ]);
  // Noon without a zone is read as local time. The bare date would be read as midnight in UTC, and
  // west of it February would be labelled January.
  const label = new Date(`${firstDay}T12:00`).toLocaleDateString('en-US', { month: 'long', year: 'numeric' });
  const invoices = new Map<string, MonthInvoice>();
  // Finds the invoice of a customer or starts it. The key has the form that readBilled uses, such
  // as 'family 12', so one key serves both maps. A customer who is family and agency at once gets
  // two invoices.
  const invoiceOf = (kind: MonthInvoice['kind'], customer_id: number, customer_name: string) => {
    const key = `${kind} ${customer_id}`;
    const planned = invoices.get(key) ?? {
      ...{ customer_id, customer_name, kind, already_billed: billed.has(key) },
      ...{ lines: [], childIds: [], chargeIds: [], totalCents: 0 },
    };
    invoices.set(key, planned);
    return planned;
  };
  const warnings: string[] = [];
  const subsidies = new Map<string, number>();
  const plan: Month = {
    ...{ label, discountPercent: settings.sibling_discount_percent, billed, invoiceOf, subsidies, warnings },
  };
  // Grouping keeps the order of the query, highest rate first, on which the sibling discount
  // depends.
  for (const siblings of Map.groupBy(children, (child) => child.family_id).values()) billFamily(siblings, plan);
  // Needs the subsidies of all families, since an agency's line may be the sum of several
  // children, so it can't move into the loop above.
  warnings.push(...findSurplus(subsidies, billed));
  // Has to come before the charges are added. A waiting charge is on no invoice yet, so its line
  // would be reported as forgotten tuition.
  for (const [key, invoice] of invoices) {
    const warning = findForgotten(invoice, billed.get(key), label);
    if (warning) warnings.push(warning);
  }
  for (const charge of charges) {
    // A family without tuition this month gets an invoice for its charges alone.
    const invoice = invoiceOf('family', charge.family_id, charge.family_name);
    const account = charge.charge_type === 'registration' ? 'registration' : 'fees';
    invoice.lines.push({ description: charge.description, cents: toCents(charge.amount)!, account });
    invoice.chargeIds.push(charge.id);
  }
  // For tuition of 600.00, a discount of 60.00, a subsidy of 100.00 and a charge of 15.00 this
  // gives 60000 - 6000 - 10000 + 1500 = 45500.
  for (const invoice of invoices.values())
    invoice.totalCents = invoice.lines.reduce((sum, { cents }) => sum + cents, 0);
  // Families come before agencies, as 'family' sorts before 'subsidy', and each kind goes by name.
  const inOrder = [...invoices.values()].toSorted(
    (one, other) => one.kind.localeCompare(other.kind) || one.customer_name.localeCompare(other.customer_name),
  );
  return { firstDay, label, dueDay: settings.invoice_due_day, invoices: inOrder, warnings };
}

/**
 * What planMonth hands to billFamily and findSubsidy. Both write into it: invoices through
 * invoiceOf, and also subsidies and warnings.
 */
interface Month {
  label: string;
  discountPercent: string;
  billed: BilledInvoices;
  invoiceOf: (kind: MonthInvoice['kind'], id: number, name: string) => MonthInvoice;
  /** What agencies pay, by the line that asks for it. */
  subsidies: Map<string, number>;
  warnings: string[];
}

/** The child with the highest rate comes first, and pays it in full. */
function billFamily(siblings: readonly BilledChild[], month: Month): void {
  const { label, discountPercent, invoiceOf, warnings } = month;
  // Places are counted among children with a rate, so that one without a rate can't take the place
  // that pays in full.
  const withRate = siblings.filter((child) => child.rate !== null);
  for (const child of siblings)
    if (child.rate === null) warnings.push(`${child.name} has no tuition plan or custom rate: no tuition is billed.`);
  for (const [place, child] of withRate.entries()) {
    const rate = toCents(child.rate)!;
    // Care that costs nothing gets no line and, unlike a missing rate, no warning.
    if (rate === 0) continue;
    const { lines, childIds } = invoiceOf('family', child.family_id, child.family_name);
    childIds.push(child.id);
    lines.push({ description: tuitionLine(child, label), cents: rate, account: 'tuition' });
    // With rates of 800.00 and 600.00 and a discount of 10%, the first child pays 800.00 and the
    // second 600.00 - 60.00 = 540.00.
    const discount = place === 0 ? 0 : sumPercentages([{ cents: rate, percent: discountPercent }]);
    if (discount > 0)
      lines.push({
        ...{ description: `Sibling discount ${Number(discountPercent)}% — ${child.first_name}`, cents: -discount },
        account: 'discounts',
      });
    // The agency's part is measured against the tuition after the discount. Of 700.00 promised for
    // a tuition of 540.00, it is billed 540.00.
    const subsidy = findSubsidy(child, rate - discount, month);
    if (!subsidy) continue;
    const { cents, customer_id, customer_name } = subsidy;
    // So Childcare Subsidy Income shows what agencies pay.
    lines.push({ description: `Paid by ${customer_name} — ${child.first_name}`, cents: -cents, account: 'tuition' });
    // The same cents that were just taken off the family's invoice, so the two invoices together
    // come to the tuition after the discount.
    invoiceOf('subsidy', customer_id, customer_name).lines.push({
      ...{ description: subsidyLine(child, label), cents, account: 'subsidy' },
    });
  }
}

const tuitionLine = (child: BilledChild, label: string) => `Tuition ${label} — ${child.first_name}`;
const subsidyLine = (child: BilledChild, label: string) => `Childcare subsidy ${label} — ${child.name}`;

/**
 * Who pays how much of the child's tuition. The subsidy may have changed since the month was billed: then what one invoice says
 * holds for the other, so that family and agency together pay the tuition once.
 */
function findSubsidy(child: BilledChild, tuition: number, { label, billed, subsidies, warnings }: Month) {
  const line = subsidyLine(child, label);
  // Null means that this tuition isn't billed to the family yet; 0 means that it is, with nothing
  // taken off. That is why the next steps test for null and not for zero.
  const takenOff = findTakenOff(tuitionLine(child, label), child.first_name, billed.get(`family ${child.family_id}`));
  const promised = child.agency_id === null ? 0 : toCents(child.subsidy)!;
  // If the family was billed with 100.00 taken off and the subsidy has since been raised to
  // 150.00, the agency's part stays 100.00. Before the family is billed, the part is what was
  // promised, up to the tuition.
  const cents = takenOff ?? Math.min(promised, tuition);
  if (cents < promised && takenOff === null)
    warnings.push(
      `${child.agency_name} pays ${formatMoney(promised)} for ${child.name}, more than the tuition: ${formatMoney(cents)} are billed.`,
    );
  // Children of the same name share one line of text, so their parts are added up. findSurplus
  // adds up the billed items by the same text, and the two sums can be compared.
  subsidies.set(line, (subsidies.get(line) ?? 0) + cents);
  // An agency that was already billed by this line goes before the one the child has now, so a
  // change of agency doesn't bill the same part to a second one.
  const agency =
    findAsked(line, billed) ?? (child.agency_id && { customer_id: child.agency_id, customer_name: child.agency_name! });
  return agency && cents > 0 ? { ...agency, cents } : null;
}

/** Whole months are billed, up to that of the last day of care. A month that was billed stays with the family that was. */
async function readChildren(companyId: number, firstDay: string, lastDay: string): Promise<BilledChild[]> {
  // A child withdrawn on 2027-02-03 is billed for all of February and not for March, and one who
  // starts on 2027-02-28 is billed for February too. A withdrawn child without a withdraw_date
  // isn't billed, as the comparison with null doesn't hold. NULLS LAST is needed because a
  // descending order would otherwise put children without a rate first.
  const { rows } = await query<BilledChild>(
    `SELECT child.id, child.first_name || ' ' || child.last_name AS name, child.first_name, family.id AS family_id,
       family.customer_name AS family_name, COALESCE(tuition_override, monthly_amount) AS rate, agency.id AS agency_id,
       agency.customer_name AS agency_name, subsidy_monthly_amount AS subsidy
     FROM ps_children child LEFT JOIN (
         SELECT child_id, billed_customer_id FROM ps_billed_children JOIN ps_billed_invoices billed USING (invoice_id)
         WHERE billed.company_id = $1 AND billed_month = $2
       ) billed ON child_id = child.id
       JOIN customers family ON family.id = COALESCE(billed_customer_id, family_customer_id)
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
  // There is no earliest day, so a January charge that no run has billed goes on February's
  // invoice. Charges dated after the month wait. Unlike billed tuition, a charge follows the child
  // to the family it belongs to now.
  const { rows } = await query<WaitingCharge>(
    `SELECT charge.id, family.id AS family_id, customer_name AS family_name, charge_type, description, amount
     FROM ps_charges charge JOIN ps_children child ON child.id = child_id
       JOIN customers family ON family.id = family_customer_id
     WHERE charge.company_id = $1 AND invoice_id IS NULL AND charge_date <= $2 ORDER BY charge_date, charge.id`,
    [companyId, lastDay],
  );
  return rows;
}
