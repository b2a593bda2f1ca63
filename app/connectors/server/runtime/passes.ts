// The passes in which connectors bring what their services have reported into the books.
import { setTimeout as delay } from 'node:timers/promises';
import { reasonOf } from '../../../automation/server/due.ts';
import { type Author, actAs } from '../../../frame/server/audit.ts';
import { database, isConnectionError } from '../../../frame/server/database.ts';
import type { Job } from '../../../frame/server/jobs.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { authorOfCompany } from '../../../receivables/server/company-author.ts';
import { applyProviderDisconnect, isDisconnectEvent } from '../connections/disconnecting.ts';
import { pullEvents } from '../connections/event-intake.ts';
import { completeEntries } from '../contacts/waiting-entries.ts';
import { booksRefused, mappingIncomplete, type SavedMapping } from '../mapping/mapping-store.ts';
import { readPutAway } from '../records/skipped-items.ts';
import { logSync } from '../records/sync-log.ts';
import type { Recorded } from './claims.ts';
import {
  type BuildOptions,
  type ConnectionRow,
  type Connector,
  type ConnectorEntry,
  type Fields,
  findHandler,
  type Handler,
  type NeededRecord,
  type Refused,
  readConnections,
  recordIdOf,
  withoutIdentifier,
} from './connector.ts';
import { ContactPass } from './contact-pass.ts';
import { addEvents, cutMessage, type Ending, type EventRow, endEvents, MAX_ATTEMPTS, takePending } from './events.ts';
import { type Hydration, makeRelayHydrator } from './hydration.ts';
import { alreadyAccepted } from './payouts.ts';
import { recordEntries } from './posting.ts';
import { relieveSale } from './stock.ts';
import { addSummary, emptySummary, hasAskedForAll, type Summary } from './summary.ts';

/** A pass for each connector, a few minutes apart. The first ones run soon after the start: the relay has kept what came meanwhile. */
export function passesOf(connectors: readonly Connector[]): Job[] {
  return connectors.map((connector, place) => {
    // Kept for each connector: its first run is logged as launch, the later ones as auto.
    let trigger = 'launch';
    // The place shifts the four runs of an hour so that connectors don't all start together: place
    // 0 gives 2,17,32,47 and place 12 gives 14,29,44,59. The remainder by 13 keeps the last one
    // below 60, and place 13 starts again at 2.
    const minutes = [0, 15, 30, 45].map((minute) => minute + 2 + (place % 13)).join(',');
    return {
      name: `${connector.slug} connector`,
      schedule: `${minutes} * * * *`,
      run: async () => {
        // Changed before the pass is awaited, so that a first run that fails isn't called launch
        // again.
        const reason = trigger;
        trigger = 'auto';
        await runSyncPass(connector, reason);
      },
    };
  });
}

/** Records what is new for every company that is connected. One that fails holds up no other. */
export async function runSyncPass(connector: Connector, trigger: string): Promise<Summary> {
  const sum = emptySummary();
  const { rows } = await database.query<{ id: number }>(
    `SELECT DISTINCT company_id AS id FROM integration_connections
     WHERE provider_slug = $1 AND status = 'active' ORDER BY company_id`,
    [connector.slug],
  );
  for (const { id } of rows) {
    try {
      // Added only when the company has come through. If it throws, what it had counted so far is
      // missing from the sum, though not from the books.
      addSummary(sum, await syncCompany(connector, id, trigger));
    } catch (error) {
      console.error(`[${connector.label}] sync pass failed for company ${id}: ${(error as Error).message}`);
    }
  }
  const { posted, skipped, failed } = sum;
  if (posted + skipped + failed > 0)
    console.log(
      `${connector.emoji} ${connector.label} sync (${trigger}): ${posted} recorded, ${skipped} skipped, ${failed} failed`,
    );
  return sum;
}

