// The one way in which gifts get into the books and into the records of their givers: one entry for each restriction, which
// carries its tag, and a contribution for everything that somebody gave. Whatever fails takes all of it back.
import { centsToDecimal } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { saveTags, type WrittenBy } from '../../../ledger/server/dimensions/tags.ts';
import { postEntries } from '../../../ledger/server/journal/journal.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import type { EntryOwner } from '../../../ledger/server/journal/posting.ts';
import type { Contribution } from '../../common/gifts.ts';

export interface Gift {
  /** Null for what belongs to nobody, such as loose cash. */
  donor_id: number | null;
  cents: number;
  income_account_id: number;
  restriction_id: number | null;
  /** Behind the label in the memo of the income. */
  purpose?: string;
  /** Further columns of the contribution. */
  details?: Partial<Contribution>;
}

export interface GiftPosting {
  /** The day of the entry. */
  day: string;
  /** The day that decides the tax year, where the entry had to move. */
  givenOn?: string;
  depositAccountId: number;
  label: string;
  /** Behind the label in brackets, where the restriction has to be told. */
  describe?: (gifts: readonly Gift[]) => string;
  reference?: string | null;
  /** Without one, the entry belongs to the one gift that it holds. */
  owner?: EntryOwner;
  /** Whom the entry names. */
  donor?: { id: number; name: string };
  /** The lines of the income name the donor as well. */
  linesNameDonor?: true;
  /** What a service kept, and the account for it. */
  fee?: { cents: number; accountId: number };
  /** The tags of a form, and whether a required one may be missing. */
  tags?: { class_id?: unknown; location_id?: unknown; tracking_assignments?: unknown };
  by?: WrittenBy;
}

export interface PostedGifts {
  /** In the order in which the restrictions first appear among the gifts. */
  entryIds: number[];
  /** One for each gift that has a donor, in their order. */
  contributions: Contribution[];
  reopenedYears: ReopenedYear[];
}

export async function postGifts(
  client: Transaction,
  { companyId, userId }: Author,
  gifts: readonly Gift[],
  posting: GiftPosting,
): Promise<PostedGifts> {
  const ids = await takeIds(client, gifts.filter(({ donor_id }) => donor_id !== null).length);
  const owner = posting.owner ?? { type: 'gift', id: ids[0]! };
  const groups = [...Map.groupBy(gifts, (gift) => gift.restriction_id)];
  const party = posting.donor ? { entity_type: 'donor', entity_id: posting.donor.id } : {};
  const posted = await postEntries(
    client,
    groups.map(([, group]) => ({
      companyId,
      userId,
      header: {
        transaction_date: posting.day,
        description: posting.describe ? `${posting.label} (${posting.describe(group)})` : posting.label,
        reference_number: posting.reference,
        transaction_type: 'Deposit',
        owner,
        ...party,
        class_id: readId(posting.tags?.class_id),
        location_id: readId(posting.tags?.location_id),
      },
      lines: linesOf(group, posting),
    })),
  );
  const entryOf = new Map<number | null, number>();
  const reopenedYears: ReopenedYear[] = [];
  for (const [index, [restriction]] of groups.entries()) {
    const entry = posted[index]!;
    if (entry instanceof Refusal) throw entry;
    const tags = { ...posting.tags, donor_restriction_id: restriction };
    await saveTags(client, companyId, 'transaction', entry.id, tags, 'create', posting.by ?? 'program');
    entryOf.set(restriction, entry.id);
    reopenedYears.push(...entry.reopenedYears);
  }
  const day = posting.givenOn ?? posting.day;
  const contributions = await writeContributions(client, companyId, day, ids, gifts, entryOf);
  return { entryIds: [...entryOf.values()], contributions, reopenedYears };
}

/** The deposit, what was kept of it, and the income by purpose. */
function linesOf(gifts: readonly Gift[], posting: GiftPosting): EntryLine[] {
  const { depositAccountId, label, fee, donor, linesNameDonor } = posting;
  const party = linesNameDonor && donor && { entity_type: 'donor', entity_id: donor.id, entity_name: donor.name };
  const total = sumOf(gifts);
  const lines: EntryLine[] = [
    { account_id: depositAccountId, debit: centsToDecimal(total - (fee?.cents ?? 0)), memo: label },
  ];
  if (fee?.cents) lines.push({ account_id: fee.accountId, debit: centsToDecimal(fee.cents), memo: 'Processing fee' });
  const purposes = Map.groupBy(gifts, ({ income_account_id, purpose }) => `${income_account_id} ${purpose}`);
  for (const given of purposes.values()) {
    const { income_account_id, purpose } = given[0]!;
    const memo = purpose ? `${label} — ${purpose}` : label;
    lines.push({ account_id: income_account_id, credit: centsToDecimal(sumOf(given)), memo, ...party });
  }
  return lines;
}

const sumOf = (gifts: readonly Gift[]) => gifts.reduce((sum, gift) => sum + gift.cents, 0);

/** Taken before anything is written: a gift's entry names the contribution, which names the entry. */
async function takeIds(client: Transaction, count: number): Promise<number[]> {
  const { rows } = await client.query<{ id: number }>(
    `SELECT nextval('contribution_details_id_seq')::integer AS id FROM generate_series(1, $1)`,
    [count],
  );
  return rows.map((row) => row.id);
}

async function writeContributions(
  client: Transaction,
  companyId: number,
  day: string,
  ids: readonly number[],
  gifts: readonly Gift[],
  entryOf: ReadonlyMap<number | null, number>,
): Promise<Contribution[]> {
  const given = gifts.filter(({ donor_id }) => donor_id !== null);
  const rows = given.map(({ donor_id, cents, restriction_id, details }, index) => ({
    goods_services_fmv: 0,
    is_noncash: false,
    is_quid_pro_quo: false,
    ...details,
    id: ids[index],
    donor_id,
    amount: centsToDecimal(cents),
    transaction_id: entryOf.get(restriction_id),
  }));
  const { rows: written } = await client.query<Contribution>(
    `INSERT INTO contribution_details (
       id, company_id, contribution_date, transaction_id, donor_id, amount, is_noncash, noncash_description, is_quid_pro_quo,
       goods_services_description, goods_services_fmv, church_fund_id, church_batch_id, memo
     )
     SELECT id, $1, $2, transaction_id, donor_id, amount, is_noncash, noncash_description, is_quid_pro_quo,
       goods_services_description, goods_services_fmv, church_fund_id, church_batch_id, memo
     FROM json_to_recordset($3) AS given (
       id integer, transaction_id integer, donor_id integer, amount numeric, is_noncash boolean, noncash_description text,
       is_quid_pro_quo boolean, goods_services_description text, goods_services_fmv numeric, church_fund_id integer,
       church_batch_id integer, memo text
     )
     RETURNING *`,
    [companyId, day, JSON.stringify(rows)],
  );
  return written.sort((a, b) => a.id - b.id);
}
