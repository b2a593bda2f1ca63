// What a law firm bills in Clio, with its clients and matters.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { type Transaction, transaction } from '../../../frame/server/database.ts';
import { createMatter } from '../../../law/server/matters/matters.ts';
import { authorOfCompany } from '../../../receivables/server/company-author.ts';
import { resolveWhatCan } from '../contacts/contacts.ts';
import type { Contact } from '../contacts/decision.ts';
import { findLinkedObject, repointObject } from '../records/object-links.ts';
import type { ConnectionRow, Connector, ConnectorEntry, Handler, PostedRecord } from '../runtime/connector.ts';
import { takeConnectorTurn } from '../runtime/payment-list.ts';
import { buildBillEntries, type ClioClient, type ClioEntry, type ClioMatter, normalizeBill } from './clio-bills.ts';
import { clioMapping } from './clio-mapping.ts';

/**
 * Both events use the same handler, so an update is read as a whole bill and not as a change to an
 * earlier one.
 */
const bill: Handler = { type: 'bill', normalize: normalizeBill, build: buildBillEntries };

export const clio: Connector = {
  slug: 'clio',
  label: 'Clio',
  emoji: '⚖️',
  mapping: clioMapping,
  isHydrated: true,
  handlers: { 'bill.created': bill, 'bill.updated': bill },
  // The id is that of the record inside the event, so a bill's creation and its later updates lead
  // to the same record.
  externalIdOf: (payload) => readText(fieldsOf(payload.data).id),
  resolveCustomers,
  onPosted: tagMatter,
};

const contactOf = ({ id, name, emails }: ClioClient): Contact => {
  return { id, name, emails, company_name: null, first_name: null, last_name: null, phones: [], address: null };
};

/**
 * Clients are gathered by id first, so a bill and its payment ask about their shared client once
 * and both receive the answer. An entry without a client, or whose client is not linked yet, is
 * missing from the result; callers must not expect every entry in it.
 */
async function resolveCustomers(
  client: Transaction,
  connection: ConnectionRow,
  entries: readonly ConnectorEntry[],
  author: Author,
): Promise<Map<ConnectorEntry, number>> {
  const clients = new Map(
    (entries as readonly ClioEntry[]).flatMap((entry) => (entry.client ? [[entry.client.id, entry.client]] : [])),
  );
  const resolved = await resolveWhatCan(client, author, connection, [...clients.values()].map(contactOf));
  return new Map(
    entries.flatMap((entry): [ConnectorEntry, number][] => {
      const resolution = resolved.get((entry as ClioEntry).client?.id ?? '');
      return resolution?.status === 'linked' ? [[entry, resolution.customer_id]] : [];
    }),
  );
}

/** It only adds to an entry that stands. */
async function tagMatter({ companyId, connection, entry, transactionId }: PostedRecord): Promise<void> {
  const { matters, matter_external_id: matterId } = entry as ClioEntry;
  if (!matterId) return;
  const author = await authorOfCompany(companyId);
  // An entry can name a matter whose details did not come with it. The id alone is enough, since
  // `ensureMatter` can form a number and a name from it.
  const external = matters.find((matter) => matter.id === matterId) ?? {
    id: matterId,
    display_number: null,
    description: null,
  };
  await transaction(async (client) => {
    // `ensureMatter` looks for a matter and creates one if there is none. The turn is taken before
    // both steps, in the transaction that holds them.
    await takeConnectorTurn(client, companyId);
    const { rows } = await client.query<{ entity_type: string | null; entity_id: number | null; date: string }>(
      'SELECT entity_type, entity_id, transaction_date AS date FROM transactions WHERE id = $1',
      [transactionId],
    );
    // A matter always belongs to a client.
    if (rows[0]?.entity_type !== 'customer' || !rows[0].entity_id) return;
    const { entity_id: customerId, date } = rows[0];
    // The date of the entry serves as the opening date if the matter has to be created.
    const id = await ensureMatter(client, author, connection, external, customerId, date);
    // A matter that the entry already has is kept. When no matter could be had, the entry simply
    // stays untagged.
    if (id !== null)
      await client.query('UPDATE transactions SET matter_id = $2 WHERE id = $1 AND matter_id IS NULL', [
        transactionId,
        id,
      ]);
  });
}

/** The matter that stands for the one there: linked, entered by hand under the same number, or new. */
export async function ensureMatter(
  client: Transaction,
  author: Author,
  connection: Pick<ConnectionRow, 'id' | 'company_id'>,
  external: ClioMatter,
  customerId: number,
  openedDate: string | null,
): Promise<number | null> {
  const { companyId } = author;
  const link = await findLinkedObject(client, connection.id, 'matter', external.id);
  // A link without a usable local matter does not end the search. The steps below then find or
  // create one and point the link at it.
  if (link?.local_type === 'matter' && link.local_id) return link.local_id;
  // A matter with id 42 and no number of its own becomes CLIO-42. The number is cut before the
  // search, so a long one is looked up in the same form in which it is stored.
  const matter_number = (external.display_number ?? `CLIO-${external.id}`).slice(0, 100);
  // The customer is part of the search, so a matter with the same number under another customer is
  // not taken.
  const { rows } = await client.query<{ id: number }>(
    'SELECT id FROM matters WHERE company_id = $1 AND customer_id = $2 AND matter_number = $3',
    [companyId, customerId, matter_number],
  );
  const body = {
    customer_id: customerId,
    matter_number,
    matter_name: (external.description ?? external.display_number ?? `Clio matter ${external.id}`).slice(0, 255),
    description: external.description,
    opened_date: openedDate ?? todayLocal(),
    notes: 'Created from Clio.',
  };
  // A failed statement makes PostgreSQL refuse the rest of a transaction. The savepoint undoes
  // only the failed creation, so the caller's transaction can go on, and the error turns into
  // null.
  const localId =
    rows[0]?.id ??
    (await client
      .savepoint(() => createMatter(client, author, body))
      .then((matter) => matter.id)
      .catch((error: Error) => {
        console.warn('[Clio] could not create matter', matter_number, error.message);
        return null;
      }));
  // Nothing is linked after a failure, so a later entry of the same matter tries again.
  if (localId === null) return null;
  // This also links a matter that was entered by hand. From then on it is found by its link, even
  // if its number is changed in the books.
  await repointObject(client, {
    connectionId: connection.id,
    companyId,
    externalType: 'matter',
    externalId: external.id,
    localType: 'matter',
    localId,
  });
  return localId;
}
