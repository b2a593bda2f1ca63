// Clients of outside services become customers here, each one. A link remembers which, and leads all their entries there.
import { countOf } from '../../../frame/common/words.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { isDeadlock } from '../../../ledger/server/journal/balances.ts';
import { customerKind } from '../../../parties/common/party-kinds.ts';
import { createUnderFreeName } from '../../../parties/server/parties.ts';
import type { ConnectionRow } from '../runtime/connector.ts';
import { normalizeEmail } from './comparable.ts';
import { type Candidate, type Contact, CustomerIndex, decide, displayNameOf } from './decision.ts';
import { giveCustomers } from './waiting-entries.ts';

/**
 * 'linked' tells the basis in words, 'pending_review' means that a question is stored for people,
 * and 'unmatched' that there was no name to file a customer under.
 */
export type Resolution =
  | { status: 'linked'; customer_id: number; basis: string }
  | { status: 'pending_review' }
  | { status: 'unmatched'; reason: string };

type Connection = Pick<ConnectionRow, 'id' | 'company_id' | 'provider_slug'>;

/** Only customers that are used; those put aside were put aside for a reason. */
export async function loadCandidates(client: Runner, companyId: number): Promise<Candidate[]> {
  // The addresses of contacts are gathered per customer before the join, so that a customer with
  // three contacts is still one row. The left join keeps customers without contacts, and COALESCE
  // gives them an empty array, which the index can spread where null would fail.
  const { rows } = await client.query<Candidate>(
    `SELECT customer.id, customer_name, company_name, customer.email, zip, COALESCE(contact_emails, '{}') AS contact_emails
     FROM customers customer LEFT JOIN (
       SELECT customer_id, array_agg(DISTINCT lower(email)) AS contact_emails FROM customer_contacts
       WHERE company_id = $1 AND email <> '' GROUP BY customer_id
     ) contact ON customer_id = customer.id
     WHERE company_id = $1 AND is_active`,
    [companyId],
  );
  return rows;
}

/**
 * Decides for many clients at once, in one's turn (`takeConnectorTurn`): whoever decides at the same moment would make other
 * customers of the same clients.
 */
export async function resolveExternalClients(
  client: Transaction,
  author: Author,
  connection: Connection,
  contacts: readonly Contact[],
): Promise<Map<string, Resolution>> {
  // A link outranks all comparing: a client linked once stays with its customer even if the name
  // or address has changed since.
  const linked = await findLinkedCustomers(
    client,
    connection.id,
    contacts.map((contact) => contact.id),
  );
  const resolved = new Map<string, Resolution>();
  for (const [id, customer_id] of linked) resolved.set(id, { status: 'linked', customer_id, basis: 'already linked' });
  const unknown = contacts.filter((contact) => !linked.has(contact.id));
  // In most passes nobody may be new, and then the customers needn't be loaded and indexed.
  if (unknown.length === 0) return resolved;
  // Built once for the whole batch. Customers created on the way are added to it, so later
  // contacts are compared with them as well.
  const customers = await CustomerIndex.of(await loadCandidates(client, connection.company_id));
  const known = new Map<string, number>();
  for (const contact of unknown) {
    // A client that appears twice in the batch is decided once, by its first contact.
    if (resolved.has(contact.id)) continue;
    const resolution = await resolve(client, author, connection, contact, customers);
    resolved.set(contact.id, resolution);
    if (resolution.status === 'linked') known.set(contact.id, resolution.customer_id);
  }
  // Called once, after all links are written, and only with clients linked just now; those found
  // linked at the start aren't passed on.
  await giveCustomers(client, connection, known);
  return resolved;
}

/** The same while money is recorded: a client who can't be put on file keeps neither others from it nor the entry from the books. */
export async function resolveWhatCan(
  client: Transaction,
  author: Author,
  connection: Connection,
  contacts: readonly Contact[],
): Promise<Map<string, Resolution>> {
  try {
    // The savepoint undoes what the failed batch had written and leaves the surrounding
    // transaction usable, so the money can still be recorded.
    return await client.savepoint(() => resolveExternalClients(client, author, connection, contacts));
  } catch (error) {
    // A deadlock isn't the fault of one client, so trying them one by one would be no answer to
    // it; it is left to the caller.
    if (isDeadlock(error)) throw error;
    // With a single contact the culprit is found. It is missing from the map, which callers have
    // to read as no customer.
    if (contacts.length === 1) {
      console.error('[Integrations] client resolution failed, posting unattached:', (error as Error).message);
      return new Map();
    }
    const resolved = new Map<string, Resolution>();
    // Each contact runs again in a savepoint of its own. If the second of three fails, the batch
    // is undone, then the first and third are resolved and only the second is missing. This goes
    // one level deep, as a single contact isn't split further.
    for (const contact of contacts)
      for (const [id, resolution] of await resolveWhatCan(client, author, connection, [contact]))
        resolved.set(id, resolution);
    return resolved;
  }
}

