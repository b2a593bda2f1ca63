// The statements that write journal entries, headers and lines at once, as many as are given.
import { centsToDecimal } from '../../../frame/common/money.ts';
import { prepared } from '../../../frame/server/database.ts';
import type { RequestKey } from '../../../frame/server/request-keys.ts';
import { coversDaySql, type PeriodState } from '../year-end/closings.ts';
import { localUserId } from '../year-end/period-lock.ts';
import { type ClosedAccount, closedAccountJson, isClosedAccountSql } from './closed-accounts.ts';
import { type BalancedLine, debitTotal, lineRecord } from './journal-lines.ts';
import type { Posting } from './posting.ts';

export interface BalancedEntry {
  posting: Posting;
  lines: readonly BalancedLine[];
  /** Of the request that posts this entry and nothing else. */
  key?: RequestKey | null;
}

/** The parameters of the statements below. */
export function entryParameters(entries: readonly BalancedEntry[]): [headers: string, lines: string] {
  const lines = entries.flatMap(({ lines }, position) =>
    lines.map((line, order) => ({ ...lineRecord(line), position, order })),
  );
  return [JSON.stringify(entries.map(headerRecord)), JSON.stringify(lines)];
}

function headerRecord({ posting, lines, key }: BalancedEntry, position: number) {
  const { owner, ...header } = posting.header;
  return {
    ...header,
    ...key,
    position,
    company_id: posting.companyId,
    created_by: localUserId(posting.userId),
    reference_number: header.reference_number || null,
    transaction_type: header.transaction_type || 'General Journal',
    entity_type: header.entity_type || null,
    print_later: header.print_later ?? false,
    total_amount: centsToDecimal(debitTotal(lines)),
    owner_type: owner?.type,
    owner_id: owner?.id,
  };
}

/** What was given, for statements whose first two parameters come from `entryParameters`. */
export const givenSql = `
  given AS MATERIALIZED (
    SELECT * FROM json_to_recordset($1) AS given (
      position integer, company_id integer, created_by integer, transaction_date date, description text,
      reference_number text, transaction_type text, total_amount numeric, entity_type text, entity_id integer,
      class_id integer, location_id integer, print_later boolean, payee_address text, owner_type text, owner_id integer,
      import_batch_id integer,
      request_key text, content_digest text
    )
  ), given_line AS MATERIALIZED (
    SELECT * FROM json_to_recordset($2) AS given (
      position integer, "order" integer, account_id integer, debit numeric, credit numeric, memo text,
      entity_type text, entity_id integer, entity_name text, class_id integer, location_id integer
    )
  )`;

const isOwnAccount = `line.account_id = (
      SELECT account.id FROM accounts account WHERE account.id = line.account_id AND account.company_id = header.company_id
    )`;

/** Writes the entries of `header`, which has the columns of `given` and an id. Lines that `isWritten` leaves out are missing. */
export const insertSql = (isWritten = isOwnAccount) => `
  entry AS (
    INSERT INTO transactions (
      id, company_id, created_by, transaction_date, description, reference_number, transaction_type, total_amount,
      entity_type, entity_id, class_id, location_id, print_later, payee_address, owner_type, owner_id, import_batch_id
    )
    SELECT
      id, company_id, created_by, transaction_date, description, reference_number, transaction_type, total_amount,
      entity_type, entity_id, class_id, location_id, print_later, payee_address, owner_type, owner_id, import_batch_id
    FROM header
  ), line AS (
    INSERT INTO transaction_entries (
      company_id, transaction_id, transaction_date, account_id, debit, credit, memo,
      entity_type, entity_id, entity_name, class_id, location_id
    )
    SELECT
      header.company_id, header.id, header.transaction_date, line.account_id, line.debit, line.credit, line.memo,
      line.entity_type, line.entity_id, line.entity_name,
      COALESCE(line.class_id, header.class_id), COALESCE(line.location_id, header.location_id)
    FROM given_line line JOIN header ON header.position = line.position
    WHERE ${isWritten}
    ORDER BY line.position, line."order"
    RETURNING transaction_id, account_id, debit, credit
  )`;

/** Whether a closing covers the day of `header`. */
export const isClosedSql = `EXISTS (
    SELECT FROM fiscal_year_closings closing
    WHERE closing.company_id = header.company_id AND ${coversDaySql('header.transaction_date')}
  )`;

/** What is answered for each entry, in the order given. */
export interface WrittenEntry extends PeriodState {
  id: number;
  /** Smaller than the number of lines given when one of them names no account of the company. */
  line_count: number;
  /** Accounts of its lines that don't take just any line, or null. */
  closed_accounts: ClosedAccount[] | null;
}

/** Writes every entry and tells what speaks against it. Balances are left to the end of the transaction. */
export const insertEntries = prepared(`
  WITH ${givenSql}, header AS MATERIALIZED (
    SELECT nextval('transactions_id_seq')::integer AS id, given.* FROM given
  ), ${insertSql()}
  SELECT header.id, company.lock_date, company.closings_made, ${isClosedSql} AS is_closed,
    COALESCE(written.line_count, 0) AS line_count, written.closed_accounts
  FROM header
  CROSS JOIN LATERAL (SELECT lock_date, closings_made FROM companies WHERE id = header.company_id LIMIT 1) company
  LEFT JOIN (
    SELECT transaction_id, count(*) AS line_count,
      json_agg((SELECT ${closedAccountJson} FROM accounts WHERE id = account_id))
        FILTER (WHERE (SELECT ${isClosedAccountSql} FROM accounts WHERE id = account_id)) AS closed_accounts
    FROM line GROUP BY transaction_id
  ) written ON written.transaction_id = header.id
  ORDER BY header.position`);

/**
 * For postings that are committed with their balances at once. No plain SELECT, which `query` would repeat after a lost
 * connection: the entries may have been written.
 */
export const postPlainEntries = prepared(
  'WITH posted AS (SELECT * FROM post_plain_entries($1, $2)) SELECT place, id FROM posted',
);
