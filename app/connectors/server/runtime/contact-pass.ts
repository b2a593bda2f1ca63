// Clients that a service has reported become customers before its records are posted, so that these name them.
import type { Author } from '../../../frame/server/audit.ts';
import { database, isConnectionError } from '../../../frame/server/database.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { applyProviderDisconnect } from '../connections/disconnecting.ts';
import { findLinkedCustomers, type Resolution, resolveExternalClients } from '../contacts/contacts.ts';
import type { Contact } from '../contacts/decision.ts';
import { logSync } from '../records/sync-log.ts';
import {
  type ConnectionRow,
  type Connector,
  findHandler,
  type Refused,
  recordIdOf,
  withoutIdentifier,
} from './connector.ts';
import { addEvents, type Ending, type EventRow, endEvents, MAX_ATTEMPTS, takePending } from './events.ts';
import { makeRelayHydrator } from './hydration.ts';
import { takeConnectorTurn } from './payment-list.ts';
import type { Summary } from './summary.ts';

/** All customers are read for each batch. */
const eventsAtOnce = 500;

/**
 * A contact that was fetched and could be read, held back until its whole batch is matched at
 * once.
 */
interface Reported {
  event: EventRow;
  contact: Contact;
}

/**
 * Works off the pending events about clients: run takes them in batches, work fetches each client
 * once per batch, and resolve matches those that could be read to customers. meet first stores
 * events for clients nobody has reported, then goes the same way through run. Once isStopped is
 * set it stays set, so a later run on the same object takes no more events and answers false.
 */
export class ContactPass {
  private readonly connector: Connector;
  private readonly connection: ConnectionRow;
  private readonly author: Author;
  private readonly sum: Summary;
  private readonly hydrate;
  private isStopped = false;
  private readonly counts = { records_processed: 0, records_created: 0, records_skipped: 0, records_failed: 0 };

  constructor(connector: Connector, connection: ConnectionRow, author: Author, sum: Summary) {
    this.connector = connector;
    this.connection = connection;
    this.author = author;
    this.sum = sum;
    this.hydrate = makeRelayHydrator(connector.slug, connector.label);
  }

  /** Answers false where the service can't be asked any more: then nothing else can be recorded either. */
  async run(trigger: string): Promise<boolean> {
    const { handlers } = this.connector;
    const types = Object.keys(handlers).filter((type) => handlers[type]!.isContact);
    if (types.length === 0) return true;
    const started_at = new Date();
    // Moves past each batch, so an event that fails and stays pending isn't met again in this run.
    // Otherwise it would use up all its attempts at once.
    let lastId = 0;
    while (!this.isStopped) {
      const events = await takePending(this.connection, lastId, eventsAtOnce, { types });
      if (events.length === 0) break;
      lastId = events.at(-1)!.id;
      await this.work(events);
    }
    // One failure outweighs any number of skipped ones: 10 processed with 2 skipped is 'partial',
    // and with 1 failed as well it is 'failed'. A run that handled nothing leaves no log.
    const { records_processed, records_skipped, records_failed } = this.counts;
    const status = records_failed > 0 ? 'failed' : records_skipped > 0 ? 'partial' : 'success';
    if (records_processed > 0)
      await logSync(this.connection.id, {
        sync_type: 'contacts',
        trigger_source: trigger,
        status,
        started_at,
        ...this.counts,
      });
    return !this.isStopped;
  }

  private async work(events: readonly EventRow[]): Promise<void> {
    // The last event for an id wins, since later entries overwrite earlier ones in the map. If
    // events 11 and 14 both tell of client 7, only 14 is fetched, and 11 ends as processed. An
    // event without an id is keyed by its own number, so it stands for itself.
    const latest = new Map(events.map((event) => [this.idOf(event) ?? event.id, event]));
    const endings: Ending[] = [];
    const reported: Reported[] = [];
    for (const event of events) {
      const id = this.idOf(event);
      if (latest.get(id ?? event.id) !== event) {
        endings.push({ event, status: 'processed' });
        continue;
      }
      const found = id ? await this.fetch(event, id) : this.skip(event, withoutIdentifier);
      if (found === null) {
        // This event and those after it in the batch get no ending here. The contacts fetched
        // before it are still resolved below.
        this.isStopped = true;
        break;
      }
      this.counts.records_processed += 1;
      if ('contact' in found) reported.push(found);
      else endings.push(found);
    }
    await endEvents(database, endings);
    await this.resolve(reported);
  }

  /**
   * Asks for the clients of records that are about to be posted, if nobody has reported them: those from before the connection.
   * Each is asked for once. Answers like `run`.
   */
  async meet(externalIds: readonly string[], trigger: string): Promise<boolean> {
    const type = Object.keys(this.connector.handlers).find((name) => this.connector.handlers[name]!.isContact);
    if (!type || externalIds.length === 0) return true;
    const known = await findLinkedCustomers(database, this.connection.id, externalIds);
    const unknown = [...new Set(externalIds)].filter((id) => !known.has(id));
    if (unknown.length === 0) return true;
    // The event's id is made of type and client, and addEvents ignores one that exists already, so
    // a client asked for earlier isn't asked for again. needed_record gives recordIdOf the id
    // directly, and lets fetch end quietly if the client is gone.
    const events = unknown.map((id) => ({ id: `${type} ${id}`, event_type: type, payload: { needed_record: id } }));
    await addEvents(this.connection, events);
    return this.run(trigger);
  }