/** Takes over what the relay has, and records it. What is stored already is recorded even while the relay can't be reached. */
export async function syncCompany(connector: Connector, companyId: number, trigger: string): Promise<Summary> {
  const sum = emptySummary();
  // A failed fetch leaves a mark in the details and goes on to the events that are stored already.
  await pullEvents(companyId, connector.slug).catch((error: Error) => {
    console.warn(`[${connector.label}] nothing could be fetched for company ${companyId}: ${error.message}`);
    sum.details.push({ reason: 'events_missing' });
  });
  addSummary(sum, await processPendingEvents(connector, companyId, trigger));
  // The time moves only when the sum, with marks such as the one above, shows that everything
  // could be asked for.
  if (hasAskedForAll(sum))
    await database.query(
      `UPDATE integration_connections SET last_synced_at = now()
       WHERE company_id = $1 AND provider_slug = $2 AND status = 'active'`,
      [companyId, connector.slug],
    );
  return sum;
}

/** Without a saved mapping nothing is posted, and everything waits but clients: people may have to say who they are. */
export async function processPendingEvents(connector: Connector, companyId: number, trigger: string): Promise<Summary> {
  const sum = emptySummary();
  // Comes before the mapping is read, so that the facts are stored when accounts are looked up.
  await noteFacts(connector, companyId);
  const author = await authorOfCompany(companyId);
  const saved = await connector.mapping.getMapping(companyId);
  // Null without a saved mapping; the loop below then does the clients and leaves the rest.
  const options = saved && { ...(await readBooks(companyId)), answers: saved.options };
  // Nobody is there to agree to the reopening of a closed year.
  await actAs({ ...author.actor, agreed: [] }, async () => {
    for (const connection of await readConnections(database, companyId, connector.slug)) {
      const contacts = new ContactPass(connector, connection, author, sum);
      // This leaves the whole callback, so the company's other connections wait for the next pass
      // too. What was summed up so far is still returned.
      if (!(await contacts.run(trigger))) return;
      if (!saved || !options) continue;
      const pass = new Pass(connector, connection, author, saved, options, contacts);
      addSummary(sum, await pass.run(trigger));
      // A stop, for instance by a busy service, holds for the company's remaining connections as
      // well.
      if (pass.isStopped) return;
    }
  });
  return sum;
}

/** What services say of themselves counts at once: the choice of accounts may depend on it. */
async function noteFacts(connector: Connector, companyId: number): Promise<void> {
  const types = Object.keys(connector.handlers).filter((type) => connector.handlers[type]!.note);
  if (types.length === 0) return;
  for (const connection of await readConnections(database, companyId, connector.slug)) {
    for (const event of await takePending(connection, 0, mostFacts, { types })) {
      // Brought to the form of the handler keys, which therefore have to be in small letters
      // without spaces around them.
      const { note } = connector.handlers[event.event_type.trim().toLowerCase()]!;
      // A fact that can't be noted is logged, and its event still ends below, so it isn't tried
      // again. A lost database is thrown on, and the event stays pending.
      await note!(connection, event.payload ?? {}).catch((error: Error) => {
        if (isConnectionError(error)) throw error;
        console.error(`[${connector.label}] event ${event.id} could not be noted:`, error);
      });
      await endEvents(database, [{ event, status: 'processed' }]);
    }
  }
}

const mostFacts = 1000;

/**
 * The left join gives one row even to a company without trust accounts, so its currency is still
 * found; that row's null id is dropped from the map. The currency is put in capitals, eur as EUR,
 * and is USD where none is set.
 */
async function readBooks(companyId: number): Promise<Omit<BuildOptions, 'answers'>> {
  const { rows } = await database.query<{ base_currency: string | null; id: number | null; account_name: string }>(
    `SELECT base_currency, account.id, account_name FROM companies
     LEFT JOIN accounts account ON company_id = companies.id AND is_trust_account WHERE companies.id = $1`,
    [companyId],
  );
  return {
    base_currency: rows[0]?.base_currency?.toUpperCase() || 'USD',
    trustAccounts: new Map(rows.flatMap(({ id, account_name }) => (id === null ? [] : [[id, account_name]]))),
  };
}

/** An event whose record was read, and what is to be posted for it. */
interface Prepared {
  event: EventRow;
  handler: Handler;
  /**
   * Type and id of the record the notice spoke of, such as "sale A". Events and items put away are
   * matched by it.
   */
  recordKey: string;
  record: any;
  entries: readonly ConnectorEntry[];
  /**
   * Parts that were refused while others can be posted. They are listed once the entries are in
   * the books.
   */
  skipped: readonly Refused[];
  needed: readonly NeededRecord[];
}

