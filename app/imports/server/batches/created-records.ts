// The records that a batch created beside entries and documents. What anything else uses stays.
import type { Transaction } from '../../../frame/server/database.ts';

/**
 * The order matters, because a record that is still referred to stays. Accounts come last, so that
 * the records removed before them no longer hold them back. Employees, products and classes are
 * removed as well but not counted in the result.
 */
export async function removeRecords(
  client: Transaction,
  companyId: number,
  batchId: number,
): Promise<{ accounts: number; customers: number; vendors: number }> {
  // Joins the conditions for one kind of record: this batch created it, the extra condition holds,
  // and no foreign key found by usesOf points at it.
  const remove = async (type: string, table: string, condition = 'TRUE') => {
    const isUsed = await usesOf(client, table, 'record.id');
    return removeAll(
      client,
      companyId,
      batchId,
      table,
      type,
      `record.id = record_id AND ${condition} AND NOT (${isUsed})`,
    );
  };
  await remove('employee', 'employees');
  await remove('product', 'products');
  await removeClasses(client, companyId, batchId);
  // Entries name their customer or vendor by a pair of type and id, so this is asked for
  // separately from the foreign keys that usesOf finds.
  const isNamed = (type: string) =>
    `NOT EXISTS (SELECT FROM transactions WHERE entity_id = record.id AND entity_type = '${type}')
      AND NOT EXISTS (SELECT FROM transaction_entries WHERE entity_id = record.id AND entity_type = '${type}')`;
  const customers = await remove('customer', 'customers', isNamed('customer'));
  const vendors = await remove('vendor', 'vendors', isNamed('vendor'));
  const accounts = await remove('account', 'accounts');
  return { accounts, customers, vendors };
}

/** A class stands in two lists, of which documents may use either. */
async function removeClasses(client: Transaction, companyId: number, batchId: number): Promise<void> {
  const isValueUsed = await usesOf(client, 'tracking_dimension_values', 'record.id');
  const isClassUsed = await usesOf(client, 'classes', 'legacy_id');
  // The value in the dimension list is tied to its class by `legacy_id`. It goes only if neither
  // of the two is used, since a document may refer to the class while the value looks free.
  const condition = `legacy_kind = 'class' AND legacy_id = record_id AND NOT (${isValueUsed}) AND NOT (${isClassUsed})`;
  await removeAll(client, companyId, batchId, 'tracking_dimension_values', 'class', condition);
  // Values go first, and a class whose value had to stay stays too. Without this check a class
  // could vanish while its counterpart remained.
  const isLeft = "EXISTS (SELECT FROM tracking_dimension_values WHERE legacy_kind = 'class' AND legacy_id = record.id)";
  const isUsed = await usesOf(client, 'classes', 'record.id');
  await removeAll(
    client,
    companyId,
    batchId,
    'classes',
    'class',
    `record.id = record_id AND NOT ${isLeft} AND NOT (${isUsed})`,
  );
}

/** A parent is free once those below it are gone. */
async function removeAll(
  client: Transaction,
  companyId: number,
  batchId: number,
  table: string,
  type: string,
  condition: string,
): Promise<number> {
  // One DELETE judges the rows as they stood when it began, so a parent still counts as used while
  // its child goes. With A above B above C, the passes remove C, then B, then A, and a fourth
  // finds nothing and ends the loop.
  let removed = 0;
  for (;;) {
    const { rowCount } = await client.query(
      `DELETE FROM ${table} record USING import_records created
       WHERE batch_id = $1 AND record_type = $2 AND record.company_id = $3 AND ${condition}`,
      [batchId, type, companyId],
    );
    if (rowCount === 0) return removed;
    removed += rowCount;
  }
}

/** Says whether anything refers to a record of the table. What belongs to the record itself goes with it. */
async function usesOf(client: Transaction, table: string, id: string): Promise<string> {
  // Builds SQL text from the catalog, one EXISTS for each foreign key of a single column that
  // points at the table. Keys that cascade on delete are left out, as their rows belong to the
  // record. `id` goes into the text as an expression, so it has to be a column name written in the
  // code.
  const { rows } = await client.query<{ use: string }>(
    `SELECT format('EXISTS (SELECT FROM %s other WHERE other.%I = ${id})', conrelid::regclass, attname) AS use
     FROM pg_constraint JOIN pg_attribute ON attrelid = conrelid AND attnum = conkey[1]
     WHERE contype = 'f' AND confrelid = $1::regclass AND confdeltype <> 'c' AND array_length(conkey, 1) = 1
     ORDER BY 1`,
    [table],
  );
  // A table that nothing refers to yields FALSE, since the callers put the text into NOT (...),
  // which may not be empty.
  return rows.map((row) => row.use).join(' OR ') || 'FALSE';
}
