// Single gifts: new ones, and money that is in the books already and turns out to be somebody's gift.
import { readAmount, readCents, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId, readReference } from '../../../frame/server/routes.ts';
import { insertRow, requireOwn } from '../../../frame/server/rows.ts';
import { assetTypes, incomeTypes } from '../../../ledger/common/account-types.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { payrollOwner } from '../../../ledger/common/pay-readers.ts';
import { postOnce } from '../../../ledger/server/journal/balances.ts';
import type { EntriesThatGo } from '../../../ledger/server/journal/entries-that-go.ts';
import { setEntryOwner } from '../../../ledger/server/journal/entry-owner.ts';
import { holdEntries, type StoredEntry } from '../../../ledger/server/journal/stored-entries.ts';
import type { Contribution } from '../../common/gifts.ts';
import { vMoney } from '../papers/org-paper.ts';
import { postGifts } from './gift-writer.ts';

export interface RecordedGift {
  contribution: Contribution;
  /** Null for goods, which post nothing. */
  transaction_id: number | null;
  /**
   * Passed on from postGifts. Goods post nothing and give an empty list.
   */
  reopenedYears: ReopenedYear[];
}

/**
 * Reads what it can before any query, then finds the donor, writes the gift and its audit line
 * through the one client that postOnce provides. Money goes by way of recordMoney into the books;
 * goods only get a row on the donor's record.
 */
export function recordContribution(author: Author, body: unknown): Promise<RecordedGift> {
  const { companyId, actor } = author;
  const fields = fieldsOf(body);
  // No date means today, but a date that can't be read is refused and not replaced by today.
  const day = isEmptyField(fields.contribution_date) ? todayLocal() : readDate(fields.contribution_date);
  if (!day) throw badRequest('A valid date is required');
  // Only a real boolean counts; the text 'true' is treated as money.
  const isNoncash = fields.is_noncash === true;
  // Goods may come without a value and are then recorded at 0.00. For money an amount that can't
  // be read stays null and is refused on the next line.
  const cents = isNoncash ? (readCents(fields.amount) ?? 0) : readAmount(fields.amount);
  if (cents === null || cents < 0) throw badRequest('Enter an amount greater than zero');
  const details = { ...readReturn(fields), memo: readText(fields.memo) };
  return postOnce(companyId, body, async (client) => {
    const donor = await findDonor(client, companyId, readId(fields.donor_id));
    const recorded = isNoncash
      ? await recordGoods(client, companyId, donor.id, day, cents, { ...details, ...readGoods(fields) })
      : await recordMoney(client, author, donor, { day, cents, details, fields });
    const summary = `Gift ${isNoncash ? 'in goods' : vMoney(centsToDecimal(cents))} from ${donor.donor_name}`;
    auditChange(client, companyId, actor, 'contribution', recorded.contribution.id, 'create', summary);
    return recorded;
  });
}

interface MoneyGiven {
  day: string;
  cents: number;
  details: Partial<Contribution>;
  fields: Record<string, unknown>;
}

/**
 * Posts a list of exactly one gift, so the first contribution and the first entry id in the result
 * are the ones of this gift.
 */
async function recordMoney(
  client: Transaction,
  author: Author,
  donor: NamedDonor,
  { day, cents, details, fields }: MoneyGiven,
): Promise<RecordedGift> {
  const accounts = [readReference(fields.deposit_account_id), readReference(fields.income_account_id)] as const;
  const [deposit, income] = await requireAccounts(client, author.companyId, accounts);
  const { class_id, location_id, tracking_assignments, donor_restriction_id } = fields;
  const restriction = await readRestriction(client, author.companyId, { tracking_assignments, donor_restriction_id });
  const gift = { donor_id: donor.id, cents, income_account_id: income, restriction_id: restriction, details };
  const posted = await postGifts(client, author, [gift], {
    day,
    depositAccountId: deposit,
    label: `Gift — ${donor.donor_name}`,
    donor: { id: donor.id, name: donor.donor_name },
    tags: { class_id, location_id, tracking_assignments },
    by: 'form',
  });
  const [contribution] = posted.contributions;
  return { contribution: contribution!, transaction_id: posted.entryIds[0]!, reopenedYears: posted.reopenedYears };
}

/** Forms name the restriction among the other dimensions. */
async function readRestriction(
  client: Runner,
  companyId: number,
  { tracking_assignments: pairs, donor_restriction_id: id }: Record<string, unknown>,
): Promise<number | null> {
  // A restriction sent by itself wins, even when it is null: that says the gift has none. The
  // other dimensions are searched only if the field is missing altogether.
  if (id !== undefined) return readReference(id);
  // Anything but a list counts as an empty one, and pairs without a readable id are dropped. With
  // no ids left the query matches nothing and the gift is unrestricted.
  const valueIds = (Array.isArray(pairs) ? pairs : []).map((pair) => readId(pair?.value_id)).filter((each) => each);
  // The form sends ids of dimension values; legacy_id leads from such a value to the restriction
  // behind it.
  const { rows } = await client.query<{ id: number }>(
    `SELECT legacy_id AS id FROM tracking_dimension_values
     WHERE company_id = $1 AND legacy_kind = 'donor_restriction' AND id = ANY ($2) LIMIT 1`,
    [companyId, valueIds],
  );
  return rows[0]?.id ?? null;
}

