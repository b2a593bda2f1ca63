// Parts a settlement that lies in trust: the firm's fee and outlays go to its own account, the net to the client.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { ensureLawFirmAccounts } from '../law-accounts.ts';
import { readAvailable, readUncovered, takeFrom } from '../trust/clients-money.ts';
import { requireOperatingAccount } from '../trust/invoice-payments.ts';
import { readPostingDate } from '../trust/movements.ts';
import { type NewTrustEntry, nameParties, validateTrustPosting, writeTrustPosting } from '../trust/posting.ts';

interface PendingRecovery {
  id: number;
  matter_id: number;
  customer_id: number;
  gross_recovery: string;
  case_costs_reimbursed: string;
  firm_fee: string;
  client_net: string;
  status: string;
}

export interface Distributed {
  id: number;
  transaction_id: number | null;
  reopenedYears: ReopenedYear[];
  statement_pdf_url: string;
}

/**
 * Checks and locks come first, then the trust posting, then the marks on the settlement and its
 * bills, all on the caller's transaction. With a gross of $100,000, costs of $4,000, a fee of
 * $32,000 and a net of $64,000, the journal debits the liability 100,000 and the operating account
 * 36,000; it credits trust 36,000 and 64,000, fee income 32,000 and the cost accounts 4,000, so
 * both sides come to 136,000.
 */
export async function distributeRecovery(
  client: Transaction,
  author: Author,
  id: number,
  body: unknown,
): Promise<Distributed> {
  const fields = fieldsOf(body);
  const { companyId, actor } = author;
  const trustAccountId = readId(fields.trust_account_id);
  if (!trustAccountId || !readId(fields.operating_account_id)) throw badRequest('Pick both accounts');
  const date = readPostingDate(fields.distribution_date);
  const check = readText(fields.client_check_number);
  // Whose money it is says which lock comes first.
  const { customer_id, matter_id } = await readRecovery(client, companyId, id);
  const parties = await validateTrustPosting(client, companyId, trustAccountId, customer_id, matter_id);
  // The first read took no lock, so its status may be stale by now. A second request for the same
  // settlement waits on this row lock, and the status tested next is the one read under it;
  // without that, both could pay out.
  const recovery = await readRecovery(client, companyId, id, 'FOR NO KEY UPDATE OF recovery');
  if (recovery.status !== 'pending') throw new Refusal(409, 'This settlement was distributed already.');
  const operatingId = await requireOperatingAccount(client, companyId, fields.operating_account_id);
  const costs = await holdCosts(client, recovery);
  const accounts = await ensureLawFirmAccounts(client, companyId);
  const gross = toCents(recovery.gross_recovery)!;
  const [fee, outlay, net] = [recovery.firm_fee, recovery.case_costs_reimbursed, recovery.client_net].map(
    (amount) => toCents(amount)!,
  ) as [number, number, number];
  const staying = await readUncovered(client, parties);
  // Cents that must stay behind are set against all the client's places together: with $100 at
  // this matter, $20 at client level and $30 staying, $90 can leave from the matter.
  const available = await readAvailable(client, parties, date, { only: matter_id }, staying);
  // Called for its refusal alone. The parts it returns are not needed, as the money can only come
  // from this one matter.
  takeFrom(
    available,
    gross,
    (held) =>
      `${nameParties(parties)} has ${held} in this trust account, less than the $${centsToDecimal(gross)} of the settlement. Deposit it to trust for this matter first.`,
  );
  const toFirm: NewTrustEntry = {
    ...{ type: 'transfer_to_operating', matter_id, cents: fee + outlay },
    memo: 'Fee and costs of the settlement',
  };
  const toClient: NewTrustEntry = {
    ...{ type: 'refund_to_client', matter_id, cents: net, check_number: check, payee: parties.customerName },
    memo: 'Net of the settlement',
  };
  // An entry of zero cents is dropped, so a settlement with no net writes only the firm's entry.
  // At least one remains, since recordRecovery demands a positive gross.
  const posted = await writeTrustPosting(client, author, parties, {
    date,
    journal: {
      type: 'Settlement Distribution',
      description: `Settlement distribution - ${nameParties(parties)}`,
      reference: check,
      // The bank sees two movements: the firm's share, and later the client's check.
      lines: [
        { account_id: parties.liabilityId, debit: recovery.gross_recovery, memo: 'Settlement paid out' },
        { account_id: trustAccountId, credit: centsToDecimal(fee + outlay), memo: 'Fee and costs' },
        { account_id: trustAccountId, credit: recovery.client_net, memo: `Net to ${parties.customerName}` },
        { account_id: operatingId, debit: centsToDecimal(fee + outlay), memo: 'Fee and costs of a settlement' },
        { account_id: accounts.fee_income, credit: recovery.firm_fee, memo: 'Contingency fee' },
        ...linesOfCosts(costs, outlay, accounts.costs_advanced),
      ],
    },
    entries: [toFirm, toClient].filter((entry) => entry.cents > 0),
  });
  // The posting id is what releaseRecovery looks for when the distribution is taken back, so it
  // has to be stored with the new status.
  await client.query(
    `UPDATE contingency_recoveries SET status = 'distributed', distribution_date = $2, client_check_number = $3,
       trust_posting_id = $4
     WHERE id = $1`,
    [id, date, check, posted.entries[0]!.posting_id],
  );
  // From here on holdCosts counts these bills as closed for any other settlement, until
  // releaseRecovery clears the mark.
  await client.query('UPDATE bills SET reimbursed_by_recovery_id = $1 WHERE id = ANY ($2)', [
    id,
    costs.map((cost) => cost.bill_id),
  ]);
  const summary = `Settlement of $${centsToDecimal(gross)} distributed for ${nameParties(parties)}: $${centsToDecimal(fee + outlay)} to the firm, $${centsToDecimal(net)} to the client`;
  auditChange(client, companyId, actor, 'contingency_recovery', id, 'distribute', summary);
  return {
    id,
    transaction_id: posted.transactionId,
    reopenedYears: posted.reopenedYears,
    statement_pdf_url: `/api/contingency-recoveries/${id}/statement.pdf`,
  };
}

