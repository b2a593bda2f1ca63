// Areas build on documents that others delete: an application for payment on the invoice of the one before. They hear of it
// before such a document goes.
import type { Transaction } from '../../frame/server/database.ts';
import type { DocumentRow } from './document-kind.ts';

type Listener = (client: Transaction, document: DocumentRow) => Promise<void>;

const listeners = new Map<string, Set<Listener>>();

/** For an area's `connect`. The listener runs in the transaction that deletes the document, and may refuse that. */
export function beforeDocumentGoes(type: string, listener: Listener): void {
  listeners.set(type, (listeners.get(type) ?? new Set()).add(listener));
}

export async function tellBeforeDocumentGoes(client: Transaction, type: string, document: DocumentRow): Promise<void> {
  for (const listener of listeners.get(type) ?? []) await listener(client, document);
}