/**
 * Carries out the decision: it stores a question, links the client, or creates a customer and
 * links that.
 */
async function resolve(
  client: Transaction,
  author: Author,
  connection: Connection,
  contact: Contact,
  customers: CustomerIndex,
): Promise<Resolution> {
  const decision = decide(contact, customers);
  if (decision.kind === 'ask') {
    // No link is written, so the client is decided afresh whenever it comes again, and may then be
    // linked if more is known.
    await askPeople(client, connection, contact, decision.basis, decision.candidates);
    return { status: 'pending_review' };
  }
  if (decision.kind === 'link') {
    const { customerId, basis } = decision;
    await linkExternalClient(client, connection, contact.id, customerId);
    // An earlier pass may have asked about this client; the question is closed so that nobody
    // answers what is settled. The null says that no person did it.
    await closeQuestion(client, connection, contact.id, 'linked', customerId, null);
    return { status: 'linked', customer_id: customerId, basis: basis.replaceAll('_', ' ') };
  }
  // Checked only here, because a client without a name can still raise a question by its address.
  if (!displayNameOf(contact)) return { status: 'unmatched', reason: 'the contact has no name' };
  const customerId = await createCustomerFrom(client, author, contact);
  await linkExternalClient(client, connection, contact.id, customerId);
  await closeQuestion(client, connection, contact.id, 'created', customerId, null);
  // Without this, a second client of the batch with the same name and address would become a
  // second customer. It goes in under the contact's own name, even if the customer was filed as
  // 'Ann Lee (Leeds)', as that is what the next contact is compared by.
  customers.add({
    id: customerId,
    customer_name: displayNameOf(contact)!,
    company_name: contact.company_name,
    email: contact.emails[0] ?? null,
    zip: contact.address?.postcode ?? null,
    contact_emails: contact.emails,
  });
  return { status: 'linked', customer_id: customerId, basis: 'new customer' };
}

/** The customers of these clients. One that has been deleted since counts as none: the journal would refuse its entries. */
export async function findLinkedCustomers(
  client: Runner,
  connectionId: number,
  externalIds: readonly string[],
): Promise<Map<string, number>> {
  if (externalIds.length === 0) return new Map();
  // The join drops links whose customer no longer exists. Such a client is then decided again, and
  // the upsert of the link points it to the new customer. Whether a customer is active isn't
  // asked, so existing links to inactive ones still hold.
  const { rows } = await client.query<{ external_id: string; customer_id: number }>(
    `SELECT external_id, customer.id AS customer_id
     FROM integration_object_map link JOIN customers customer ON customer.id = local_id AND customer.company_id = link.company_id
     WHERE connection_id = $1 AND external_type = 'client' AND local_type = 'customer' AND external_id = ANY ($2)`,
    [connectionId, [...new Set(externalIds)]],
  );
  return new Map(rows.map((link) => [link.external_id, link.customer_id]));
}

/** Links the client, or moves its link to another customer. */
async function linkExternalClient(
  client: Transaction,
  { id, company_id }: Pick<Connection, 'id' | 'company_id'>,
  externalId: string,
  customerId: number,
): Promise<void> {
  // A client has one link per connection, so a second one replaces the customer instead of adding
  // a row.
  await client.query(
    `INSERT INTO integration_object_map (connection_id, company_id, external_type, external_id, local_type, local_id)
     VALUES ($1, $2, 'client', $3, 'customer', $4)
     ON CONFLICT (connection_id, external_type, external_id) DO UPDATE SET local_type = 'customer', local_id = excluded.local_id`,
    [id, company_id, externalId, customerId],
  );
}

/** As long as the columns of customers take. */
const cut = (text: string | null | undefined, length: number) => text?.trim().slice(0, length) || null;

