// Where a company's choice of accounts is kept, one row for each service.
import { type Runner, transaction } from '../../../frame/server/database.ts';

/** Accounts by field. A nested field holds accounts by keys of the service, such as the ways in which its customers pay. */
export type AccountMapping = Record<string, unknown>;
export type Answers = Record<string, unknown>;

export interface SavedMapping {
  account_mapping: AccountMapping;
  options: Answers;
  updated_at: Date;
}

export async function getMapping(client: Runner, companyId: number, slug: string): Promise<SavedMapping | null> {
  const { rows } = await client.query<SavedMapping>(
    `SELECT account_mapping, options, updated_at FROM integration_settings WHERE company_id = $1 AND provider_slug = $2`,
    [companyId, slug],
  );
  if (!rows[0]) return null;
  return { ...rows[0], account_mapping: eachNested(rows[0].account_mapping, Array.isArray, fromRows) };
}

/** What was refused for want of an account is tried again with the next sync. */
export function saveMapping(
  companyId: number,
  slug: string,
  mapping: AccountMapping,
  answers: Answers,
  userId: number | null,
): Promise<true> {
  return transaction(async (client) => {
    await client.query(
      `INSERT INTO integration_settings (company_id, provider_slug, account_mapping, options, updated_by_user_id)
       VALUES ($1, $2, $3, $4, $5)
       ON CONFLICT (company_id, provider_slug) DO UPDATE SET account_mapping = excluded.account_mapping,
         options = excluded.options, updated_by_user_id = excluded.updated_by_user_id, updated_at = now()`,
      [companyId, slug, JSON.stringify(eachNested(mapping, isKeyed, toRows)), JSON.stringify(answers), userId],
    );
    await client.query(
      `UPDATE integration_events event SET status = 'pending', attempts = 0, error_message = NULL, processed_at = NULL
       FROM integration_connections connection
       WHERE connection.id = event.connection_id AND connection.company_id = $1 AND provider_slug = $2
         AND event.status IN ('skipped', 'failed') AND reason = ANY ($3)`,
      [companyId, slug, reasonsOfMapping],
    );
    return true as const;
  });
}

/** Why records are refused that another choice of accounts may let in. */
export const mappingIncomplete = 'mapping_incomplete';
export const booksRefused = 'books_refused';
const reasonsOfMapping = [mappingIncomplete, booksRefused];

/**
 * Books that move get new ids, and these are found by the names of members. Keys of a service say nothing of that, so a nested
 * field is stored as rows with an `account_id`.
 */
interface KeyedAccount {
  key: string;
  account_id: unknown;
}

const isKeyed = (value: unknown) => typeof value === 'object' && value !== null && !Array.isArray(value);
const toRows = (nested: unknown): KeyedAccount[] =>
  Object.entries(nested as object).map(([key, account_id]) => ({ key, account_id }));
const fromRows = (rows: unknown) =>
  Object.fromEntries((rows as KeyedAccount[]).map(({ key, account_id }) => [key, account_id]));

function eachNested(
  mapping: AccountMapping,
  isNested: (value: unknown) => boolean,
  change: (value: unknown) => unknown,
): AccountMapping {
  return Object.fromEntries(
    Object.entries(mapping).map(([field, value]) => [field, isNested(value) ? change(value) : value]),
  );
}
