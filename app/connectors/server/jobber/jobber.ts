// What trades bill and collect in Jobber. Its notices carry an id and nothing else.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { database, transaction } from '../../../frame/server/database.ts';
import { findLinkedCustomers } from '../contacts/contacts.ts';
import { findLinkedObject } from '../records/object-links.ts';
import { type DimensionSpec, tagEntityWithExternalValue } from '../records/provider-dimensions.ts';
import {
  type ConnectionRow,
  type Connector,
  customersOf,
  type Handler,
  type PostedRecord,
} from '../runtime/connector.ts';
import { makeRelayHydrator } from '../runtime/hydration.ts';
import {
  buildInvoiceEntry,
  buildPaymentEntry,
  buildPayoutEntry,
  buildRefundEntry,
  type JobberEntry,
} from './jobber-entries.ts';
import { jobberMapping } from './jobber-mapping.ts';
import {
  type JobberPayment,
  normalizeClient,
  normalizeInvoice,
  normalizeJob,
  normalizePayment,
  normalizePayout,
  normalizeRefundRecord,
} from './jobber-records.ts';

/**
 * Each handler joins a normalize step to a build step. The connector lists the same handler under
 * both the create and the update notice of its type, so both kinds take the same path.
 */
const invoice: Handler = { type: 'invoice', normalize: normalizeInvoice, build: buildInvoiceEntry };
/**
 * No notice leads here directly. The payment handler hands a record over once normalizing shows it
 * is a refund, and `object` stays 'payment' because that is what Jobber calls it.
 */
const refund: Handler = {
  type: 'refund',
  object: 'payment',
  normalize: normalizeRefundRecord,
  build: buildRefundEntry,
};
const payment: Handler<JobberPayment> = {
  type: 'payment',
  normalize: normalizePayment,
  // The notice can't tell the two apart, so the choice waits for the normalized record: kind
  // 'refund' goes on with the refund handler, and null keeps it with this one.
  turnsInto: ({ kind }) => (kind === 'refund' ? refund : null),
  build: buildPaymentEntry,
};
const payout: Handler = { type: 'payout', normalize: normalizePayout, build: buildPayoutEntry };
/**
 * With `build` null a client yields no entry for the books; it counts as a contact only.
 */
const client: Handler = { type: 'client', normalize: normalizeClient, build: null, isContact: true };

/** What was deleted in Jobber stays in the books, so its notices have no handler. */
export const jobber: Connector = {
  slug: 'jobber',
  label: 'Jobber',
  emoji: '🔧',
  mapping: jobberMapping,
  isHydrated: true,
  handlers: {
    invoice_create: invoice,
    invoice_update: invoice,
    payment_create: payment,
    payment_update: payment,
    payout_create: payout,
    payout_update: payout,
    client_create: client,
    client_update: client,
  },
  externalIdOf: (payload) => {
    const data = fieldsOf(payload.data);
    // The order matters, as the first readable id wins. For { id: 'a', data: { id: 'b' } } the
    // answer is 'b', because the payload's own id is tried last.
    const places = [payload.itemId, fieldsOf(data.webHookEvent).itemId, data.itemId, data.id, payload.id];
    return places.map(readText).find((id) => id !== null) ?? null;
  },
  /** Only who is known: nobody is asked, and nobody is made, while money is recorded. */
  resolveCustomers: async (client, { id }, entries) => {
    const known = await findLinkedCustomers(
      client,
      id,
      entries.flatMap((entry) => entry.customer_external_id ?? []),
    );
    return customersOf(entries, known);
  },
  onPosted: tagJob,
};

const JOBBER_JOB_DIMENSION: DimensionSpec = {
  key: 'jobber_job',
  label_singular: 'Jobber Job',
  label_plural: 'Jobber Jobs',
};

async function tagJob({ companyId, connection, entry, transactionId }: PostedRecord): Promise<void> {
  const { job_external_id: job } = entry as JobberEntry;
  // A job already on the transaction is left as it is, so posting an update again doesn't undo a
  // choice people made.
  if (!job || (await hasJob(transactionId))) return;
  // A job linked to this connection needs no name from here, which saves a call to Jobber.
  const isKnown = (await findLinkedObject(database, connection.id, 'job', job)) !== null;
  const value = {
    companyId,
    connectionId: connection.id,
    externalType: 'job',
    externalId: job,
    preferredName: isKnown ? null : await jobLabel(connection, job),
    fallbackLabel: 'Job',
  };
  // The label was fetched before this point, so no transaction stays open while Jobber answers.
  await transaction((client) =>
    tagEntityWithExternalValue(client, JOBBER_JOB_DIMENSION, value, 'transaction', transactionId),
  );
}

/** People may have said meanwhile that it belongs to another one. */
async function hasJob(transactionId: number): Promise<boolean> {
  // PostgreSQL allows a SELECT without columns; only the number of rows is of use.
  const { rowCount } = await database.query(
    `SELECT FROM tracking_assignments JOIN tracking_dimensions dimension ON dimension.id = dimension_id
     WHERE entity_type = 'transaction' AND entity_id = $1 AND dimension_key = $2`,
    [transactionId, JOBBER_JOB_DIMENSION.key],
  );
  return rowCount > 0;
}

/** Asked for once in a pass, which has a row of the connection to itself. */
const labels = new WeakMap<ConnectionRow, Map<string, string | null>>();

async function jobLabel(connection: ConnectionRow, jobId: string): Promise<string | null> {
  const known = labels.getOrInsertComputed(connection, () => new Map());
  if (!known.has(jobId)) {
    // A failed answer is kept as null too, so a job that can't be read is asked for once per
    // connection row, and the tag gets by with the fallback label.
    const answer = await makeRelayHydrator('jobber', 'Jobber')(connection.relay_install_id, 'job', jobId);
    known.set(jobId, answer.ok ? (normalizeJob(answer.object)?.label ?? null) : null);
  }
  return known.get(jobId)!;
}
