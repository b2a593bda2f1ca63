// What an accountant looks through in the books of clients, without changing them.

import { isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { companyToRead } from '../../../frame/server/access/guards.ts';
import { query } from '../../../frame/server/database.ts';
import { badRequest, forbidden } from '../../../frame/server/refusal.ts';
import type { CompanyCall } from '../../../frame/server/routes.ts';
import { isDebitIncreaseType, isReconcilableSql } from '../../../ledger/common/account-types.ts';
import type { AuditTrail, ReviewedClient, SessionEvent, TrialBalanceSheet } from '../../common/workspace.ts';
import { clientsOf } from './clients.ts';

/**
 * Sorts the stored balances into debits and credits. The company has to be named, as there is no
 * fallback to the one that is open.
 */
export async function readTrialBalance(call: CompanyCall): Promise<TrialBalanceSheet> {
  if (isEmptyField(call.query.companyId)) throw badRequest('Company ID is required');
  const companyId = await companyToRead(call, call.query.companyId);
  const { rows: companies } = await query<{ name: string }>('SELECT name FROM companies WHERE id = $1', [companyId]);
  // Numbers are compared as text, so 1000 comes before 200. Accounts with an empty number go last,
  // like those without one.
  const { rows: accounts } = await query<TrialBalanceSheet['accounts'][number]>(
    `SELECT id, account_number, account_name, account_type, balance FROM accounts
     WHERE company_id = $1 ORDER BY NULLIF(account_number, '') COLLATE "C" NULLS LAST, account_name, id`,
    [companyId],
  );
  // Summed in whole cents, so that debits and credits can be compared exactly; fractions of a
  // dollar would pick up rounding errors and inBalance could fail.
  let [debits, credits] = [0, 0];
  for (const { account_type: type, balance } of accounts) {
    const cents = toCents(balance)!;
    // The comparison with 0 binds first. A debit type with 500.00 adds 50000 cents to debits, with
    // -20.00 it adds 2000 to credits; a credit type does the reverse. Thus a negative balance
    // moves to the other side instead of reducing its own.
    if (isDebitIncreaseType(type) === cents >= 0) debits += Math.abs(cents);
    else credits += Math.abs(cents);
  }
  return {
    companyName: companies[0]?.name ?? '',
    asOfDate: new Date().toISOString(),
    accounts,
    totals: {
      totalDebits: centsToNumber(debits),
      totalCredits: centsToNumber(credits),
      difference: centsToNumber(Math.abs(debits - credits)),
      inBalance: debits === credits,
    },
  };
}

/** A month with some days for the statement to arrive. */
const currentForDays = 35;

/**
 * One row for each client of the caller, in the order of clientsOf; the query itself sorts
 * nothing.
 */
export async function reviewReconciliations(call: CompanyCall): Promise<{ clients: ReviewedClient[] }> {
  const clients = await clientsOf(call);
  // Accounts and sessions are grouped by company before they are joined, so that several sessions
  // don't multiply the open amount. The outer joins keep a company that has no bank accounts or
  // was never reconciled, and the lookup by id below depends on that.
  const { rows } = await query<Omit<ReviewedClient, 'status' | 'company_name'> & { days: number | null }>(
    `SELECT company.id AS company_id, COALESCE(bank.accounts, 0) AS bank_account_count, session.last_reconciled,
       $2::date - session.last_reconciled AS days, COALESCE(bank.open_amount, 0)::float8 AS unreconciled_balance
     FROM companies company
     LEFT JOIN (
       SELECT company_id, count(*)::integer AS accounts, sum(line.amount) AS open_amount
       FROM accounts account
       -- Account by account, over the few lines that are open there: joined, they would all be read.
       LEFT JOIN LATERAL (
         SELECT sum(debit - credit) AS amount FROM transaction_entries
         WHERE account_id = account.id AND is_reconciled = 0
       ) line ON TRUE
       WHERE company_id = ANY ($1) AND ${isReconcilableSql} GROUP BY company_id
     ) bank ON bank.company_id = company.id
     LEFT JOIN (
       SELECT company_id, max(reconciliation_date) AS last_reconciled FROM reconciliation_sessions
       WHERE company_id = ANY ($1) GROUP BY company_id
     ) session ON session.company_id = company.id
     WHERE company.id = ANY ($1)`,
    [clients.map(({ id }) => id), todayLocal()],
  );
  const found = new Map(rows.map((row) => [row.company_id, row]));
  return {
    clients: clients.map(({ id, name }) => {
      // days serves to find the status and is kept out of the answer.
      const { days, ...figures } = found.get(id)!;
      // Null has to be tested first, since null <= 35 is true in JavaScript. Reconciled 35 days
      // ago is current, 36 days ago overdue.
      const status = days === null ? 'never' : days <= currentForDays ? 'current' : 'overdue';
      return { ...figures, company_name: name, status };
    }),
  };
}

/** From which address somebody signs in is their own affair, so not every colleague reads it. */
const auditors = ['admin', 'manager', 'accountant'];

/**
 * Without a company in the query the trail covers the clients where the caller's role is among the
 * auditors, and skips the others silently.
 */
export async function readAuditTrail(call: CompanyCall): Promise<AuditTrail> {
  const audited = (await clientsOf(call)).filter(({ role }) => auditors.includes(role)).map(({ id }) => id);
  let ids = audited;
  if (!isEmptyField(call.query.companyId)) {
    ids = [await companyToRead(call, call.query.companyId)];
    // Being allowed to read a company's books isn't enough here: asking by name for one where the
    // role is no auditor's is refused.
    if (!audited.includes(ids[0]!)) throw forbidden('Only administrators, managers and accountants see the sign-ins.');
  }
  const { rows: events } = await query<SessionEvent>(
    `SELECT event.id::integer, event.user_id, member.username, event_type, event_description AS description,
       event.created_at AS timestamp, device_ip AS ip_address, event.company_id
     FROM session_audit_log event JOIN users member ON member.id = event.user_id
     WHERE event.company_id = ANY ($1) AND event.created_at >= now() - interval '30 days'
     ORDER BY event.created_at DESC, event.id DESC LIMIT 100`,
    [ids],
  );
  // Goes by all audited clients even when one company is chosen, so that the choice of users stays
  // the same. Somebody who belongs to several of them is listed once.
  const { rows: users } = await query<AuditTrail['filters']['users'][number]>(
    `SELECT id, username FROM users
     WHERE id IN (SELECT user_id FROM company_users WHERE company_id = ANY ($1)) ORDER BY username`,
    [audited],
  );
  return { events, filters: { users } };
}