/**
 * A settlement of another company is answered like a missing one. The lock is spliced into the SQL
 * as text, which its type limits to two literals, and it covers the recovery row but not the
 * joined matter.
 */
async function readRecovery(
  client: Transaction,
  companyId: number,
  id: number,
  lock: '' | 'FOR NO KEY UPDATE OF recovery' = '',
): Promise<PendingRecovery> {
  const { rows } = await client.query<PendingRecovery>(
    `SELECT recovery.*, customer_id
     FROM contingency_recoveries recovery JOIN matters matter ON matter.id = matter_id
     WHERE recovery.id = $1 AND recovery.company_id = $2 ${lock}`,
    [id, companyId],
  );
  if (!rows[0]) throw notFound('Settlement not found');
  return rows[0];
}

interface GivenBack {
  bill_id: number;
  cents: number;
  /** Of the bill's largest line: there the firm's outlay lies. */
  account_id: number | null;
}

/** The bills that the settlement gives back. One that the client has been billed for is paid for already. */
async function holdCosts(client: Transaction, { id, matter_id }: PendingRecovery): Promise<GivenBack[]> {
  // Bills are locked in the order of their ids, so two settlements that share some can't wait on
  // each other in a circle. IS NOT DISTINCT FROM makes a bill without a matter come out as false,
  // not NULL. The account is that of the largest line that has one, the lowest id winning a tie.
  const { rows } = await client.query<{
    bill_id: number;
    amount: string;
    account_id: number | null;
    bill_number: string | null;
    is_open: boolean;
  }>(
    `SELECT bill_id, cost.amount, bill_number, (
         SELECT account_id FROM bill_items WHERE bill_id = bill.id AND account_id IS NOT NULL
         ORDER BY amount DESC, id LIMIT 1
       ) AS account_id,
       billed_on_invoice_id IS NULL AND reimbursed_by_recovery_id IS NULL AND matter_id IS NOT DISTINCT FROM $2 AS is_open
     FROM contingency_recovery_costs cost JOIN bills bill ON bill.id = bill_id
     WHERE recovery_id = $1 ORDER BY bill_id FOR NO KEY UPDATE OF bill`,
    [id, matter_id],
  );
  const gone = rows.find((cost) => !cost.is_open);
  if (gone)
    throw new Refusal(
      409,
      `Bill ${gone.bill_number ?? `#${gone.bill_id}`} is among the costs of this settlement, but it was billed, given back or taken off the matter since. Record the settlement anew.`,
    );
  return rows.map(({ bill_id, amount, account_id }) => ({ bill_id, cents: toCents(amount)!, account_id }));
}

/** Costs of which there is no bill were booked as advanced for clients. */
function linesOfCosts(costs: readonly GivenBack[], outlay: number, costsAdvanced: number) {
  // Bills on the same account merge into one credit. Say $300 and $200 lie on one account, $100
  // has no account and the outlay is $700: the first account gets 500, and costs advanced gets
  // that 100 plus the unbilled 100.
  const byAccount = new Map<number, number>();
  const add = (account: number, cents: number) => byAccount.set(account, (byAccount.get(account) ?? 0) + cents);
  for (const cost of costs) add(cost.account_id ?? costsAdvanced, cost.cents);
  // Not below zero for what rememberCosts stored, since it covers bills only up to the reimbursed
  // amount.
  const unbilled = outlay - costs.reduce((sum, cost) => sum + cost.cents, 0);
  if (unbilled > 0) add(costsAdvanced, unbilled);
  return [...byAccount].map(([account_id, cents]) => ({
    account_id,
    credit: centsToDecimal(cents),
    memo: 'Case costs given back',
  }));
}
