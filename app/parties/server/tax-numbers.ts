// The taxpayer numbers of vendors, one for each whatever screen it is typed in. They are stored encrypted; people and
// programs get '***-**-1234', and only tax forms that are filed carry them in full.
import { readText } from '../../frame/common/body-columns.ts';
import type { Runner } from '../../frame/server/database.ts';
import { decryptOrPlain, encrypt, isEncryptedSql, renewEncryptionKey } from '../../frame/server/encryption.ts';
import { isMask, maskOf } from '../../frame/server/identity-numbers.ts';
import type { Columns } from '../../frame/server/rows.ts';
import type { SchemaSection } from '../../frame/server/schema.ts';

/** What a request stores as the number: nothing where it says nothing, or sends back the mask that it was shown. */
export function taxNumberColumns(value: unknown): Columns {
  return value === undefined || isMask(value) ? {} : { tax_id: encrypt(readText(value)) };
}

/** The vendor as answers show it. */
export function maskTaxNumber<Row extends object>(vendor: Row): Row {
  const { tax_id: stored } = vendor as { tax_id?: string | null };
  return stored ? { ...vendor, tax_id: maskOf(stored) } : vendor;
}

/** In full, for the tax forms alone. Null also where it was stored under another installation's key. */
export function revealTaxNumber(stored: string | null): string | null {
  try {
    return decryptOrPlain(stored);
  } catch {
    return null;
  }
}

/** Older versions stored the numbers as they were typed, and so do their backups. */
export const taxNumberEncryption: SchemaSection = {
  name: 'taxpayer numbers of vendors',
  run: async (client) => {
    const { rows } = await client.query<{ id: number; tax_id: string }>(
      `SELECT id, tax_id FROM vendors WHERE NOT ${isEncryptedSql('tax_id')}`,
    );
    if (rows.length === 0) return;
    // A backup brings its own key along.
    await renewEncryptionKey((text, params) => client.query(text, params));
    await storeNumbers(client, rows);
  },
  tables: { vendors: { encrypted: ['tax_id'] } },
};

async function storeNumbers(client: Runner, vendors: readonly { id: number; tax_id: string }[]): Promise<void> {
  await client.query(
    `UPDATE vendors SET tax_id = given.number FROM unnest($1::integer[], $2::text[]) AS given (id, number)
     WHERE vendors.id = given.id`,
    [vendors.map(({ id }) => id), vendors.map(({ tax_id }) => encrypt(tax_id))],
  );
}