async function requireAccounts(
  client: Runner,
  companyId: number,
  [depositId, incomeId]: readonly [number | null, number | null],
): Promise<[number, number]> {
  if (!depositId || !incomeId) throw badRequest('Choose both a deposit account and a contribution income account');
  // Has to come before the types are read: the query below doesn't filter by company, and typeOf()
  // counts on both accounts being found.
  await requireOwn(client, companyId, { accounts: [depositId, incomeId] });
  const { rows } = await client.query<{ id: number; account_type: string }>(
    'SELECT id, account_type FROM accounts WHERE id IN ($1, $2)',
    [depositId, incomeId],
  );
  const typeOf = (id: number) => rows.find((account) => account.id === id)!.account_type;
  if (!assetTypes.includes(typeOf(depositId))) throw badRequest('The money has to go to a bank account or other asset');
  if (!incomeTypes.includes(typeOf(incomeId))) throw badRequest('A gift must post to an Income account');
  return [depositId, incomeId];
}

async function recordGoods(
  client: Transaction,
  companyId: number,
  donorId: number,
  day: string,
  cents: number,
  details: Partial<Contribution>,
): Promise<RecordedGift> {
  // The details are spread first, so they can't override donor, date, amount or the mark for
  // goods.
  const contribution = await insertRow<Contribution>(client, 'contribution_details', companyId, {
    ...details,
    donor_id: donorId,
    contribution_date: day,
    amount: centsToDecimal(cents),
    is_noncash: true,
  });
  return { contribution, transaction_id: null, reopenedYears: [] };
}

function readGoods(fields: Record<string, unknown>): Partial<Contribution> {
  const description = readText(fields.noncash_description);
  if (!description) throw badRequest('Describe what was given');
  return { noncash_description: description };
}

/** What the donor received in return. */
function readReturn(fields: Record<string, unknown>): Partial<Contribution> {
  // A missing or unreadable value counts as 0.00; only one below zero is refused.
  const fair = readCents(fields.goods_services_fmv) ?? 0;
  if (fair < 0) throw badRequest('The value of what the donor received cannot be below zero');
  return {
    is_quid_pro_quo: fields.is_quid_pro_quo === true,
    goods_services_description: readText(fields.goods_services_description),
    goods_services_fmv: centsToDecimal(fair),
  };
}

interface NamedDonor {
  id: number;
  donor_name: string;
}

/**
 * Finds the donor within the company, and a null id ends in the same refusal as an unknown one,
 * because nothing equals NULL in SQL. Inside a transaction the key share lock keeps the donor from
 * being deleted before the gift is written, while others can still change the name.
 */
export async function findDonor(
  client: Runner,
  companyId: number,
  id: number | null,
  missing = 'Donor not found',
): Promise<NamedDonor> {
  const { rows } = await client.query<NamedDonor>(
    'SELECT id, donor_name FROM donors WHERE id = $1 AND company_id = $2 FOR KEY SHARE',
    [id, companyId],
  );
  if (!rows[0]) throw notFound(missing);
  return rows[0];
}

