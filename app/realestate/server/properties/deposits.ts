// Security deposits: the tenant's own money, which lies in trust until they move out. What the landlord keeps then is income, and
// the rest goes back.
import { readAmount, readText } from '../../../frame/common/body-columns.ts';
import { formatDateOnPaper } from '../../../frame/common/dates.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, centsToNumber, formatMoney, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { readDay, readId } from '../../../frame/server/routes.ts';
import { updateRow } from '../../../frame/server/rows.ts';
import { readAvailable, readUncovered } from '../../../law/server/trust/clients-money.ts';
import { requireOperatingAccount } from '../../../law/server/trust/invoice-payments.ts';
import { depositToTrust } from '../../../law/server/trust/movements.ts';
import {
  holdClientMoney,
  type NewTrustEntry,
  validateTrustPosting,
  writeTrustPosting,
} from '../../../law/server/trust/posting.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { saveTags } from '../../../ledger/server/dimensions/tags.ts';
import type { SettledLease } from '../../common/properties.ts';
import { ensureReAccounts } from '../re-accounts.ts';
import { findDeposit, type HeldDeposit } from './held-deposits.ts';
import { holdLease, type LeaseRow, readProperty } from './leases.ts';

/**
 * While nothing is held for the lease any account passes, so the first payment decides where the
 * deposit lies. Later payments and the settlement have to name that same account.
 */
function refuseOtherAccount(deposit: HeldDeposit | undefined, accountId: number): void {
  if (deposit && deposit.trust_account_id !== accountId)
    throw new Refusal(422, `The deposit of this lease lies in "${deposit.account_name}". Choose that account.`);
}

/**
 * Pays a deposit into trust for an active lease. It can be called again for a further part, as
 * long as the account stays the same.
 */
export async function collectDeposit(client: Transaction, author: Author, id: number, body: unknown) {
  const { trust_account_id, amount, entry_date, reference_number } = fieldsOf(body);
  const lease = await holdLease(client, author.companyId, id);
  if (lease.status !== 'active') throw new Refusal(422, 'This lease has ended.');
  const accountId = readId(trust_account_id);
  if (accountId === null) throw badRequest('trust_account_id is required');
  // Without an amount, the deposit agreed in the lease is taken. The next line refuses both null,
  // for an amount that can't be read, and 0, for a lease that asks for no deposit.
  const cents = isEmptyField(amount) ? toCents(lease.security_deposit_amount)! : readAmount(amount);
  if (!cents) throw badRequest('Enter the amount of the deposit');
  refuseOtherAccount(await findDeposit(client, lease), accountId);
  const { unit_label, name } = await readProperty(client, lease);
  const posted = await depositToTrust(client, author, {
    ...{ trust_account_id: accountId, customer_id: lease.tenant_customer_id, amount: centsToDecimal(cents) },
    ...{ entry_date, reference_number, source_of_funds: 'Security deposit' },
    memo: `Security deposit, ${name} ${unit_label}`,
  });
  // What is passed to `depositToTrust` names the tenant and the account but not the lease, so the
  // lease is written into the trust entries afterwards.
  await nameLease(client, lease, posted.entry.posting_id);
  return { ...posted, success: true };
}

/**
 * Goes by posting and not by single entry, so the kept part and the refund of one settlement are
 * both tied to the lease.
 */
const nameLease = (client: Transaction, lease: LeaseRow, postingId: number) =>
  client.query('UPDATE trust_ledger_entries SET lease_id = $2 WHERE posting_id = $1', [postingId, lease.id]);

/** Settles the lease's own deposit: the tenant may have earnest money or the deposit of another flat in the same account. */
export async function settleLease(
  client: Transaction,
  author: Author,
  id: number,
  body: unknown,
): Promise<SettledLease & { reopenedYears: ReopenedYear[] }> {
  const fields = fieldsOf(body);
  const { companyId, actor } = author;
  // The lease is held first because its tenant is needed to hold the money.
  const lease = await holdLease(client, companyId, id);
  const accountId = readId(fields.trust_account_id);
  // Nobody else pays it out while it is looked at.
  if (accountId !== null)
    await holdClientMoney(client, { trustAccountId: accountId, customerId: lease.tenant_customer_id });
  // Read only after the holds above, since this amount decides what is paid out. If no account was
  // named, the money isn't held, but `payOutDeposit` then refuses to pay.
  const deposit = await findDeposit(client, lease);
  // A settlement that was voided in the trust ledger is made anew.
  if (lease.status !== 'active' && !deposit) throw new Refusal(422, 'This lease has ended already.');
  const deductions = readDeductions(fields.deductions);
  // Added up in cents: deductions of 150.00 and 50.00 make 20000.
  const kept = deductions.reduce((sum, { cents }) => sum + cents, 0);
  const date = readDay(fields.entry_date) ?? todayLocal();
  // Without a deposit and without deductions the lease simply ends, and nothing is posted.
  if (!deposit && kept > 0) throw new Refusal(422, 'No deposit is held for this lease, so nothing can be kept of it.');
  const settled = deposit
    ? await payOutDeposit(client, author, lease, deposit, { fields, accountId, deductions, kept, date })
    : { refunded: 0, reopenedYears: [] };
  // A move-out date already stored wins, so settling again after a void doesn't shift it. Next
  // comes the date given, then the day of the settlement.
  await updateRow(client, 'pm_leases', companyId, id, {
    ...{ status: 'ended', updated_at: new Date() },
    moved_out_date: lease.moved_out_date ?? readDay(fields.moved_out_date) ?? date,
  });
  const summary = `Lease ended: ${formatMoney(kept)} of the deposit kept, ${formatMoney(settled.refunded)} refunded`;
  auditChange(client, companyId, actor, 'pm_lease', id, 'update', summary);
  return {
    ...{ id, deductions_kept: centsToNumber(kept), refunded: centsToNumber(settled.refunded) },
    reopenedYears: settled.reopenedYears,
  };
}

