// What services have reported and nobody could record: people see why, and send it again or put it away.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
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

/** For what somebody has entered by hand, or doesn't need. Nobody records it any more, and its reason isn't listed again. */
export function putAwayItem({ companyId, actor }: Author, id: number): Promise<void> {
  return transaction(async (client) => {
    const { rows } = await client.query<{ connection_id: number; error_message: string | null }>(
      `UPDATE integration_events SET status = 'processed', put_away_at = now()
       WHERE id = $1 AND company_id = $2 AND status IN ('skipped', 'failed') RETURNING connection_id, error_message`,
      [id, companyId],
    );
    if (!rows[0]) throw notFound('Item not found');
    const { connection_id, error_message } = rows[0];
    const summary = `Skipped item put away: ${error_message}`;
    auditChange(client, companyId, actor, 'integration', connection_id, 'put_away', summary);
  });
}

/** The outside records that people have put away, with what was said of them then. */
export async function readPutAway(client: Runner, connectionId: number): Promise<Map<string, readonly string[]>> {
  const { rows } = await client.query<{ record_key: string; reasons: string[] }>(
    `SELECT record_key, array_agg(error_message) AS reasons FROM integration_events
     WHERE connection_id = $1 AND put_away_at IS NOT NULL AND record_key IS NOT NULL GROUP BY record_key`,
    [connectionId],
  );
  return new Map(rows.map(({ record_key, reasons }) => [record_key, reasons]));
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