export async function createCustomerFrom(client: Transaction, author: Author, contact: Contact): Promise<number> {
  // Cut to 200 to leave room for what is added to tell names apart: with a city of 50 letters, a
  // blank and brackets, it comes to 253.
  const base = displayNameOf(contact)?.slice(0, 200);
  if (!base) throw new Error('Cannot create a customer with no name');
  const { street, city, state, postcode, country } = contact.address ?? {};
  const told = [city, postcode].flatMap((part) => cut(part, 50) ?? []);
  // Tried in this order, from the most telling to the least. Ann Lee of Leeds, LS1 4AP gives 'Ann
  // Lee', 'Ann Lee (Leeds)', 'Ann Lee (LS1 4AP)', then 'Ann Lee (2)' to 'Ann Lee (20)': 22 names
  // at most.
  const names = [base, ...told.map((part) => `${base} (${part})`)];
  for (let number = 2; number <= 20; number += 1) names.push(`${base} (${number})`);
  // The address is the first that has the form of one, in the spelling of the service. It isn't
  // cut like the other texts, as a shortened address would be a different one.
  const columns = {
    company_name: cut(contact.company_name, 100),
    first_name: cut(contact.first_name, 255),
    last_name: cut(contact.last_name, 255),
    email: contact.emails.find((email) => normalizeEmail(email))?.trim() ?? null,
    phone: cut(contact.phones[0], 50),
    address: cut(street, 255),
    city: cut(city, 50),
    state: cut(state, 50),
    zip: cut(postcode, 20),
    country: cut(country, 100),
    notes: 'Imported from a connected integration.',
  };
  const id = await createUnderFreeName(client, customerKind, author.companyId, names, columns, author.actor);
  // Under `resolveWhatCan` this costs only the one client its customer, not the whole batch.
  if (id === null) throw new Error(`Could not find an unused customer name for "${base}"`);
  return id;
}

/**
 * Limits what is stored with a question. The decision itself has seen all candidates.
 */
const mostCandidates = 10;

/** Each client is asked about once, with what is known of it now. */
async function askPeople(
  client: Runner,
  { id, company_id, provider_slug }: Connection,
  contact: Contact,
  basis: string,
  candidates: readonly Candidate[],
): Promise<void> {
  // A customer without an address of its own shows the first of its contacts, so that people have
  // something to compare.
  const shown = candidates.slice(0, mostCandidates).map((each) => {
    return {
      id: each.id,
      customer_name: each.customer_name,
      email: each.email ?? each.contact_emails[0],
      zip: each.zip,
    };
  });
  // Only a pending question is overwritten. One that was settled stays as a record, and the same
  // client can be asked about again in a new row.
  await client.query(
    `INSERT INTO integration_client_matches (company_id, connection_id, provider_slug, external_id, external_name, external_email,
       external_postcode, external_payload, candidates, basis)
     VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10)
     ON CONFLICT (connection_id, external_id) WHERE status = 'pending' DO UPDATE SET external_name = excluded.external_name,
       external_email = excluded.external_email, external_postcode = excluded.external_postcode,
       external_payload = excluded.external_payload, candidates = excluded.candidates, basis = excluded.basis`,
    [
      company_id,
      id,
      provider_slug,
      contact.id,
      displayNameOf(contact),
      contact.emails[0] ?? null,
      contact.address?.postcode ?? null,
      JSON.stringify(contact),
      JSON.stringify(shown),
      basis,
    ],
  );
}

async function closeQuestion(
  client: Runner,
  { id }: Pick<Connection, 'id'>,
  externalId: string,
  status: 'linked' | 'created',
  customerId: number,
  userId: number | null,
): Promise<void> {
  // Changes nothing when no question is pending, which is the usual case for a client linked at
  // first sight.
  await client.query(
    `UPDATE integration_client_matches SET status = $3, resolved_customer_id = $4, resolved_by_user_id = $5, resolved_at = now()
     WHERE connection_id = $1 AND external_id = $2 AND status = 'pending'`,
    [id, externalId, status, customerId, userId],
  );
}

/** What somebody has said of a waiting client. */
export async function settleQuestion(
  client: Transaction,
  author: Author,
  match: { connection_id: number; external_id: string },
  status: 'linked' | 'created',
  customerId: number,
): Promise<void> {
  // The customer must exist already, also for 'created', as this only links it.
  const { companyId, userId, actor } = author;
  const connection = { id: match.connection_id, company_id: companyId };
  await linkExternalClient(client, connection, match.external_id, customerId);
  // The link comes first, then the entries that waited for this client, whose number goes into the
  // audit line.
  const entries = await giveCustomers(client, connection, new Map([[match.external_id, customerId]]));
  // Closed with the user's id, which sets an answer by a person apart from one found by comparing.
  await closeQuestion(client, connection, match.external_id, status, customerId, userId);
  const summary = `Linked to an outside contact${entries > 0 ? `, with ${countOf(entries, 'entry')}` : ''}`;
  auditChange(client, companyId, actor, 'customer', customerId, 'link', summary);
}