interface ReadRecord {
  ok: true;
  record: any;
  /**
   * The handler that read the record in the end; turnsInto may have led to another one than the
   * notice did.
   */
  handler: Handler;
  entries: readonly ConnectorEntry[];
  skipped: readonly Refused[];
}

/** A record is listed once, with all that is wrong with it. What another choice of accounts may mend decides how it is tried again. */
function inOne(skipped: readonly Refused[]): Refused | undefined {
  // An empty list gives undefined, which callers take as nothing refused. The messages keep their
  // order, whichever refusal lends its reason.
  const first = skipped.find((refused) => refused.reason === mappingIncomplete) ?? skipped[0];
  return first && { ...first, message: skipped.map((refused) => refused.message).join(' ') };
}

type Reason = Pick<Refused, 'reason' | 'message' | 'isPassing'>;

const eventsAtOnce = 100;

/** What is known of one event: its end, or what is to be posted. Null ends the pass, and the event waits. */
type Step = { ending: Ending } | { prepared: Prepared } | null;

/**
 * One run through the pending events of one connection. Each batch goes through work, which
 * prepares the events one by one, posts the prepared ones together and ends them. An object serves
 * a single run: sum and count grow over it, and isStopped isn't set back.
 */
class Pass {
  /**
   * Set when going on makes no sense for now: the service is busy or out of reach, access is gone,
   * or clients have to be settled first. Events that haven't ended stay pending for the next pass.
   */
  isStopped = false;
  private readonly connector: Connector;
  private readonly connection: ConnectionRow;
  private readonly author: Author;
  private readonly saved: SavedMapping;
  private readonly options: BuildOptions;
  private readonly contacts: ContactPass;
  private trigger = '';
  private readonly sum = emptySummary();
  private readonly hydrate;
  /**
   * Events that were dealt with, for the log. Repeated notices and the event that stopped the pass
   * are not among them.
   */
  private count = 0;
  /**
   * The messages that people have put away, by record key.
   */
  private putAway: ReadonlyMap<string, readonly string[]> = new Map();

  constructor(
    connector: Connector,
    connection: ConnectionRow,
    author: Author,
    saved: SavedMapping,
    options: BuildOptions,
    contacts: ContactPass,
  ) {
    this.contacts = contacts;
    this.connector = connector;
    this.connection = connection;
    this.author = author;
    this.saved = saved;
    this.options = options;
    this.hydrate = makeRelayHydrator(connector.slug, connector.label);
  }

  async run(trigger: string): Promise<Summary> {
    const started_at = new Date();
    this.trigger = trigger;
    await completeEntries(this.connector, this.connection);
    // A connector without findMore passes over the whole chain, the catch included. A failure is
    // only noted, since the events at hand can be worked on without it.
    await this.connector.findMore?.(this.connection).catch((error: Error) => {
      console.warn(`[${this.connector.label}] more could not be asked for: ${error.message}`);
      this.sum.details.push({ reason: 'more_missing' });
    });
    // Each batch starts behind the last id of the one before. An event that stays pending is
    // therefore not met twice in a run; otherwise a failing record would use up all its attempts
    // at once and the loop might not end.
    let lastId = 0;
    while (!this.isStopped) {
      const events = await takePending(this.connection, lastId, eventsAtOnce);
      if (events.length === 0) break;
      lastId = events.at(-1)!.id;
      // Only the work is timed: a full batch that took 4 seconds is followed by a pause of 2.
      const startedAt = performance.now();
      await this.work(events);
      // Whoever works in the books meanwhile gets the machine for half as long.
      if (events.length === eventsAtOnce) await delay((performance.now() - startedAt) / 2);
    }
    const { posted, skipped, failed } = this.sum;
    // Written for a stopped pass too, but not for one without events. One failure outweighs any
    // number of skips: 5 recorded, 2 skipped and 1 failed is failed, and without the failure it is
    // partial.
    if (this.count > 0)
      await logSync(this.connection.id, {
        sync_type: 'events',
        trigger_source: trigger,
        status: failed > 0 ? 'failed' : skipped > 0 ? 'partial' : 'success',
        records_processed: this.count,
        records_created: posted,
        records_skipped: skipped,
        records_failed: failed,
        started_at,
      });
    return this.sum;
  }

