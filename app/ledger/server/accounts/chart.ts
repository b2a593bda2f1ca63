// The chart of accounts as a whole: reading it with its balances, and changing many accounts at once.
import { accountTypes } from '../../../frame/common/account-types.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { centsToNumber, toCents } from '../../../frame/common/money.ts';
import { type Actor, auditChange } from '../../../frame/server/audit.ts';
import { type Runner, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { updateRow } from '../../../frame/server/rows.ts';
import { accountTypeNamed } from '../../common/account-type-names.ts';
import { DEBIT_INCREASE_TYPES_SQL } from '../../common/account-types.ts';
import { normalizeTaxLine } from '../../common/tax-line.ts';
import { lockHierarchies } from '../hierarchy.ts';
import { holdAccounts, invalidateReportCache } from '../journal/balances.ts';
import type { JournalView } from '../journal/journal-view.ts';
import {
  type AccountFields,
  type AccountRow,
  creationSummary,
  insertAccounts,
  readAccountFields,
  SETTLED_BALANCE,
} from './accounts.ts';

export interface ChartRow extends AccountRow {
  has_children: boolean;
  /** The balances of the account and of everything below it. */
  total_with_children: number;
}

export async function readChart(client: Runner, companyId: number, includeInactive: boolean): Promise<ChartRow[]> {
  const { rows } = await client.query<AccountRow>(
    `SELECT accounts.* FROM accounts
     LEFT JOIN unnest($2::text[]) WITH ORDINALITY AS type (name, place) ON type.name = account_type
     WHERE company_id = $1
     ORDER BY type.place, display_order, account_number, id`,
    [companyId, accountTypes],
  );
  const totals = sumSubtrees(rows);
  const parents = new Set(rows.map((account) => account.parent_account_id));
  return rows
    .filter((account) => includeInactive || account.is_active !== false)
    .map((account) =>
      Object.assign(account, {
        has_children: parents.has(account.id),
        total_with_children: centsToNumber(totals.get(account.id) ?? 0),
        // Writing out timestamps that no list shows would take half of the time of a large chart.
        created_at: undefined,
        updated_at: undefined,
      }),
    );
}

/** One account, with its balance as debits less credits whatever its type. */
export async function readAccount(client: Runner, companyId: number, id: number): Promise<AccountRow> {
  const { rows } = await client.query<AccountRow>(
    `SELECT *, CASE WHEN account_type IN ${DEBIT_INCREASE_TYPES_SQL} THEN balance ELSE -balance END AS calculated_balance
     FROM accounts WHERE id = $1 AND company_id = $2`,
    [id, companyId],
  );
  if (!rows[0]) throw notFound('Account not found');
  return rows[0];
}

/** The lines of one account, newest first. */
export async function readAccountLines(
  client: Runner,
  companyId: number,
  journal: JournalView,
  id: number,
): Promise<unknown[]> {
  await readAccount(client, companyId, id);
  const { rows } = await client.query(
    `SELECT l.transaction_id, t.transaction_date, t.description, l.debit, l.credit, l.memo
     FROM ${journal.lines} l JOIN ${journal.entries} t ON t.id = l.transaction_id
     WHERE l.account_id = $1
     ORDER BY l.transaction_date DESC, l.transaction_id DESC, l.id`,
    [id],
  );
  return rows;
}

/** Changes the fields that lists edit in place, each when the body has it; null empties it. */
export async function patchAccount(companyId: number, id: number, body: unknown): Promise<AccountRow> {
  const fields = fieldsOf(body);
  const sent = ['tax_line', 'description', 'display_order'].filter((name) => name in fields);
  if (sent.length === 0) throw badRequest('No valid fields to update');
  const columns = Object.fromEntries(sent.map((name) => [name, fields[name] === '' ? null : fields[name]]));
  if ('tax_line' in columns) columns.tax_line = normalizeTaxLine(columns.tax_line);
  return transaction(async (client) => {
    const account = await updateRow<AccountRow>(client, 'accounts', companyId, id, columns);
    if (!account) throw notFound('Account not found');
    await invalidateReportCache(companyId, client);
    return account;
  });
}

/** Puts the accounts of one sibling group into this order. Answers how many ids could be read. */
export async function reorderAccounts(companyId: number, orderedIds: unknown): Promise<number> {
  if (!Array.isArray(orderedIds) || orderedIds.length === 0) throw badRequest('orderedIds array is required');
  const ids = orderedIds.map(readId).filter((id) => id !== null);
  if (ids.length === 0) throw badRequest('No valid account IDs provided');
  await transaction(async (client) => {
    // Written in the order of the list, accounts would be locked in another order than postings lock them.
    await holdAccounts(client, companyId);
    await client.query(
      `UPDATE accounts SET display_order = place.position
       FROM unnest($2::integer[]) WITH ORDINALITY AS place (id, position)
       WHERE accounts.id = place.id AND accounts.company_id = $1`,
      [companyId, ids],
    );
  });
  return ids.length;
}

export interface StatusChange {
  updated: number;
  /** Accounts that stay active, since they still carry money: debits less credits. */
  blocked: { id: number; account_name: string; balance: number }[];
  /** The names of those that stay active because the program posts to them. */
  systemAccounts: string[];
}

export function setAccountsActive(
  companyId: number,
  ids: readonly unknown[],
  isActive: boolean,
  actor: Actor,
): Promise<StatusChange> {
  const listed = ids.map(readId).filter((id) => id !== null);
  return transaction(async (client) => {
    const { rows } = await client.query<{ id: number; account_name: string; net: string; is_system: boolean }>(
      `SELECT id, account_name, system_account_type IS NOT NULL AS is_system, CASE WHEN account_type IN ${DEBIT_INCREASE_TYPES_SQL} THEN balance ELSE -balance END AS net
       FROM accounts WHERE company_id = $1 AND id = ANY($2)
       ORDER BY id FOR NO KEY UPDATE`,
      [companyId, listed],
    );
    const blocked = isActive ? [] : rows.filter((account) => Math.abs(Number(account.net)) > SETTLED_BALANCE);
    const system = isActive ? [] : rows.filter((account) => account.is_system && !blocked.includes(account));
    const kept = new Set([...blocked, ...system]);
    const changed = rows.filter((account) => !kept.has(account));
    if (changed.length > 0) {
      await client.query('UPDATE accounts SET is_active = $2, updated_at = now() WHERE id = ANY($1)', [
        changed.map((account) => account.id),
        isActive,
      ]);
      for (const { id, account_name: name } of changed) {
        const summary = `Account made ${isActive ? 'active' : 'inactive'}: ${name}`;
        auditChange(client, companyId, actor, 'account', id, 'update', summary);
      }
      await invalidateReportCache(companyId, client);
    }
    return {
      updated: changed.length,
      blocked: blocked.map(({ id, account_name, net }) => ({ id, account_name, balance: Number(net) })),
      systemAccounts: system.map((account) => account.account_name),
    };
  });
}

export interface BulkCreation {
  created: number;
  skipped: number;
  errors: { name: unknown; reason: string }[];
}

/**
 * Creates suggested accounts (`name`, `type`, perhaps `number`). A name that the chart has already, in any letter
 * case, is skipped; an account that can't be created doesn't keep the others back. One whose number is taken gets none.
 */
export function createAccounts(companyId: number, accounts: readonly unknown[], actor: Actor): Promise<BulkCreation> {
  return transaction(async (client) => {
    // Two people who take the same suggestions at once would otherwise both create them.
    await lockHierarchies(client, companyId);
    const { rows } = await client.query<{ name: string; number: string | null }>(
      'SELECT account_name AS name, account_number AS number FROM accounts WHERE company_id = $1',
      [companyId],
    );
    const names = new Set(rows.map((account) => account.name.toLowerCase()));
    const numbers = new Set(rows.map((account) => account.number));
    const result: BulkCreation = { created: 0, skipped: 0, errors: [] };
    const suggested: AccountFields[] = [];
    for (const account of accounts) {
      try {
        const fields = readSuggestion(account);
        const name = fields.account_name.toLowerCase();
        if (names.has(name)) {
          result.skipped += 1;
          continue;
        }
        const isTaken = numbers.has(fields.account_number);
        suggested.push(isTaken ? { ...fields, account_number: null } : fields);
        names.add(name);
        numbers.add(fields.account_number);
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        result.errors.push({ name: fieldsOf(account).name, reason: error.message });
      }
    }
    if (suggested.length === 0) return result;
    const inserted = await insertAccounts(client, companyId, suggested);
    for (const account of inserted)
      auditChange(client, companyId, actor, 'account', account.id, 'create', creationSummary(account));
    result.created = inserted.length;
    result.skipped += suggested.length - inserted.length;
    await invalidateReportCache(companyId, client);
    return result;
  });
}

function readSuggestion(account: unknown): AccountFields {
  const { name, type, number, description } = fieldsOf(account);
  const accountType = accountTypeNamed(String(type ?? '')) ?? type;
  return readAccountFields({
    accountName: name,
    accountType,
    accountNumber: typeof number === 'number' ? String(number) : number,
    description,
    isBankAccount: accountType === 'Bank',
  });
}

/** Adds each balance to the account and to all of its ancestors. */
function sumSubtrees(accounts: readonly AccountRow[]): Map<number, number> {
  const byId = new Map(accounts.map((account) => [account.id, account]));
  const totals = new Map<number, number>();
  for (const account of accounts) {
    const cents = toCents(account.balance) ?? 0;
    const seen = new Set<AccountRow>();
    for (let at: AccountRow | undefined = account; at && !seen.has(at); at = byId.get(at.parent_account_id ?? 0)) {
      seen.add(at);
      totals.set(at.id, (totals.get(at.id) ?? 0) + cents);
    }
  }
  return totals;
}
