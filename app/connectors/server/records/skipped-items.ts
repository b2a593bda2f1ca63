// What services have reported and nobody could record: people see why, and send it again.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { database, type Runner, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { SkippedItem } from '../../common/integrations.ts';
import { repointObject } from './object-links.ts';

const mostListed = 200;

export async function listSkippedItems(companyId: number, slug: string): Promise<SkippedItem[]> {
  const { rows } = await database.query<SkippedItem>(
    `SELECT event.id, event_type, event.status, error_message, occurred_at, processed_at,
       payload -> '_stock_unmatched' AS stock_unmatched,
       COALESCE(payload ->> 'name', payload #>> '{order,number}', payload #>> '{refund,id}', payload #>> '{data,id}') AS reference,
       COALESCE(payload ->> 'id', payload #>> '{order,id}', payload #>> '{data,id}') AS external_id
     FROM integration_events event JOIN integration_connections connection ON connection.id = connection_id
     WHERE connection.company_id = $1 AND provider_slug = $2 AND event.status IN ('skipped', 'failed')
     ORDER BY occurred_at DESC NULLS LAST, event.id DESC LIMIT $3`,
    [companyId, slug, mostListed],
  );
  return rows;
}

/** Back among those that wait, as if it had just come. Whatever a pass is working on stays as it is. */
export async function retryItem(client: Runner, companyId: number, id: number): Promise<{ connection_id: number }> {
  const { rows } = await client.query<{ connection_id: number }>(
    `UPDATE integration_events SET status = 'pending', attempts = 0, error_message = NULL, processed_at = NULL
     WHERE id = $1 AND company_id = $2 AND status IN ('skipped', 'failed') RETURNING connection_id`,
    [id, companyId],
  );
  if (!rows[0]) throw notFound('Item not found');
  return rows[0];
}

/** Says which products a service's items are, for this sale and all later ones. Answers how many were chosen. */
export function matchItems(companyId: number, id: number, given: unknown): Promise<number> {
  const matches = (Array.isArray(given) ? given : []).flatMap((element) => {
    const { external_id, product_id } = fieldsOf(element);
    const [externalId, productId] = [String(external_id ?? '').slice(0, 255), readId(product_id)];
    return externalId && productId !== null ? [{ externalId, productId }] : [];
  });
  return transaction(async (client) => {
    const { connection_id: connectionId } = await retryItem(client, companyId, id);
    if (matches.length === 0) throw badRequest('Choose a product for at least one item.');
    const productIds = [...new Set(matches.map((match) => match.productId))];
    const { rowCount } = await client.query(
      'SELECT FROM products WHERE company_id = $1 AND id = ANY ($2) ORDER BY id FOR KEY SHARE',
      [companyId, productIds],
    );
    if (rowCount < productIds.length) throw badRequest('That product does not belong to this company.');
    for (const { externalId, productId: localId } of matches) {
      const link = { connectionId, companyId, externalType: 'catalog_item', externalId, localType: 'product', localId };
      await repointObject(client, link);
    }
    return matches.length;
  });
}