  /** Sales are posted together. What counts on others, such as a payout on its sales, comes after those. */
  private async work(events: readonly EventRow[]): Promise<void> {
    // Read for each batch, so that what people put away during a long run counts from the next
    // batch on.
    this.putAway = await readPutAway(database, this.connection.id);
    // Two ways to the end: what is in waiting gets its ending in post, while endings gathers
    // events that need no posting. These are written last, so after an error that breaks off the
    // batch they are still pending and are looked at again.
    let waiting: Prepared[] = [];
    const endings: Ending[] = [];
    const flush = async () => {
      await this.post(waiting);
      waiting = [];
    };
    for (const event of this.withoutRepetitions(events, endings)) {
      // Only a lost database gets past this catch; any other error costs one record and not the
      // batch.
      const step = await this.prepare(event).catch((error: Error) => this.skipStrange(event, error));
      // The loop ends here, but the records prepared before this event are still posted below and
      // the endings written.
      if (step === null) {
        this.isStopped = true;
        break;
      }
      this.count += 1;
      if ('ending' in step) {
        endings.push(step.ending);
        continue;
      }
      const { prepared } = step;
      // Three kinds can't go in with the rest: records that need others, payouts, and those that
      // were refused earlier as accepted already.
      const comesLast =
        prepared.needed.length > 0 ||
        prepared.entries.some((entry) => entry.payout) ||
        prepared.event.reason === alreadyAccepted;
      if (comesLast) {
        // With two sales and then a payout, the sales are posted first, then sales that the payout
        // needs and the books lack are brought in, and only then is the payout posted.
        await flush();
        await this.bringIn(prepared.needed);
        // If the needed records couldn't be brought in, this one isn't posted without them. It
        // gets no ending and comes again in the next pass.
        if (this.isStopped) break;
      }
      waiting.push(prepared);
      // Posted at once and so in a batch of its own, which post needs to see before it ignores
      // deposits.
      if (comesLast) await flush();
    }
    await flush();
    await endEvents(database, endings);
  }

  /** A fetched record is as it is now, whichever notice it was fetched for: the last one of each is enough. */
  private withoutRepetitions(events: readonly EventRow[], endings: Ending[]): readonly EventRow[] {
    // Where the notice is itself the record, each one may say something different, and none can be
    // dropped.
    if (!this.connector.isHydrated) return events;
    // A later event replaces an earlier one with the same key: of A, B, A the second and third
    // remain, and the first ends as processed. An event without a key goes under its own id, so it
    // is never taken for a repetition. This works within one batch.
    const latest = new Map(events.map((event) => [this.keyOf(event) ?? event.id, event]));
    return events.filter((event) => {
      // One that could not be matched waits for the next pass.
      if (this.handlerOf(event)?.isContact) return false;
      const key = this.keyOf(event);
      if (latest.get(key ?? event.id) === event) return true;
      endings.push({ event, status: 'processed' });
      return false;
    });
  }

  private handlerOf(event: Pick<EventRow, 'event_type'>): Handler | undefined {
    return findHandler(this.connector, event);
  }

  /**
   * The type is part of the key because a sale and a refund may have the same id. Null if there is
   * no handler or no id.
   */
  private keyOf(event: EventRow): string | null {
    const handler = this.handlerOf(event);
    const id = handler && recordIdOf(this.connector, event.payload ?? {}, handler);
    return id ? `${handler.type} ${id}` : null;
  }

  /** A record of a shape that nobody has thought of must not stop all that came after it. */
  private skipStrange(event: EventRow, error: Error): Step {
    // A lost database says nothing about the record. Skipping it here would give up something that
    // can be read later.
    if (isConnectionError(error)) throw error;
    console.error(`[${this.connector.label}] event ${event.id} could not be read:`, error);
    return this.skip(event, null, { reason: 'unreadable', message: this.unreadable() });
  }

