// What books of older versions leave unsaid, for all companies or for one.
import type { Runner } from '../../frame/server/database.ts';
import { createBuiltInDimensions } from '../../ledger/server/dimensions/built-in-dimensions.ts';
import { mirrorMissingEntries } from '../../ledger/server/dimensions/tracking-lists.ts';

/** For a company whose books have just come out of a file. `hasDimensions`: the file's version knew them. */
export async function completeOlderBooks(client: Runner, companyId: number, hasDimensions: boolean): Promise<void> {
  await client.query(giveEntriesSql(companyId) + settleClosingsSql(companyId));
  if (hasDimensions) return;
  await createBuiltInDimensions(client, companyId);
  await mirrorMissingEntries(client);
  await client.query(assignTagsSql(companyId));
}

/**
 * Rows that have just been written have no statistics. The database then takes them for few, and would read all of a
 * company's documents again for each of its entries.
 */
const joinUnknown = (statements: string): string =>
  `SET LOCAL enable_nestloop = off; ${statements} SET LOCAL enable_nestloop TO DEFAULT;`;

const ofCompany = (row: string, companyId?: number): string =>
  companyId === undefined ? 'true' : `${row}.company_id = ${Number(companyId)}`;

/** Documents kept class and location in columns alone, before these became two tracking dimensions among others. */
export const assignTagsSql = (companyId?: number): string => {
  const documents = [
    ['transaction', 'transactions'],
    ['invoice', 'invoices'],
    ['bill', 'bills'],
  ];
  const statements = documents
    .flatMap(([entityType, table]) =>
      ['class', 'location'].map(
        (kind) => `
          INSERT INTO tracking_assignments (company_id, dimension_id, value_id, entity_type, entity_id)
          SELECT document.company_id, dimension.id, value.id, '${entityType}', document.id
          FROM ${table} document
          JOIN tracking_dimension_values value ON value.legacy_kind = '${kind}' AND value.legacy_id = document.${kind}_id
          JOIN tracking_dimensions dimension ON dimension.id = value.dimension_id
            AND dimension.company_id = document.company_id AND dimension.dimension_key = '${kind}'
          WHERE ${ofCompany('document', companyId)}
          ON CONFLICT DO NOTHING;`,
      ),
    )
    .join('');
  return joinUnknown(statements);
};

/** Without an owner an entry could be voided behind its document's back. */
export const giveEntriesSql = (companyId?: number): string =>
  joinUnknown(`
  ${giveTo('invoice', 'invoices', companyId)}
  ${giveTo('bill', 'bills', companyId)}
  ${giveTo('payment', 'customer_payments', companyId)}
  -- One payment may be of several bills.
  UPDATE transactions entry SET owner_type = 'bill payment', owner_id = id
  WHERE owner_type IS NULL AND NOT is_voided AND ${ofCompany('entry', companyId)}
    AND id IN (SELECT transaction_id FROM bill_payments);`);

/** An entry that several documents name stays as it is. */
const giveTo = (ownerType: string, table: string, companyId?: number): string => `
  UPDATE transactions entry SET owner_type = '${ownerType}', owner_id = document.id
  FROM ${table} document
  WHERE document.transaction_id = entry.id AND document.company_id = entry.company_id
    AND entry.owner_type IS NULL AND NOT entry.is_voided AND ${ofCompany('entry', companyId)}
    AND NOT EXISTS (SELECT FROM ${table} other WHERE other.transaction_id = entry.id AND other.id <> document.id);`;

/** Closings own their entry, and each covers its own time: else a change in an old year would reopen all later ones. */
export const settleClosingsSql = (companyId?: number): string =>
  joinUnknown(`
  UPDATE transactions entry SET owner_type = 'year closing', owner_id = closing.id
  FROM (
    -- Two closings may name one entry.
    SELECT company_id, closing_transaction_id, min(id) AS id FROM fiscal_year_closings
    GROUP BY company_id, closing_transaction_id
  ) closing
  WHERE closing.closing_transaction_id = entry.id AND closing.company_id = entry.company_id
    AND entry.owner_type IS NULL AND NOT entry.is_voided AND ${ofCompany('entry', companyId)};
  UPDATE fiscal_year_closings closing SET covers_from = earlier.last_day + 1
  FROM (
    SELECT later.id, max(former.fiscal_year_end) AS last_day
    FROM fiscal_year_closings later JOIN fiscal_year_closings former
      ON former.company_id = later.company_id AND former.fiscal_year_end < later.fiscal_year_end
    GROUP BY later.id
  ) earlier
  WHERE earlier.id = closing.id AND closing.covers_from IS NULL AND ${ofCompany('closing', companyId)};`);
