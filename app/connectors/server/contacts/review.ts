// Clients of whom nobody but people can say which customer they are.
import type { Author } from '../../../frame/server/audit.ts';
import { database, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { requireOwn } from '../../../frame/server/rows.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import type { WaitingContact } from '../../common/integrations.ts';
import { connectors } from '../connectors.ts';
import { readConnections } from '../runtime/connector.ts';
import { takeConnectorTurn } from '../runtime/payment-list.ts';
import { createCustomerFrom, settleQuestion } from './contacts.ts';
import { type Contact, displayNameOf } from './decision.ts';
import { completeEntries } from './waiting-entries.ts';

/**
 * The list has no further pages. With 250 contacts pending, the 200 oldest are given; once some of
 * these are settled they are no longer pending, and newer ones move up.
 */
const mostListed = 200;

export async function listWaitingContacts(companyId: number, slug: string): Promise<WaitingContact[]> {
  const { rows } = await database.query<WaitingContact>(
    `SELECT id, external_id, external_name, external_email, external_postcode, candidates, basis, status, created_at
     FROM integration_client_matches WHERE company_id = $1 AND provider_slug = $2 AND status = 'pending'
     ORDER BY created_at, id LIMIT $3`,
    [companyId, slug, mostListed],
  );
  return rows;
}

/**
 * The customer is read from the raw request value before any transaction begins, so a missing or
 * unreadable id takes no lock and leaves the contact pending.
 */
export async function linkWaitingContact(author: Author, id: number, given: unknown): Promise<number> {
  const customerId = readId(given);
  if (!customerId) throw badRequest('Choose a customer to link to.');
  return settle(author, id, async (client, match) => {
    // The id comes from the request, so it is checked against the author's company before the
    // answer is stored with it.
    await requireOwn(client, author.companyId, { customers: [customerId] });
    await settleQuestion(client, author, match, 'linked', customerId);
    return customerId;
  });
}

export function addWaitingContact(author: Author, id: number): Promise<number> {
  return settle(author, id, async (client, match) => {
    // Checked before anything is written. The refusal ends the transaction, and the contact stays
    // pending, so that it can still be linked.
    if (!displayNameOf(match.external_payload))
      throw badRequest('This contact has no name. Link it to a customer, or name it where it comes from.');
    // Customer and answer are written with the same client: if the second step fails, no customer
    // is left behind for a contact that is still pending.
    const customerId = await createCustomerFrom(client, author, match.external_payload);
    await settleQuestion(client, author, match, 'created', customerId);
    return customerId;
  });
}

interface Match {
  connection_id: number;
  provider_slug: string;
  external_id: string;
  external_payload: Contact;
}

/** Two clicks, two people and a running sync settle the same contact one after the other: the first one counts. */
async function settle(
  { companyId }: Author,
  id: number,
  work: (client: Transaction, match: Match) => Promise<number>,
): Promise<number> {
  const { customerId, slug } = await journalTransaction(async (client) => {
    // Linking and creating both come through here, so they take the connector turn and then the
    // row lock in the same order.
    await takeConnectorTurn(client, companyId);
    // A second call for the same contact waits at FOR UPDATE. Once the first has committed, the
    // row is no longer pending, so the second gets no row and is refused below before its work
    // runs.
    const { rows } = await client.query<Match>(
      `SELECT connection_id, provider_slug, external_id, external_payload FROM integration_client_matches
       WHERE id = $1 AND company_id = $2 AND status = 'pending' FOR UPDATE`,
      [id, companyId],
    );
    if (!rows[0]) throw notFound('That contact is not awaiting review.');
    return { customerId: await work(client, rows[0]), slug: rows[0].provider_slug };
  });
  const connector = connectors.find((each) => each.slug === slug)!;
  // Runs after the commit because completeEntries reads through the pool, where uncommitted
  // customers would not be seen. It logs what a connector's onPosted fails at and keeps that entry
  // for another try, so such a failure doesn't undo the answer.
  for (const connection of await readConnections(database, companyId, slug))
    await completeEntries(connector, connection);
  return customerId;
}