  private unreadable(): string {
    return `This record of ${this.connector.label} could not be read, so it has not been recorded.`;
  }

  /**
   * Takes one event from its notice to the entries for it. Nothing is posted and no ending is
   * written for a normal record yet; the caller does both, so that records can go in together.
   */
  private async prepare(event: EventRow): Promise<Step> {
    const { connector, connection } = this;
    if (isDisconnectEvent(connector.slug, event.event_type)) return { ending: await this.disconnect(event) };
    const reported = this.handlerOf(event);
    // A type that the connector doesn't handle is ended quietly, or each pass would take it up
    // again.
    if (!reported) return { ending: { event, status: 'processed' } };
    const payload = event.payload ?? {};
    const id = recordIdOf(connector, payload, reported);
    if (!id) return this.skip(event, null, withoutIdentifier);
    const recordKey = `${reported.type} ${id}`;
    // A hydrated connector asks for the record by its id; for the others the payload is the
    // record.
    const answer: Hydration = connector.isHydrated
      ? await this.hydrate(connection.relay_install_id, reported.object ?? reported.type, id)
      : { ok: true, object: payload };
    if (!answer.ok) return this.handleHydrationFailure(event, recordKey, answer);
    const read = this.read(reported, answer.object);
    if (!read.ok) return this.skip(event, recordKey, read);
    const { record, handler, skipped } = read;
    // An entry whose record was put away is left out whatever the message was, so a sale put away
    // while it was open isn't booked when it closes. In skip, only the same message is kept quiet.
    const entries = read.entries.filter((entry) => !this.putAway.has(`${entry.external_type} ${entry.external_id}`));
    const hasStock = this.options.answers.track_inventory === true && connector.stockOf?.(record, handler);
    const needed = handler.needs?.(record) ?? [];
    // A notice may be late: one of an order that wasn't paid yet says nothing of why the paid one was refused.
    if (entries.length + skipped.length + needed.length === 0 && !hasStock)
      return { ending: { event, status: 'processed', recordKey: connector.isHydrated ? recordKey : null } };
    return { prepared: { event, handler, recordKey, record, entries, skipped, needed } };
  }

  private read(handler: Handler, object: Fields): Refused | ReadRecord {
    const record = handler.normalize(object);
    if (record === null) return { ok: false, reason: 'unreadable', message: this.unreadable() };
    // The other handler gets the object as it was fetched, since it normalizes it in its own way.
    // It may pass it on again, until a handler keeps it.
    const other = handler.turnsInto?.(record);
    if (other) return this.read(other, object);
    // A handler without build posts nothing and refuses nothing.
    const built = handler.build?.(record, this.saved.account_mapping, this.options) ?? { ok: true, entries: [] };
    if (!built.ok) return built;
    const skipped = built.skipped ?? [];
    const refused = inOne(skipped);
    // With nothing to post, the refusal is the answer for the whole record. With at least one
    // entry the record goes on and carries its refusals along.
    if (built.entries.length === 0 && refused) return refused;
    return { ok: true, record, handler, entries: built.entries, skipped };
  }

  private skip(event: EventRow, recordKey: string | null, refused: Reason): { ending: Ending } {
    const { reason, message, isPassing } = refused;
    // The same complaint about a record put away isn't told again and isn't counted. The message
    // is compared in its cut form.
    if (this.putAway.get(recordKey ?? '')?.includes(cutMessage(message)))
      return { ending: { event, status: 'processed' } };
    // Counted at each try, also when the event stays pending.
    this.sum.skipped += 1;
    this.sum.details.push({ event_id: event.relay_event_id, reason });
    // Only a passing refusal uses up an attempt. With three allowed, the first and second leave
    // the event pending and the third lists it as skipped. Others are skipped the first time, with
    // their attempts unchanged.
    const attempts = event.attempts + (isPassing ? 1 : 0);
    const status = isPassing && attempts < MAX_ATTEMPTS ? 'pending' : 'skipped';
    return { ending: { event, status, message, reason, recordKey, attempts } };
  }

