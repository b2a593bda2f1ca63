// Requests for money: asked for, changed, and deleted.

import { finalStatuses } from '../../../banking/common/bank-transfers.ts';
import { takeNumber } from '../../../documents/server/numbers.ts';
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { refuseDuplicate } from '../../../frame/server/conflicts.ts';
import { type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { readReference } from '../../../frame/server/routes.ts';
import { type Columns, holdRecord, insertRow, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import { invalidateReportCache } from '../../../ledger/server/journal/balances.ts';
import { vendorKind } from '../../../parties/common/party-kinds.ts';
import { announceParty, type PartyRow } from '../../../parties/server/parties.ts';
import type { PaymentRequest } from '../../common/requests.ts';
import { logActivity } from './activity.ts';
import { findChain, nameApprovers } from './approvals.ts';
import { sendTamrixNewRequestAlert, tellSoon } from './notices.ts';
import { readRequestColumns } from './request-fields.ts';

/**
 * Exported so that the routes can use the same words for an id in the path.
 */
export const missingRequest = 'Request not found';

/**
 * A row as the database returns it, with `updated_at` as a Date. `plain` turns it into the text
 * that PaymentRequest promises, so a held row has to go through it before it leaves this module as
 * one.
 */
export type HeldRequest = Omit<PaymentRequest, 'updated_at'> & { updated_at: Date };

/** Locks the request. Whoever also needs its transfers or its entry holds it first. */
export function holdRequest(
  client: Transaction,
  companyId: number,
  id: number,
  updatedAt?: unknown,
): Promise<HeldRequest> {
  // The company is part of the lookup, so another company's request is answered as missing.
  // `updatedAt` is passed by changeRequest alone, from the body, and the other callers here lock
  // whatever is there.
  return holdRecord<HeldRequest>(client, 'tamrix_requests', companyId, id, updatedAt, missingRequest);
}

/** As other modules take it. */
export const plain = (request: HeldRequest): PaymentRequest => ({
  ...request,
  updated_at: request.updated_at.toISOString(),
});

/**
 * Tells takeNumber which column holds the numbers and that they begin with PR-.
 */
const numbering = {
  type: 'payment request',
  table: 'tamrix_requests',
  number: { column: 'request_number', prefix: 'PR-' },
};

/**
 * The one way in. Gives the request its number, the approvers that its amount needs and its first status, and tells these and
 * whoever asked once it is committed. `fields` are columns, checked by the caller. `needsInfo`: somebody has to read it first.
 */
export async function createRequest(
  client: Transaction,
  caller: Author,
  fields: Columns & { title: string; amount: string },
  needsInfo = false,
): Promise<PaymentRequest> {
  const { companyId, actor } = caller;
  const request_number = await takeNumber(client, companyId, numbering, null);
  // The amount decides the chain before the row exists, because the chain decides the first
  // status. No chain gives `pending` and a chain gives `awaiting_approval`. `needsInfo` overrides
  // both, but the chain is still stored and its approvers are named, so they are known once the
  // question is answered.
  const approval_chain_id = await findChain(client, companyId, fields.amount);
  const usual = approval_chain_id === null ? 'pending' : 'awaiting_approval';
  const status = needsInfo ? 'needs_info' : usual;
  // Number, chain and status come after `fields` in the spread, so a caller's columns can't set
  // them.
  const columns = { ...fields, request_number, approval_chain_id, status };
  const request = plain(await insertRow<HeldRequest>(client, 'tamrix_requests', companyId, columns));
  // Needs the id, so it follows the insert. Both are in the caller's transaction, so no request is
  // left without the approvers of its chain.
  if (approval_chain_id !== null) await nameApprovers(client, request.id, approval_chain_id);
  const who = request.submitted_by_name ?? 'somebody';
  await logActivity(client, caller, request.id, { action: 'submitted', details: `Submitted by ${who}` });
  const summary = `Payment request ${request_number} over ${formatMoney(toCents(request.amount)!)} received: ${request.title}`;
  auditChange(client, companyId, actor, 'payment request', request.id, 'create', summary);
  // After the commit, so that nobody is told of a request that was rolled back. Approvers are
  // alerted only where a chain exists, while the notice that it was submitted goes out in either
  // case.
  client.afterCommit(() => {
    if (approval_chain_id !== null) void sendTamrixNewRequestAlert(request, companyId);
    tellSoon(request, 'submitted');
  });
  return request;
}

/** A request that somebody of the company writes down. */
export function submitRequest(author: Author, body: unknown): Promise<PaymentRequest> {
  const { companyId, userId, actor } = author;
  const fields = fieldsOf(body);
  // saveOnce supplies the client, so the checks, the number and the insert share one transaction,
  // and a refusal on the way leaves nothing behind.
  return saveOnce(companyId, body, async (client) => {
    const columns = await readRequestColumns(client, companyId, fields);
    const { title, amount } = columns;
    // readRequestColumns also serves edits, where a missing field means no change, so what a new
    // request must have is demanded here.
    if (!title) throw badRequest('Title is required');
    if (!amount) throw badRequest('The amount must be above 0');
    const pay_to_vendor_id = readReference(fields.pay_to_vendor_id);
    // The vendor has to belong to the company even when the payee turns out to be no vendor. In
    // that case the link is dropped further down instead of being stored.
    await requireOwn(client, companyId, { vendors: [pay_to_vendor_id] });
    // Name and address come from the user's record and not from the body, so nobody can submit in
    // another's name. An author without a user id finds no row and is shown by the actor's label,
    // without an address.
    const { rows } = await client.query<{ username: string; email: string }>(
      'SELECT username, email FROM users WHERE id = $1',
      [userId],
    );
    return createRequest(client, author, {
      ...columns,
      title: String(title),
      amount: String(amount),
      pay_to_vendor_id: columns.pay_to_type === 'vendor' ? pay_to_vendor_id : null,
      submitted_by_name: rows[0]?.username ?? actor.label ?? null,
      submitted_by_email: rows[0]?.email ?? null,
    });
  });
}

/** What approvers approve. */
const terms = ['amount', 'pay_to_type', 'pay_to_name', 'pay_to_zelle_email', 'pay_to_zelle_phone'] as const;

/**
 * Fields that the body doesn't name stay as they are. A change to one of the terms raises
 * `terms_version`, and that is what makes refuseChanged turn down an approval of the earlier ones:
 * 50 to 60 takes version 1 to 2, and a new title alone leaves it at 1.
 */
export function changeRequest(author: Author, id: number, body: unknown): Promise<PaymentRequest> {
  const { companyId, actor } = author;
  const fields = fieldsOf(body);
  return transaction(async (client) => {
    const before = await holdRequest(client, companyId, id, fields.updated_at);
    const columns = await readRequestColumns(client, companyId, fields);
    // undefined means that the field wasn't named and is passed over. null means that it was
    // cleared, and counts as a change if there was a value.
    const changed = terms.filter((name) => columns[name] !== undefined && columns[name] !== before[name]);
    // null stands both for an amount that didn't change and for one that no chain covers. Either
    // way the request keeps the chain it has.
    const chainId = changed.includes('amount') ? await findChain(client, companyId, String(columns.amount)) : null;
    // An amount that no chain covers keeps its approvers.
    const isOtherChain = chainId !== null && chainId !== before.approval_chain_id;
    // A new Zelle address or phone number raises the version but is still the same payee, so the
    // link to the vendor stays.
    const isOtherPayee = changed.includes('pay_to_type') || changed.includes('pay_to_name');
    // The vendor is looked up with old and new columns merged, so a new name alone is judged with
    // the stored type. The version goes up by one however many terms changed. It is set after
    // `columns`, as is the time, so neither can come from the body. The row is locked, so the
    // update finds it.
    const after = plain(
      (await updateRow<HeldRequest>(client, 'tamrix_requests', companyId, id, {
        ...columns,
        ...(isOtherChain && { approval_chain_id: chainId }),
        ...(isOtherPayee && { pay_to_vendor_id: await findVendor(client, companyId, { ...before, ...columns }) }),
        terms_version: before.terms_version + (changed.length > 0 ? 1 : 0),
        updated_at: new Date(),
      }))!,
    );
    // Names the approvers anew only for another chain. Within the same chain they stay, and the
    // higher version is what asks for their approval again.
    if (isOtherChain) await nameApprovers(client, id, chainId);
    const summary = `Payment request ${before.request_number} changed`;
    // The audit gets old and new values of the terms alone. An edit of other fields is recorded
    // without them.
    const values = Object.fromEntries(changed.map((name) => [name, { from: before[name], to: after[name] }]));
    auditChange(client, companyId, actor, 'payment request', id, 'update', summary, values);
    // New terms need a new look from the approvers, so they are alerted again, unless the request
    // is already paid, rejected or cancelled.
    if (changed.length > 0 && !isSettled(after))
      client.afterCommit(() => void sendTamrixNewRequestAlert(after, companyId));
    return after;
  });
}

/** The vendor on file who is called like the payee: the entry and the notice of the payment are theirs. */
async function findVendor(
  client: Transaction,
  companyId: number,
  { pay_to_type: type, pay_to_name: name }: Pick<PaymentRequest, 'pay_to_type' | 'pay_to_name'>,
): Promise<number | null> {
  // The type is part of the condition, so a payee who isn't a vendor finds no row and the link
  // becomes null. The name has to match exactly, including its case.
  const { rows } = await client.query<{ id: number }>(
    "SELECT id FROM vendors WHERE company_id = $1 AND vendor_name = $2 AND $3 = 'vendor'",
    [companyId, name, type],
  );
  return rows[0]?.id ?? null;
}

/** Nobody has to decide on it any more. */
const isSettled = ({ status }: PaymentRequest) => ['paid', 'rejected', 'cancelled'].includes(status);

/** Keeps a payee who was only named on the request as a vendor. */
export function saveAsVendor(author: Author, id: number): Promise<PartyRow> {
  const { companyId, actor } = author;
  const taken = new Refusal(409, 'Failed to save as vendor: A vendor with this name already exists');
  // Stands around the whole transaction, so a vendor with the same name ends in this 409 with
  // nothing written. Asking for the name beforehand would leave a gap in which another call could
  // take it.
  return refuseDuplicate(taken, () =>
    transaction(async (client) => {
      const request = await holdRequest(client, companyId, id);
      if (request.pay_to_type !== 'vendor') throw badRequest('This request is a reimbursement, not a vendor payment.');
      // Checked under the lock, so of two calls at once the second waits, then sees the link and
      // creates no second vendor.
      if (request.pay_to_vendor_id) throw badRequest('This request is already linked to an existing vendor.');
      const name = readText(request.pay_to_name);
      if (!name) throw badRequest('Cannot save vendor — no payee name on the request.');
      const vendor = await insertRow<PartyRow>(client, 'vendors', companyId, {
        vendor_name: name,
        zelle_email: request.pay_to_zelle_email,
        zelle_phone: request.pay_to_zelle_phone,
        zelle_recipient_name: name,
        zelle_recipient_type: 'business',
        preferred_payment_method: request.preferred_payment_method,
      });
      // `vendor_id` keeps a vendor that was set before and takes the new one only where it is
      // empty. The version of the terms isn't raised: the payee is the same, so approvals already
      // given still count.
      await client.query(
        `UPDATE tamrix_requests SET pay_to_vendor_id = $2, vendor_id = COALESCE(vendor_id, $2), updated_at = now()
         WHERE id = $1`,
        [id, vendor.id],
      );
      const details = `Saved payee "${name}" as vendor #${vendor.id}`;
      await logActivity(client, author, id, { action: 'save_as_vendor', details });
      await invalidateReportCache(companyId, client);
      auditChange(client, companyId, actor, 'vendor', vendor.id, 'create', `Vendor created: ${name}`);
      // Other parts hear of the vendor only once it is committed and can be read.
      client.afterCommit(() => announceParty(vendorKind, vendor, 'created'));
      return vendor;
    }),
  );
}

export async function deleteRequest(author: Author, id: number): Promise<void> {
  const { companyId, actor } = author;
  await transaction(async (client) => {
    const request = await holdRequest(client, companyId, id);
    // Nobody would be left to take its entry back, should the transfer fail.
    const { rowCount } = await client.query(
      `SELECT FROM bank_transfers WHERE owner_type = 'payment request' AND owner_id = $1 AND status <> ALL ($2)`,
      [id, finalStatuses],
    );
    // One transfer that isn't in a final status is enough to refuse. The query selects no columns
    // because only the number of rows matters.
    if (rowCount > 0)
      throw new Refusal(
        409,
        'A transfer for this request is still under way. Wait for it, or cancel the request instead.',
      );
    // The id is enough here, because holdRequest has already made sure that the row belongs to the
    // company. Number and title for the audit come from the row read before it was deleted.
    await client.query('DELETE FROM tamrix_requests WHERE id = $1', [id]);
    const summary = `Payment request ${request.request_number} deleted: ${request.title}`;
    auditChange(client, companyId, actor, 'payment request', id, 'delete', summary);
  });
}