interface Deduction {
  description: string;
  cents: number;
}

/**
 * Anything but a list counts as no deductions. One unreadable amount refuses the whole settlement,
 * so nothing is dropped unnoticed.
 */
function readDeductions(value: unknown): Deduction[] {
  return (Array.isArray(value) ? value : []).map((each) => {
    const fields = fieldsOf(each);
    const cents = readAmount(fields.amount);
    if (cents === null) throw badRequest('Each deduction needs an amount above 0');
    return { description: readText(fields.description) ?? 'Deduction', cents };
  });
}

interface Settlement {
  fields: Record<string, unknown>;
  accountId: number | null;
  deductions: readonly Deduction[];
  kept: number;
  date: string;
}

/**
 * Splits what is held into a kept part and a refund, then writes both as one posting in the
 * journal and the trust ledger.
 */
async function payOutDeposit(
  client: Transaction,
  author: Author,
  lease: LeaseRow,
  deposit: HeldDeposit,
  { fields, accountId, deductions, kept, date }: Settlement,
): Promise<{ refunded: number; reopenedYears: ReopenedYear[] }> {
  const { companyId } = author;
  if (accountId === null) throw badRequest('trust_account_id is required');
  refuseOtherAccount(deposit, accountId);
  // Days are text with the year first, so comparing them as text puts them in order of time.
  if (date < deposit.paid_in)
    throw new Refusal(
      422,
      `The deposit was paid in on ${formatDateOnPaper(deposit.paid_in)}, and can't be settled before that day.`,
    );
  const parties = await validateTrustPosting(client, companyId, accountId, lease.tenant_customer_id, null);
  // An operating account is asked for only if something is kept. Otherwise it is null, and the 0
  // put in its place below never reaches the journal, as `line` drops amounts of 0.
  const operatingId = kept > 0 ? await requireOperatingAccount(client, companyId, fields.operating_account_id) : null;
  const staying = await readUncovered(client, parties);
  const places = await readAvailable(client, parties, date, { first: null }, staying);
  // What was adjusted into the tenant's ledger stays there, whatever it is.
  const free = places.find(({ matter_id }) => matter_id === null)?.cents ?? 0;
  // Bounded by both the lease's own deposit and the tenant's available money outside any matter.
  // With a deposit of 1500 and 1200 available, 1200 is held, and deductions of 1300 are refused.
  const held = Math.min(toCents(deposit.held)!, free);
  if (kept > held)
    throw new Refusal(
      422,
      `${formatMoney(held)} are held for this lease. No more than that can be kept of the deposit.`,
    );
  const refunded = held - kept;
  // Nothing is left to move, and the check above has made sure that nothing is kept either.
  // `settleLease` still ends the lease.
  if (held === 0) return { refunded, reopenedYears: [] };
  const property = await readProperty(client, lease);
  const where = `${property.name} ${property.unit_label}`;
  const check = readText(fields.check_number);
  const { deduction_income } = await ensureReAccounts(client, companyId);
  const line = (account_id: number, side: 'debit' | 'credit', cents: number, memo: string) =>
    cents > 0 ? [{ account_id, [side]: centsToDecimal(cents), memo }] : [];
  // Both parts together equal `held`, so the trust ledger falls by the same amount as the
  // liability. A part of 0 is filtered out before writing.
  const entries: NewTrustEntry[] = [
    { type: 'transfer_to_operating', matter_id: null, cents: kept, memo: `Kept of the deposit, ${where}` },
    {
      ...{ type: 'refund_to_client', matter_id: null, cents: refunded, check_number: check },
      ...{ payee: parties.customerName, memo: `Deposit returned, ${where}` },
    },
  ];
  // With 1500 held and 200 kept, the debits are 1500 on the liability and 200 on the operating
  // account. The credits are 200 and 1300 on the trust account and 200 as deduction income, so
  // both sides come to 1700.
  const posted = await writeTrustPosting(client, author, parties, {
    date,
    journal: {
      type: 'Deposit Settlement',
      description: `Move-out ${where} - ${parties.customerName}`,
      reference: check,
      // The bank sees two movements: what the landlord keeps, and later the tenant's check.
      lines: [
        ...line(parties.liabilityId, 'debit', held, 'Security deposit settled'),
        ...line(accountId, 'credit', kept, 'Kept of the deposit'),
        ...line(accountId, 'credit', refunded, `Returned to ${parties.customerName}`),
        ...line(operatingId ?? 0, 'debit', kept, `Kept of the deposit of ${parties.customerName}`),
        ...deductions.flatMap(({ description, cents }) => line(deduction_income, 'credit', cents, description)),
      ],
    },
    entries: entries.filter(({ cents }) => cents > 0),
  });
  // There is a first entry for certain: `held` is above 0 here, so at least one of the two parts
  // is as well.
  await nameLease(client, lease, posted.entries[0]!.posting_id);
  await saveTags(client, companyId, 'transaction', posted.transactionId!, property, 'create', 'program');
  return { refunded, reopenedYears: posted.reopenedYears };
}