  /** A notice from before the latest connection is about an earlier one. */
  private async disconnect(event: EventRow): Promise<Ending> {
    const { activated_at: activatedAt } = this.connection;
    // Both times must be known for a notice to count as old. If one is missing, the connection is
    // ended.
    if (event.occurred_at && activatedAt && event.occurred_at < activatedAt) return { event, status: 'processed' };
    return { event, status: 'processed', message: await applyProviderDisconnect(this.connection) };
  }

  private async handleHydrationFailure(
    event: EventRow,
    recordKey: string,
    answer: Extract<Hydration, { ok: false }>,
  ): Promise<Step> {
    const { reason, message = '' } = answer;
    // The next event would most likely meet the same answer, so the pass stops. This event is not
    // written to and loses no attempt.
    if (answer.retry) {
      this.sum.details.push({ reason, retry_after: answer.retry_after ?? null });
      return null;
    }
    if (answer.revoked) {
      // Null means that the account has been connected anew meanwhile. The connection held here is
      // out of date then, and the event waits for a pass with the new one.
      const isConnectedAnew = (await applyProviderDisconnect(this.connection)) === null;
      if (isConnectedAnew) return null;
      // Ended here and not by the caller, for whom null means an event that is to stay pending.
      await endEvents(database, [{ event, status: 'failed', message, reason, recordKey }]);
      this.sum.failed += 1;
      return null;
    }
    return this.skip(event, recordKey, { reason, message, isPassing: answer.countedRetry });
  }

  /**
   * Records what the books lack of the records that another one counts on, as if it had been reported: notices get lost, and some
   * sales are older than the connection.
   */
  private async bringIn(needed: readonly NeededRecord[]): Promise<void> {
    // The map drops a record that is needed twice. The event's id is made of type and record id,
    // and the payload holds only needed_record, from which the record's id has to be read.
    const missing = new Map(
      (await this.findMissing(needed)).map(({ eventType, id }) => {
        return [
          `${eventType} ${id}`,
          { id: `${eventType} ${id}`, event_type: eventType, payload: { needed_record: id } },
        ];
      }),
    );
    // Also what ends the recursion: brought-in records may need others, which come through here in
    // turn.
    if (missing.size === 0) return;
    await addEvents(this.connection, [...missing.values()]);
    // Starts from id 0 because the ids alone choose; an event of that name may be older than the
    // batch in hand.
    const events = await takePending(this.connection, 0, missing.size, { ids: [...missing.keys()] });
    // This inner call has its own waiting list and posts it before it returns, so the record that
    // asked finds the others in the books.
    await this.work(events);
  }

  private async findMissing(needed: readonly NeededRecord[]): Promise<readonly NeededRecord[]> {
    if (needed.length === 0) return [];
    // A record is known either by its link to this connection or as a sold payment under one of
    // the company's names. The arrays of types and ids are paired by position, so both must come
    // from the same list in the same order.
    const { rows } = await database.query<{ external_type: string; external_id: string }>(
      `SELECT external_type, external_id FROM integration_object_map
       WHERE connection_id = $1 AND (external_type, external_id) IN (SELECT * FROM unnest($2::text[], $3::text[]))
       UNION ALL
       SELECT 'payment', name FROM integration_payment_names name JOIN integration_payments payment ON payment.id = payment_id
       WHERE name.company_id = $4 AND name = ANY ($5) AND is_sold`,
      [
        this.connection.id,
        needed.map((record) => record.external_type),
        needed.map((record) => record.external_id),
        this.connection.company_id,
        needed.flatMap((record) => record.payment ?? []),
      ],
    );
    const known = new Set(rows.map((link) => `${link.external_type} ${link.external_id}`));
    // Either way of being known is enough; only a record found by neither has to be brought in.
    return needed.filter(
      ({ external_type, external_id, payment }) =>
        !known.has(`${external_type} ${external_id}`) && !known.has(`payment ${payment}`),
    );
  }

  /**
   * The entries go in through a single transaction. When a batch throws, post tries its records
   * one by one and relies on nothing of the first try being left.
   */
  private record(entries: readonly ConnectorEntry[], ignoresDeposits: boolean) {
    const { connector, connection, author } = this;
    return journalTransaction((client) =>
      recordEntries({ client, author, connector, connection, ignoresDeposits }, entries),
    );
  }

