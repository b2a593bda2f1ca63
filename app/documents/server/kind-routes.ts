// The routes by which people list, read, write, correct and delete the documents of a kind.
import { type Author, authorOf } from '../../frame/server/audit.ts';
import { database } from '../../frame/server/database.ts';
import { type CompanyCall, created, pathId, type Route, readId } from '../../frame/server/routes.ts';
import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';
import { type DocumentKind, missingSentence, titleOf } from './document-kind.ts';
import { findDocumentOfEntry, type ListQuery, listDocuments, readDocument } from './document-reads.ts';
import { changeOnce, createOnce, removeDocument } from './document-saves.ts';
import { proposeNumber } from './numbers.ts';

/** What this kind does in its own way. */
export interface OwnHandlers {
  /**
   * A handler given here replaces the default of `kindRoutes` entirely: nothing of the default
   * runs beside it.
   */
  list?(companyId: number, query: ListQuery): unknown;
  proposeNumber?(companyId: number): unknown;
  read?(companyId: number, id: number): unknown;
  /**
   * Its result goes through `created`, whereas that of `change` is answered as it stands.
   */
  create?(author: Author, body: unknown): Promise<unknown>;
  change?(author: Author, id: number, body: unknown): Promise<unknown>;
  /**
   * The years come out under `reopenedYears`, beside the message that the route writes itself.
   */
  remove?(author: Author, id: number): Promise<ReopenedYear[]>;
}

/** `path` is that of all documents: '/api/invoices'. */
export function kindRoutes(kind: DocumentKind, path: string, own: OwnHandlers = {}): Route[] {
  const { type, number } = kind;
  // The three routes with an id share this, so that they all pass on the kind's own sentence for a
  // missing document.
  const idOf = (call: CompanyCall) => pathId(call, missingSentence(kind));
  // The plural is the type with an 's': 'invoice' gives 'Failed to fetch invoices'. Creating and
  // changing share `save`.
  const failure = { list: `Failed to fetch ${type}s`, read: `Failed to fetch ${type}`, save: `Failed to save ${type}` };
  // A default steps in only where `own` leaves a handler out. `proposeNumber` is renamed to
  // `propose` because its default calls the imported function of that name, which a local one
  // would hide.
  const {
    list = (companyId, query) => listDocuments(kind, companyId, query),
    proposeNumber: propose = async (companyId) => ({ [number.column]: await proposeNumber(database, companyId, kind) }),
    read = (companyId, id) => readDocument(kind, companyId, id),
    create = (author, body) => createOnce(kind, author, body),
    change = (author, id, body) => changeOnce(kind, author, id, body),
    remove = (author, id) => removeDocument(kind, author, id),
  } = own;
  // `/next-number` stands ahead of `/:id`, whose pattern it fits as well. Keep that order, for a
  // router that takes the first match would otherwise read 'next-number' as an id.
  return [
    { method: 'GET', path, failure: failure.list, handle: ({ companyId, query }) => list(companyId, query) },
    {
      method: 'GET',
      path: `${path}/next-number`,
      failure: `Failed to suggest next ${type} number`,
      handle: ({ companyId }) => propose(companyId),
    },
    {
      method: 'GET',
      path: `${path}/:id`,
      failure: failure.read,
      handle: (call) => read(call.companyId, idOf(call)),
    },
    {
      method: 'POST',
      path,
      failure: failure.save,
      handle: async (call) => created(await create(authorOf(call), call.body)),
    },
    {
      method: 'PUT',
      path: `${path}/:id`,
      failure: failure.save,
      handle: (call) => change(authorOf(call), idOf(call), call.body),
    },
    {
      method: 'DELETE',
      path: `${path}/:id`,
      failure: `Failed to delete ${type}`,
      // The answer is complete only once `remove` has finished, so a refused deletion never
      // reports success.
      handle: async (call) => ({
        message: `${titleOf(kind)} deleted successfully`,
        reopenedYears: await remove(authorOf(call), idOf(call)),
      }),
    },
  ];
}

/** Leads from a journal entry to the document that it belongs to, whose id is answered as `invoice_id`. */
export function entryRoute(kind: DocumentKind, path: string): Route {
  return {
    method: 'GET',
    path: `${path}/by-transaction/:transactionId`,
    failure: `Failed to fetch ${kind.type}`,
    // If `readId` yields null, the query compares `transaction_id` with NULL, which holds for no
    // row, and the answer is the same refusal as for an entry without a document.
    handle: async (call) => ({
      [kind.itemOwner]: await findDocumentOfEntry(kind, call.companyId, readId(call.params.transactionId)),
    }),
  };
}
