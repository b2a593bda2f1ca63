// For which other company of the user's a customer or vendor stands. Documents keep that from the day they are written, so
// that consolidated books find what two companies billed each other.
import { database, type Runner } from '../../frame/server/database.ts';

export interface NamedParty {
  companyId: number;
  customerId?: number | null;
  /** Counts where no customer is named. */
  vendorId?: number | null;
}

/** Null for a party that stands for nobody, and for one that the company doesn't have. */
export async function deriveIcPartnerId(
  { companyId, customerId, vendorId }: NamedParty,
  client: Runner = database,
): Promise<number | null> {
  const [table, id] = customerId ? ['customers', customerId] : ['vendors', vendorId];
  if (!id) return null;
  const { rows } = await client.query<{ partner_id: number | null }>(
    `SELECT intercompany_partner_company_id AS partner_id FROM ${table} WHERE id = $1 AND company_id = $2`,
    [id, companyId],
  );
  return rows[0]?.partner_id ?? null;
}
