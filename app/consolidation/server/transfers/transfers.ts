// Cash that moves from one company of the user to another. It is one record with an entry in each of the two books: both are
// written or none, and only together are they taken back.
import { readAmount } from '../../../frame/common/body-columns.ts';
import { fieldsOf, textOrNull, validateDate } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { companiesOpenTo } from '../../../frame/server/access/guards.ts';
import { type Actor, actorOf, auditChange } from '../../../frame/server/audit.ts';
import { database, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, forbidden, notFound } from '../../../frame/server/refusal.ts';
import { readId, type SignedInCall } from '../../../frame/server/routes.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { journalTransaction, postOnce } from '../../../ledger/server/journal/balances.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import { voidEntry } from '../../../ledger/server/journal/void.ts';
import type { IntercompanyTransfer, SavedTransfer } from '../../common/transfers.ts';

/**
 * Marks both entries as belonging to a transfer. Recording writes it and voiding hands it in
 * again, so the two have to use the same word.
 */
const ownerType = 'intercompany transfer';

/**
 * One company's half of a transfer: the cash account that the money leaves or reaches, and the
 * account that takes the other half of the entry.
 */
interface Side {
  companyId: number;
  companyName: string;
  cashAccountId: number;
  offsetAccountId: number;
}

/** Needs a role that writes in both companies. Each one's lock date holds for its own entry. */
export async function recordTransfer(call: SignedInCall): Promise<SavedTransfer> {
  const fields = fieldsOf(call.body);
  const cents = readAmount(fields.amount);
  if (cents === null) throw badRequest('Amount must be greater than zero.');
  // A date with a time after it is cut to its first ten characters, and a missing one becomes an
  // empty text for the check below.
  const date = String(fields.transfer_date ?? '').slice(0, 10);
  if (!validateDate(date, todayLocal())) throw badRequest('A valid transfer date is required');
  const [sourceId, destId] = [readId(fields.source_company_id), readId(fields.dest_company_id)];
  if (sourceId === null || destId === null) throw badRequest('Please choose both companies');
  if (sourceId === destId) throw badRequest('Source and destination must be different companies.');
  // Comes before the sides are read, since readSide relies on finding a name for both companies.
  const names = await requireWriter(call, [sourceId, destId]);
  const source = readSide(fields, 'source', sourceId, names);
  const dest = readSide(fields, 'dest', destId, names);
  const description = textOrNull(fields.description);
  const reference = textOrNull(fields.reference);
  if ((reference ?? '').length > 100) throw badRequest('A reference can have at most 100 characters');

  // The request is filed under the source company, though the work inside writes to both books.
  return postOnce(sourceId, call.body, async (client) => {
    // The transfer is written before its entries because they name its id as their owner. The ids
    // of the entries are still missing here and follow at the end.
    const { rows } = await client.query<{ id: number }>(
      `INSERT INTO intercompany_transfers
         (source_company_id, dest_company_id, transfer_date, amount, description, reference, created_by)
       VALUES ($1, $2, $3, $4, $5, $6, $7) RETURNING id`,
      [sourceId, destId, date, centsToDecimal(cents), description, reference, call.user.id],
    );
    const { id } = rows[0]!;
    // Posts one side's entry of two lines with the same amount, so it balances within its own
    // company. The usual text describes the entry only if the user gave no description, while the
    // audit trail has it in either case.
    const post = async (side: Side, other: Side, debited: number, credited: number, usual: string) => {
      const header = {
        transaction_date: date,
        description: description ?? usual,
        reference_number: reference,
        transaction_type: 'Intercompany Transfer',
        owner: { type: ownerType, id },
      };
      const amount = centsToDecimal(cents);
      const lines = [
        { account_id: debited, debit: amount },
        { account_id: credited, credit: amount },
      ];
      const posted = await postEntry(client, { companyId: side.companyId, userId: call.user.id, header, lines });
      // Each entry names the other company as its partner, so the two point at each other.
      await client.query('UPDATE transactions SET intercompany_partner_company_id = $2 WHERE id = $1', [
        posted.id,
        other.companyId,
      ]);
      auditChange(client, side.companyId, actorOf(call), 'intercompany_transfer', id, 'create', `${usual} recorded`);
      return posted;
    };
    const toDest = `Transfer to ${dest.companyName}`;
    const fromSource = `Transfer from ${source.companyName}`;
    // For 250.00 the source debits its offset account and credits its cash; the destination does
    // the reverse, debiting its cash and crediting its offset account.
    const paid = await post(source, dest, source.offsetAccountId, source.cashAccountId, toDest);
    const received = await post(dest, source, dest.cashAccountId, dest.offsetAccountId, fromSource);
    // Voiding finds the entries through these ids, and a side without one is passed over there.
    await client.query(
      'UPDATE intercompany_transfers SET source_transaction_id = $2, dest_transaction_id = $3 WHERE id = $1',
      [id, paid.id, received.id],
    );
    // Each side can reopen years of its own company, so both lists are handed on together.
    return {
      id,
      source_transaction_id: paid.id,
      dest_transaction_id: received.id,
      reopenedYears: [...paid.reopenedYears, ...received.reopenedYears],
    };
  });
}