  /**
   * The handler is sure to be found, because run takes only events whose type is among the
   * connector's handlers.
   */
  private idOf(event: EventRow): string | null {
    return recordIdOf(this.connector, event.payload ?? {}, findHandler(this.connector, event)!);
  }

  /** A contact that can't be read doesn't touch the books, so it is asked for once. */
  private async fetch(event: EventRow, id: string): Promise<Reported | Ending | null> {
    const handler = findHandler(this.connector, event)!;
    const answer = await this.hydrate(this.connection.relay_install_id, handler.object ?? handler.type, id);
    if (answer.ok) {
      const contact: Contact | null = handler.normalize(answer.object);
      if (contact) return { event, contact };
      return this.skip(event, { reason: 'unreadable', message: 'This contact could not be read.' });
    }
    const { reason, message = '' } = answer;
    // The event keeps its pending status and its attempts, so waiting for the service costs it
    // nothing. Null makes work stop the pass.
    if (answer.retry) {
      this.sum.details.push({ reason, retry_after: answer.retry_after ?? null });
      return null;
    }
    // Nobody has reported this one, so nobody needs to hear that it is gone.
    if (!answer.revoked && event.payload?.needed_record) return { event, status: 'processed', message, reason };
    if (!answer.revoked) return this.skip(event, { reason, message });
    // The relay says that access was revoked. The event ends as failed only if the disconnect
    // answers something other than null; otherwise it stays pending. The pass stops in both cases.
    const isEnded = (await applyProviderDisconnect(this.connection)) !== null;
    if (isEnded) {
      await endEvents(database, [{ event, status: 'failed', message, reason }]);
      this.sum.failed += 1;
    }
    return null;
  }

  /**
   * Only counts and describes the ending; work stores it together with the others of the batch.
   */
  private skip(event: EventRow, { reason, message }: Pick<Refused, 'reason' | 'message'>): Ending {
    this.sum.skipped += 1;
    this.counts.records_skipped += 1;
    this.sum.details.push({ event_id: event.relay_event_id, reason });
    return { event, status: 'skipped', message, reason, recordKey: this.keyOf(event) };
  }

  /**
   * Skipped and matched clients share this key, such as "client 42", so endEvents can close an
   * older skipped event once a newer one about the same client has ended.
   */
  private keyOf(event: EventRow): string | null {
    const id = this.idOf(event);
    return id && `client ${id}`;
  }

  /**
   * Matches the whole batch in one transaction, and ends its events in that same transaction, so
   * that neither is stored without the other. If it fails, each contact is tried again alone, and
   * one bad contact costs only itself. A lost database connection is thrown on instead, as it says
   * nothing about the contacts and must not use up their attempts.
   */
  private async resolve(reported: readonly Reported[]): Promise<void> {
    if (reported.length === 0) return;
    try {
      await journalTransaction(async (client) => {
        await takeConnectorTurn(client, this.author.companyId);
        const contacts = reported.map(({ contact }) => contact);
        const resolved = await resolveExternalClients(client, this.author, this.connection, contacts);
        const endings = reported.map(({ event, contact }): Ending => {
          const message = noteOf(resolved.get(contact.id)!);
          return { event, status: 'processed', message, recordKey: this.keyOf(event) };
        });
        await endEvents(client, endings);
      });
      // Counted after the transaction, so a batch that failed and was split isn't counted twice.
      // Contacts that found no customer or wait for confirmation count as well.
      this.counts.records_created += reported.length;
    } catch (error) {
      if (isConnectionError(error)) throw error;
      if (reported.length > 1) {
        for (const each of reported) await this.resolve([each]);
        return;
      }
      await this.fail(reported[0]!.event, error as Error);
    }
  }

  /**
   * Writes through database, because the transaction that failed can't keep the ending. With
   * MAX_ATTEMPTS at 3, an event goes back to pending after its first and second failure, and ends
   * as failed with the third.
   */
  private async fail(event: EventRow, { message }: Error): Promise<void> {
    console.error(`[${this.connector.label}] client match failed`, event.id, message);
    const attempts = event.attempts + 1;
    this.sum.failed += 1;
    this.counts.records_failed += 1;
    const status = attempts >= MAX_ATTEMPTS ? 'failed' : 'pending';
    await endEvents(database, [{ event, status, message, reason: 'match_error', attempts }]);
  }
}

/**
 * The message stored with the event. All three outcomes end it as processed, so this text is what
 * tells them apart there.
 */
function noteOf(resolution: Resolution): string {
  if (resolution.status === 'linked') return `Matched to customer #${resolution.customer_id} (${resolution.basis}).`;
  if (resolution.status === 'pending_review')
    return 'Waiting for you to confirm which customer this is (Integrations → Contacts).';
  return `Not matched: ${resolution.reason}.`;
}