/** Makes an entry that is in the books already somebody's gift, or somebody else's. */
export function attributeEntry({ companyId }: Author, body: unknown): Promise<Contribution> {
  const fields = fieldsOf(body);
  const [transactionId, donorId] = [readId(fields.transaction_id), readId(fields.donor_id)];
  if (!transactionId || !donorId) throw badRequest('transaction_id and donor_id are required');
  // Null stands for no amount sent, which later means the total of the entry. Zero is an amount of
  // its own and is kept.
  const cents = isEmptyField(fields.amount) ? null : readCents(fields.amount);
  if (!isEmptyField(fields.amount) && (cents === null || cents < 0))
    throw badRequest('The amount must be a number of at least zero');
  return transaction(async (client) => {
    // The lock holds the entry as the checks below find it until the transaction ends, so it can't
    // be voided or change owner in between. Two calls for the same entry wait for each other.
    const { rows } = await client.query<StoredEntry & { total_amount: string }>(
      'SELECT * FROM transactions WHERE id = $1 AND company_id = $2 FOR NO KEY UPDATE',
      [transactionId, companyId],
    );
    const [entry] = rows;
    if (!entry) throw notFound('Transaction not found');
    // The conflict rule of the insert covers only gifts without an offering batch. An offering's
    // entry let through here would get a further gift beside those already counted.
    if (entry.owner_type === 'offering')
      throw badRequest(
        'This deposit is an offering, whose gifts are credited already. Unpost the offering to change them.',
      );
    // Whoever may not know what colleagues earn would read it as the amount of the gift.
    if (entry.owner_type === payrollOwner) throw badRequest('This transaction pays employees, so it is no gift');
    // voidContributions marks the gifts that exist when an entry is voided; one added afterwards
    // would have missed that.
    if (entry.is_voided) throw badRequest('A voided transaction is no gift');
    await findDonor(client, companyId, donorId);
    // A payment stays the customer's, whose balance it lowers.
    if (entry.entity_type === null || entry.entity_type === 'donor')
      await client.query("UPDATE transactions SET entity_type = 'donor', entity_id = $2 WHERE id = $1", [
        transactionId,
        donorId,
      ]);
    const { is_quid_pro_quo, goods_services_description, goods_services_fmv } = readReturn(fields);
    // Outside offerings an entry has at most one gift, so a second call updates that row and keeps
    // its id and date. The fields about what the donor received are replaced too: leave them out
    // and they go back to false, null and 0.00. For an entry of 75.00, no amount gives 75.00 and
    // an amount of 0 gives 0.00.
    const written = await client.query<Contribution>(
      `INSERT INTO contribution_details (company_id, transaction_id, donor_id, contribution_date, amount, is_quid_pro_quo,
         goods_services_description, goods_services_fmv)
       VALUES ($1, $2, $3, $4, $5, $6, $7, $8)
       ON CONFLICT (transaction_id) WHERE church_batch_id IS NULL DO UPDATE SET
         donor_id = excluded.donor_id, amount = excluded.amount, is_quid_pro_quo = excluded.is_quid_pro_quo,
         goods_services_description = excluded.goods_services_description,
         goods_services_fmv = excluded.goods_services_fmv, updated_at = now()
       RETURNING *`,
      [
        companyId,
        transactionId,
        donorId,
        entry.transaction_date,
        centsToDecimal(cents ?? toCents(entry.total_amount) ?? 0),
        is_quid_pro_quo,
        goods_services_description,
        goods_services_fmv,
      ],
    );
    return written.rows[0]!;
  });
}

export async function findContribution(
  companyId: number,
  id: number,
): Promise<{ contribution: Contribution; donor_name: string }> {
  const { rows } = await database.query<Contribution & { donor_name: string }>(
    `SELECT gift.*, donor_name FROM contribution_details gift JOIN donors ON donors.id = donor_id
     WHERE gift.id = $1 AND gift.company_id = $2`,
    [id, companyId],
  );
  if (!rows[0]) throw notFound('Contribution not found');
  // The name comes from the joined donor, so it is split off to leave only the gift's own columns.
  const { donor_name, ...contribution } = rows[0];
  return { contribution, donor_name };
}

/** Takes a gift off its donor's record. Its entry stays as a plain one, which can be deleted or voided like any other. */
export function deleteContribution(
  { companyId, actor }: Author,
  id: number,
): Promise<{ success: true; transaction_id: number | null }> {
  return transaction(async (client) => {
    // Goods have no entry, hence the left join. The lock names the gift alone, because PostgreSQL
    // refuses to lock the side of an outer join that may be empty.
    const { rows } = await client.query<Contribution & { owner_type: string | null }>(
      `SELECT gift.*, owner_type FROM contribution_details gift LEFT JOIN transactions entry ON entry.id = transaction_id
       WHERE gift.id = $1 AND gift.company_id = $2 FOR UPDATE OF gift`,
      [id, companyId],
    );
    const [gift] = rows;
    if (!gift) throw notFound('Contribution not found');
    if (gift.church_batch_id !== null)
      throw badRequest('This gift was counted with an offering. Unpost the offering to change it.');
    // Only an entry that belongs to a gift is released. One that was in the books before and
    // merely attributed has another owner or none, and keeps it.
    if (gift.transaction_id !== null && gift.owner_type === 'gift') {
      // The entry is held in the name of this gift before its owner is cleared, and both happen in
      // the same transaction as the delete. If a step fails, gift and entry stay tied as they
      // were.
      await holdEntries(client, companyId, [gift.transaction_id], { type: 'gift', id });
      await setEntryOwner(client, gift.transaction_id, null);
    }
    await client.query('DELETE FROM contribution_details WHERE id = $1', [id]);
    const summary = `Gift ${vMoney(gift.amount)} of ${gift.contribution_date} taken off the giving record`;
    // The summary is built from the row read at the start, since the gift itself is gone by now.
    auditChange(client, companyId, actor, 'contribution', id, 'delete', summary);
    return { success: true, transaction_id: gift.transaction_id };
  });
}

/** Gifts whose entry is voided don't count. With an entry that is deleted they go by themselves. */
export async function voidContributions(client: Transaction, { entryIds, verb }: EntriesThatGo): Promise<[]> {
  // One entry can carry several gifts, as an offering does, and they are all marked together. The
  // rows stay, so whoever sums gifts has to leave out the voided ones, as readPledges does.
  if (verb === 'void')
    await client.query(
      'UPDATE contribution_details SET is_voided = TRUE, updated_at = now() WHERE transaction_id = ANY ($1)',
      [entryIds],
    );
  return [];
}
