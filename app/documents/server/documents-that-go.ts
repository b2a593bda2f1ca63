// Areas build on documents that others change and delete: an application for payment on the invoice of the one before. They
// hear of it, and may refuse that.
import type { Transaction } from '../../frame/server/database.ts';
import type { DocumentRow } from './document-kind.ts';

type Listener = (client: Transaction, document: DocumentRow) => Promise<void>;

const listeners = { change: new Map<string, Set<Listener>>(), deletion: new Map<string, Set<Listener>>() };

const listen = (event: keyof typeof listeners) => (type: string, listener: Listener) => {
  listeners[event].set(type, (listeners[event].get(type) ?? new Set()).add(listener));
};

const tell = (event: keyof typeof listeners) => async (client: Transaction, type: string, document: DocumentRow) => {
  for (const listener of listeners[event].get(type) ?? []) await listener(client, document);
};

/** For an area's `connect`. The listener runs in the transaction that deletes the document. */
export const beforeDocumentGoes = listen('deletion');
export const tellBeforeDocumentGoes = tell('deletion');

/** For an area's `connect`. The listener runs in the transaction that changes the document, which it gets as it is now. */
export const whenDocumentChanges = listen('change');
export const tellDocumentChanged = tell('change');