  /**
   * Settles the clients first, then records the entries, and last moves goods and ends the events.
   */
  private async post(batch: readonly Prepared[]): Promise<void> {
    if (batch.length === 0) return;
    const clients = batch.flatMap(({ entries }) => entries.flatMap((entry) => entry.customer_external_id ?? []));
    if (!(await this.contacts.meet(clients, this.trigger))) {
      // They wait with their clients, and name them from the start.
      this.isStopped = true;
      return;
    }
    let recorded: Map<ConnectorEntry, Recorded>;
    try {
      // Deposits are ignored only for a single record that was refused before as accepted already.
      // In a larger batch this would reach records that nobody has accepted, which is why work
      // posts such a record alone.
      const ignoresDeposits = batch.length === 1 && batch[0]!.event.reason === alreadyAccepted;
      recorded = await this.record(
        batch.flatMap((prepared) => prepared.entries),
        ignoresDeposits,
      );
    } catch (error) {
      // Without a database nobody knows anything of the records.
      if (isConnectionError(error)) throw error;
      // One bad record must not keep the others out, so each is tried alone. A batch of one
      // doesn't come here again, and its error ends in the lines below.
      if (batch.length > 1) {
        for (const prepared of batch) await this.post([prepared]);
        return;
      }
      // What the books refused and what simply broke get different reasons; both count as an
      // attempt.
      await endEvents(database, [
        this.failed(batch[0]!, reasonOf(error), error instanceof Refusal ? booksRefused : 'error'),
      ]);
      return;
    }
    await completeEntries(this.connector, this.connection);
    const endings: Ending[] = [];
    // One after the other, since finish may move goods and change the sums.
    for (const prepared of batch) endings.push(await this.finish(prepared, recorded));
    await endEvents(database, endings);
  }

  private failed({ event, recordKey }: Prepared, message: string, reason: string): Ending {
    // Unlike a skip, each failure uses up an attempt. With three allowed, the third one makes it
    // final.
    const attempts = event.attempts + 1;
    this.sum.failed += 1;
    const status = attempts >= MAX_ATTEMPTS ? 'failed' : 'pending';
    return { event, recordKey, status, message, reason, attempts };
  }

  /** The event ends only after its goods have moved: if this server ends before that, the next pass does it. */
  private async finish(prepared: Prepared, recorded: ReadonlyMap<ConnectorEntry, Recorded>): Promise<Ending> {
    const { event, recordKey, entries } = prepared;
    // Relies on recordEntries having an outcome for each entry it was given.
    const outcomes = entries.map((entry) => recorded.get(entry)!);
    // Counts events and not entries: a record with three new entries adds 1, one whose entries
    // were all in the books adds nothing.
    if (outcomes.some((outcome) => outcome.isNew)) this.sum.posted += 1;
    const refusal = outcomes.find((outcome) => outcome.refusal)?.refusal;
    // The books may accept it later, so it is tried again up to the limit; other refusals are
    // listed as skipped.
    if (refusal?.reason === booksRefused) return this.failed(prepared, refusal.message, booksRefused);
    // Refusals from posting and from building are told together in one item. Entries that did go
    // in stay in the books, but no goods are moved.
    const skipped = inOne([...outcomes.flatMap((outcome) => outcome.refusal ?? []), ...prepared.skipped]);
    if (skipped) return this.skip(event, recordKey, skipped).ending;
    // The goods are tied to the transaction of the first entry.
    const message = await this.moveGoods(prepared, outcomes[0]?.transactionId ?? null);
    if (!message) return { event, recordKey, status: 'processed' };
    // The money is in the books already, so one event can count as posted and as skipped.
    this.sum.skipped += 1;
    return { event, recordKey, status: 'skipped', reason: 'stock', ...message };
  }

  private async moveGoods({ record, handler }: Prepared, transactionId: number | null) {
    const { connector, connection, author } = this;
    const sale = this.options.answers.track_inventory === true ? connector.stockOf?.(record, handler) : null;
    // Without a transaction there is nothing to tie the goods to, and nothing moves.
    if (!sale || transactionId === null) return null;
    return relieveSale({ connector, connection, author, kind: handler.type, sale, transactionId });
  }
}
