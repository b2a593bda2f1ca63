// The one way in which clients' money moves: the bank account, what is owed to the clients, and the ledgers of these. It runs
// on the caller's client, in a `journalTransaction`: `validateTrustPosting` first, before any other lock, `writeTrustPosting` last.
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import type { Author } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { noteTrustMove } from '../../../ledger/server/journal/balances.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import type { EntryLine } from '../../../ledger/server/journal/journal-lines.ts';
import type { EntryOwner } from '../../../ledger/server/journal/posting.ts';
import type { TrustEntry, TrustEntryType } from '../../common/trust.ts';
import type { ClientMoney } from './clients-money.ts';
import { ensureTrustLiabilityAccount } from './trust-accounts.ts';

/** Whose money moves, and where it lies. */
export interface TrustParties extends ClientMoney {
  companyId: number;
  liabilityId: number;
  customerName: string;
  matter: TrustMatter | null;
  /** Of the posting that is being made. */
  postingId: number;
}

export interface TrustMatter {
  id: number;
  matter_number: string;
  matter_name: string;
  customer_id: number;
}

/** Postings of one client in one account take turns, from here to the commit. */
export async function holdClientMoney(client: Transaction, { trustAccountId, customerId }: ClientMoney): Promise<void> {
  await client.query('SELECT pg_advisory_xact_lock($1, $2)', [trustAccountId, customerId]);
}

/** Refuses accounts without clients' money, and matters of other clients. Takes the posting lock. */
export async function validateTrustPosting(
  client: Transaction,
  companyId: number,
  trustAccountId: number,
  customerId: number,
  matterId: number | null,
): Promise<TrustParties> {
  await holdClientMoney(client, { trustAccountId, customerId });
  // Locked, the account stays one with clients' money until the posting is done.
  const { rows } = await client.query<FoundParties>(
    `SELECT nextval('trust_ledger_entries_id_seq')::integer AS posting_id,
       (SELECT customer_name FROM customers WHERE id = $3 AND company_id = $2) AS customer_name,
       (
         SELECT json_build_object('id', id, 'matter_number', matter_number, 'matter_name', matter_name, 'customer_id', customer_id)
         FROM matters WHERE id = $4 AND company_id = $2
       ) AS matter,
       (SELECT id FROM accounts WHERE id = account.trust_liability_account_id AND is_active IS NOT FALSE) AS liability_id
     FROM accounts account WHERE id = $1 AND company_id = $2 AND is_trust_account FOR KEY SHARE OF account`,
    [trustAccountId, companyId, customerId, matterId],
  );
  const [found] = rows;
  if (!found) throw badRequest('Not a trust account. Flag the bank account as a trust (IOLTA) account first.');
  if (found.customer_name === null) throw notFound('Client not found');
  if (matterId !== null) refuseForeignMatter(found.matter, customerId);
  return {
    companyId,
    trustAccountId,
    customerId,
    customerName: found.customer_name,
    matter: found.matter,
    postingId: found.posting_id,
    liabilityId: found.liability_id ?? (await ensureTrustLiabilityAccount(client, companyId, trustAccountId)),
  };
}

interface FoundParties {
  posting_id: number;
  customer_name: string | null;
  matter: TrustMatter | null;
  liability_id: number | null;
}

function refuseForeignMatter(matter: TrustMatter | null, customerId: number): void {
  if (!matter) throw notFound('Matter not found');
  if (matter.customer_id !== customerId)
    throw new Refusal(422, 'Matter does not belong to this client. Trust money can never be applied across clients.');
}

export interface TrustPosting {
  date: string;
  /** Absent for corrections of the clients' ledgers alone. */
  journal?: TrustJournal;
  /** One for each place that the money comes from or goes to. */
  entries: readonly NewTrustEntry[];
}

export interface TrustJournal {
  type: string;
  description: string;
  reference?: string | null;
  lines: readonly EntryLine[];
}

export interface NewTrustEntry extends Partial<TrustDetails> {
  type: TrustEntryType;
  matter_id: number | null;
  cents: number;
}

/** What a ledger tells of a movement. */
export type TrustDetails = Pick<
  TrustEntry,
  'related_invoice_id' | 'check_number' | 'reference_number' | 'source_of_funds' | 'payee' | 'memo' | 'notice_method'
>;

export interface WrittenTrustPosting {
  entries: TrustEntry[];
  transactionId: number | null;
  reopenedYears: ReopenedYear[];
}

export const trustOwner = (postingId: number): EntryOwner => ({ type: 'trust posting', id: postingId });

export async function writeTrustPosting(
  client: Transaction,
  author: Author,
  parties: TrustParties,
  { date, journal, entries }: TrustPosting,
): Promise<WrittenTrustPosting> {
  const posted = journal ? await insertTrustJournal(client, author, parties, date, journal) : null;
  const { rows: written } = await client.query<TrustEntry>(
    `WITH tagged AS (
       UPDATE transactions SET matter_id = $8 WHERE id = $6 AND $8::integer IS NOT NULL
     )
     INSERT INTO trust_ledger_entries (
       id, company_id, posting_id, trust_account_id, customer_id, entry_date, related_transaction_id, created_by,
       matter_id, entry_type, amount, related_invoice_id, check_number, reference_number, source_of_funds, payee, memo,
       notice_method
     )
     SELECT CASE WHEN place = 0 THEN $1 ELSE nextval('trust_ledger_entries_id_seq') END, $2, $1, $3, $4, $5, $6, $7,
       matter_id, type, amount, related_invoice_id, check_number, reference_number, source_of_funds, payee, memo,
       notice_method
     FROM json_to_recordset($9) AS given (
       place integer, matter_id integer, type text, amount numeric, related_invoice_id integer, check_number text,
       reference_number text, source_of_funds text, payee text, memo text, notice_method text
     )
     ORDER BY place
     RETURNING *`,
    [
      parties.postingId,
      parties.companyId,
      parties.trustAccountId,
      parties.customerId,
      date,
      posted?.id ?? null,
      author.userId,
      parties.matter?.id ?? null,
      JSON.stringify(entries.map((entry, place) => ({ ...entry, place, amount: centsToDecimal(entry.cents) }))),
    ],
  );
  return { entries: written, transactionId: posted?.id ?? null, reopenedYears: posted?.reopenedYears ?? [] };
}

/** The entry belongs to the posting: nobody else changes it, or takes it back. */
function insertTrustJournal(
  client: Transaction,
  { companyId, userId }: Author,
  parties: TrustParties,
  date: string,
  { type, description, reference, lines }: TrustJournal,
) {
  const { trustAccountId, customerId, customerName, postingId } = parties;
  const bankLines = lines.filter((line) => line.account_id === trustAccountId);
  const moved = bankLines.reduce((sum, { debit, credit }) => sum + (toCents(debit) ?? 0) - (toCents(credit) ?? 0), 0);
  noteTrustMove(client, trustAccountId, moved);
  const party = { entity_type: 'customer', entity_id: customerId };
  return postEntry(client, {
    companyId,
    userId,
    header: {
      transaction_date: date,
      description,
      transaction_type: type,
      reference_number: reference,
      ...party,
      owner: trustOwner(postingId),
    },
    lines: lines.map((line) => ({ ...line, ...party, entity_name: customerName })),
  });
}

/** 'Ann Smith / 2027-0004', as descriptions and the audit log name whose money it is. */
export const nameParties = ({ customerName, matter }: TrustParties): string =>
  matter ? `${customerName} / ${matter.matter_number}` : customerName;