async function requireWriter(call: SignedInCall, companyIds: readonly number[]): Promise<Map<number, string>> {
  const open = await companiesOpenTo(call, companyIds, 'write');
  // Only the companies that are open for writing come back, so a shorter list means that at least
  // one is closed to this person.
  if (open.length < companyIds.length) throw forbidden('You cannot post in both of these companies');
  return new Map(open.map(({ id, name }) => [id, name]));
}

function readSide(
  fields: Record<string, unknown>,
  side: 'source' | 'dest',
  companyId: number,
  names: ReadonlyMap<number, string>,
): Side {
  const word = side === 'source' ? 'Source' : 'Destination';
  const cashAccountId = readId(fields[`${side}_cash_account_id`]);
  const offsetAccountId = readId(fields[`${side}_offset_account_id`]);
  if (cashAccountId === null || offsetAccountId === null)
    throw badRequest(`${word} needs a cash account and an offset account`);
  if (cashAccountId === offsetAccountId) throw badRequest(`${word} cash and offset accounts must be different.`);
  // The name is there because requireWriter has refused the call unless both companies came back.
  return { companyId, companyName: names.get(companyId)!, cashAccountId, offsetAccountId };
}

/** For members of both companies; of one that is gone, nobody has to be. */
export async function readTransfer(call: SignedInCall, id: number): Promise<IntercompanyTransfer> {
  // A company that was deleted has left an empty reference, and the left joins keep the transfer
  // readable without its name.
  const { rows } = await database.query<IntercompanyTransfer>(
    `SELECT transfer.*, source.name AS source_company_name, dest.name AS dest_company_name
     FROM intercompany_transfers transfer
     LEFT JOIN companies source ON source.id = source_company_id LEFT JOIN companies dest ON dest.id = dest_company_id
     WHERE transfer.id = $1`,
    [id],
  );
  const companyIds = companiesOf(rows[0]);
  const open = await companiesOpenTo(call, companyIds, 'read');
  // A transfer that doesn't exist, one with no company left and one with a company closed to this
  // person get the same answer, so the answer doesn't tell them apart.
  if (!rows[0] || companyIds.length === 0 || open.length < companyIds.length) throw notFound('Transfer not found');
  return rows[0];
}

type Companies = Pick<IntercompanyTransfer, 'source_company_id' | 'dest_company_id'>;

/**
 * Leaves out companies that are gone, and gives an empty list when no transfer was found, so
 * readTransfer can call it before it checks the row.
 */
const companiesOf = (transfer: Companies | undefined) =>
  [transfer?.source_company_id, transfer?.dest_company_id].filter((id) => typeof id === 'number');

/** Takes back the entries of both sides, or neither. */
export async function voidTransfer(call: SignedInCall, id: number): Promise<{ reopenedYears: ReopenedYear[] }> {
  // Reading comes first, so somebody who may not see the transfer hears that it isn't found, and
  // somebody who may only read it is refused for lack of the right to write.
  await requireWriter(call, companiesOf(await readTransfer(call, id)));
  return journalTransaction(async (client) => {
    // The mark is set and checked in one statement. Of two calls at the same time the second waits
    // for the first, then finds the transfer voided and gets no row, so the entries are taken back
    // once.
    const { rows } = await client.query<IntercompanyTransfer>(
      'UPDATE intercompany_transfers SET voided_at = now() WHERE id = $1 AND voided_at IS NULL RETURNING *',
      [id],
    );
    const [transfer] = rows;
    // That the transfer exists was settled by readTransfer, so no row here is taken to mean that
    // it was voided before.
    if (!transfer) throw badRequest('This transfer is already voided');
    const actor = actorOf(call);
    const reopenedYears = [
      ...(await voidSide(client, actor, id, transfer.source_company_id, transfer.source_transaction_id)),
      ...(await voidSide(client, actor, id, transfer.dest_company_id, transfer.dest_transaction_id)),
    ];
    return { reopenedYears };
  });
}

async function voidSide(
  client: Transaction,
  actor: Actor,
  id: number,
  companyId: number | null,
  transactionId: number | null,
): Promise<ReopenedYear[]> {
  // Deleting a company or an entry empties its reference. That side has nothing left to void, and
  // the other one is still taken back.
  if (!companyId || !transactionId) return [];
  const owner = { type: ownerType, id };
  // The owner has to be the one that recordTransfer gave the entry: the same type and the id of
  // this transfer.
  const { reopenedYears } = await voidEntry(client, companyId, actor.id, transactionId, owner);
  auditChange(client, companyId, actor, 'intercompany_transfer', id, 'void', 'Transfer between companies voided');
  return reopenedYears;
}
