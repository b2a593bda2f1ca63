// Two steps of posting that run inside the database, since each would otherwise take several trips to it while rows are
// locked that every posting of a company needs. They lock accounts by id before companies by id, as everybody does, and
// write in a later statement than they lock: one that does both begins at rows as they were before it waited, and two of
// that kind can wait for each other.
import { requestKeyLock } from '../../../frame/server/request-keys.ts';
import type { SchemaSection } from '../../../frame/server/schema.ts';
import { DEBIT_INCREASE_TYPES_SQL } from '../../common/account-types.ts';
import { givenSql, insertSql, isClosedSql } from './entry-statements.ts';

/**
 * Of a young installation's few accounts PostgreSQL would read all, with every version that postings have left since it last
 * cleaned up: after a while a hundred times as slow as by their ids.
 */
const byIndex = 'SET enable_seqscan = off';

/**
 * The amount is debits minus credits. A net debit of 50.00 takes a balance of 100.00 to 150.00 on
 * an account type that debits increase, and to 50.00 on any other. The text fits only into an
 * UPDATE of accounts whose joined rows are called change and have a column amount. Those rows must
 * name each account once, because PostgreSQL applies just one of several rows joined to the same
 * target; post_plain_entries sums by account for that reason.
 */
const changedBalance = `balance + CASE WHEN account_type IN ${DEBIT_INCREASE_TYPES_SQL} THEN change.amount ELSE -change.amount END`;

/**
 * In settle_journal, missing trust amounts count as 0: moving 100.00 on a trust account without a
 * matching amount raises TRUST with the account's name, and nothing is kept. Its answer carries
 * lock_date and closings_made as they stand under the lock. In post_plain_entries each entry must
 * pass all conditions of candidate, and one left out is simply absent from the answer. IS NOT TRUE
 * also catches the NULL that arises when no account could be held. A request key that is already
 * stored returns no row from answered, which keeps its entry from being written twice.
 */
export const journalFunctions: SchemaSection = {
  name: 'posting functions',
  run: `
    -- Ends a transaction that changed the journal: moves balances and raises data versions. Whatever moves an account with
    -- clients' money, edits and deletions too, has to agree with what was moved on their ledgers, the trust_amounts.
    DROP FUNCTION IF EXISTS settle_journal(integer[], numeric[], integer[]);
    CREATE OR REPLACE FUNCTION settle_journal(
      account_ids integer[], amounts numeric[], company_ids integer[], trust_amounts numeric[] DEFAULT '{}'
    ) RETURNS TABLE (id integer, lock_date date, closings_made integer) LANGUAGE plpgsql ${byIndex} AS $function$
    #variable_conflict use_column
    DECLARE
      trust_account text;
    BEGIN
      PERFORM FROM accounts WHERE id = ANY (account_ids) ORDER BY id FOR NO KEY UPDATE;
      SELECT account_name INTO trust_account
      FROM accounts JOIN unnest(account_ids, amounts, trust_amounts) AS change (account_id, amount, trust_amount)
        ON accounts.id = change.account_id
      WHERE is_trust_account AND amount <> COALESCE(trust_amount, 0) LIMIT 1;
      IF trust_account IS NOT NULL THEN RAISE EXCEPTION USING ERRCODE = 'TRUST', MESSAGE = trust_account; END IF;
      UPDATE accounts SET balance = ${changedBalance}
      FROM unnest(account_ids, amounts) AS change (account_id, amount) WHERE accounts.id = change.account_id;
      PERFORM FROM companies WHERE id = ANY (company_ids) ORDER BY id FOR NO KEY UPDATE;
      RETURN QUERY UPDATE companies SET data_version = data_version + 1 WHERE id = ANY (company_ids)
        RETURNING id, lock_date, closings_made;
    END $function$;

    -- Writes the entries that nothing speaks against together with their balances, and answers their places and ids.
    -- Waits for nobody: an entry whose account or company is being written elsewhere is left out as well, and so is one
    -- whose request was answered before or is being answered.
    CREATE OR REPLACE FUNCTION post_plain_entries(headers json, lines json)
    RETURNS TABLE (place integer, id integer) LANGUAGE plpgsql ${byIndex} AS $function$
    #variable_conflict use_column
    DECLARE
      held_accounts integer[];
      their_companies integer[];
      held_companies integer[];
      places integer[];
      entry_ids integer[];
      posted_companies integer[];
      moved_accounts integer[];
      amounts numeric[];
    BEGIN
      SELECT array_agg(id), array_agg(company_id) INTO held_accounts, their_companies FROM (
        SELECT id, company_id FROM accounts
        WHERE id = ANY (ARRAY(SELECT account_id FROM json_to_recordset(lines) AS line (account_id integer)))
          AND is_active IS NOT FALSE AND NOT is_trust_account
        ORDER BY id FOR NO KEY UPDATE SKIP LOCKED
      ) account;
      held_companies := ARRAY(
        SELECT id FROM companies
        WHERE id = ANY (ARRAY(SELECT company_id FROM json_to_recordset(headers) AS header (company_id integer)))
        ORDER BY id FOR NO KEY UPDATE SKIP LOCKED);
      WITH ${givenSql}, candidate AS MATERIALIZED (
        SELECT nextval('transactions_id_seq')::integer AS id, header.*
        FROM given header JOIN companies company ON company.id = header.company_id
        WHERE company.id = ANY (held_companies)
          AND (company.lock_date IS NULL OR header.transaction_date > company.lock_date) AND NOT ${isClosedSql}
          AND NOT company.require_je_approval
          AND NOT EXISTS (
            SELECT FROM tracking_dimensions WHERE company_id = company.id AND is_required AND is_enabled
          )
          AND NOT EXISTS (
            SELECT FROM given_line line
            WHERE line.position = header.position AND ((line.account_id, header.company_id) IN (
              SELECT account_id, company_id FROM unnest(held_accounts, their_companies) AS held (account_id, company_id)
            )) IS NOT TRUE
          )
          AND (request_key IS NULL OR pg_try_advisory_xact_lock(${requestKeyLock('company_id', 'request_key')}))
      ), answered AS (
        INSERT INTO request_keys (company_id, request_key, content_digest, answer)
        SELECT company_id, request_key, content_digest,
          jsonb_build_object('id', id, 'reopenedYears', jsonb_build_array())
        FROM candidate WHERE request_key IS NOT NULL
        ON CONFLICT DO NOTHING RETURNING (answer->'id')::integer AS id
      ), header AS MATERIALIZED (
        SELECT * FROM candidate WHERE request_key IS NULL OR id IN (SELECT id FROM answered)
      ), ${insertSql('TRUE')}
      SELECT posted.*, moved.* INTO places, entry_ids, posted_companies, moved_accounts, amounts
      FROM (SELECT array_agg(position), array_agg(id), array_agg(company_id) FROM header) posted
      CROSS JOIN (
        SELECT array_agg(account_id), array_agg(amount)
        FROM (SELECT account_id, sum(debit - credit) AS amount FROM line GROUP BY account_id) change
      ) moved;
      -- Only now: the foreign keys of the lines are checked at the end of their statement, and would lock changed rows anew.
      UPDATE accounts SET balance = ${changedBalance}
      FROM unnest(moved_accounts, amounts) AS change (account_id, amount) WHERE accounts.id = change.account_id;
      UPDATE companies SET data_version = data_version + 1 WHERE id = ANY (posted_companies);
      RETURN QUERY SELECT unnest(places), unnest(entry_ids);
    END $function$;`,
};
