// What other programs hear of documents.
import type { Transaction } from '../../frame/server/database.ts';
import { emitWebhook } from '../../frame/server/webhooks.ts';
import type { DocumentKind, DocumentRow } from './document-kind.ts';

/** Tells of the document after the commit, as it stands then: the row may still change until the transaction ends. */
export function announceDocument(
  client: Transaction,
  kind: DocumentKind,
  companyId: number,
  row: DocumentRow,
  what: 'created' | 'updated' | 'paid',
): void {
  client.afterCommit(() => {
    const columns = [kind.number.column, kind.dateColumn, kind.party.column, 'total_amount', 'currency', 'status'];
    const payload = Object.fromEntries(['id', ...columns].map((column) => [column, row[column]]));
    emitWebhook(companyId, `${kind.type}.${what}`, payload);
  });
}
