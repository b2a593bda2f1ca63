// What a run proposes for lines that neither the books nor a rule know: documents that they pay, the merchant's usual account,
// and transfers between the company's own accounts.
import { mostDaysApart } from '../../../banking/server/existing-entries.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { toCents } from '../../../frame/common/money.ts';
import { database, type Transaction } from '../../../frame/server/database.ts';
import { givingWay } from '../../../frame/server/giving-way.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import type { MatchType } from '../../common/bank-review.ts';
import { storeLinks } from '../documents/line-links.ts';
import {
  amountAlone,
  type DocumentType,
  pairWithDocuments,
  readUnlinkedDocuments,
} from '../documents/open-documents.ts';
import { type PartyFinder, partyFinder } from '../documents/party-finder.ts';
import { type Habit, habitKey, readHabits } from '../rules/habits.ts';
import { habitConfidence } from '../rules/suggested-rules.ts';

/**
 * `version` is the row's xmin as it was read. storeGuesses writes only where it is still the same,
 * so a line that changed in between keeps what it got meanwhile. `cents` is signed: above zero is
 * money in, below zero money out.
 */
interface OpenLine {
  id: number;
  version: string;
  date: string;
  cents: number;
  description: string;
  bank_account_id: number | null;
  /** An earlier run has found a document for it, by nothing but the amount. */
  is_linked: boolean;
}

interface Guess {
  line: OpenLine;
  type: MatchType;
  confidence: number;
  account_id: number | null;
  vendor_id?: number | null;
  customer_id?: number | null;
}

/**
 * Three stages, each taking only what the one before has left: documents, then habits and named
 * parties, then transfers. Without `lineIds` every open line is asked about.
 */
export async function guessLines(companyId: number, lineIds?: readonly number[]): Promise<void> {
  const waiting = await readOpenLines(companyId);
  // Pairs are made before the filter below, so that a line linked by its amount alone can still
  // turn out to be half of a transfer.
  const transfers = pairTransfers(waiting);
  // Each account has a sync of its own: what one half of a transfer seemed to pay is forgotten when the other one comes.
  const lines = waiting.filter((line) => !line.is_linked || transfers.has(line));
  const asked = lineIds && new Set(lineIds);
  // So does one half that nobody could tell for what it was.
  const isAsked = (line: OpenLine) => !asked || [line, transfers.get(line)].some((each) => each && asked.has(each.id));
  const linked = new Set<OpenLine>();
  for (const type of ['invoice', 'bill'] as const) {
    // A line of zero cents pays neither an invoice nor a bill, so it goes straight to `rest`.
    const paying = lines.filter((line) => isAsked(line) && (type === 'invoice' ? line.cents > 0 : line.cents < 0));
    for (const line of await linkDocuments(companyId, type, paying, transfers)) linked.add(line);
  }
  const rest = lines.filter((line) => !linked.has(line));
  const habitual = await guessByHabit(companyId, rest.filter(isAsked));
  const guessed = new Set(habitual.map((guess) => guess.line));
  // A transfer comes last: a habit of the line itself goes before it, and so does a document just
  // linked to the other half, as that half is then no longer free. Each half is assigned the
  // other's bank account: with -500 on Checking and 500 on Savings, the first line gets Savings
  // and the second Checking.
  const moved = rest.flatMap((line): Guess[] => {
    const other = transfers.get(line);
    if (!other || guessed.has(line) || !isAsked(line) || linked.has(other)) return [];
    return [{ line, type: 'transfer', confidence: 0.8, account_id: other.bank_account_id }];
  });
  await journalTransaction((client) => storeGuesses(client, companyId, [...habitual, ...moved]));
}

/** Transfers need both of their lines, so all that wait are read, whichever the run is about. */
async function readOpenLines(companyId: number): Promise<OpenLine[]> {
  // Open means without any match, or linked at exactly the `amountAlone` confidence; a stronger
  // link is not questioned again. The order by date is not for show: pairTransfers relies on it.
  const { rows } = await database.query<OpenLine & { amount: string }>(
    `SELECT id, xmin::text AS version, source_date AS date, source_amount AS amount, source_description AS description,
       bank_account_id, link_type IS NOT NULL AS is_linked
     FROM pending_transactions
     WHERE company_id = $1 AND status = 'pending' AND NOT is_assigned_by_hand AND assigned_account_id IS NULL
       AND withdrawn_at IS NULL AND (
         match_stage = 'needs_review' AND link_type IS NULL
         OR match_stage = 'suggested' AND link_type IS NOT NULL AND match_confidence = $2
       )
     ORDER BY source_date, id`,
    [companyId, amountAlone],
  );
  // Whole cents make exact map keys, which pairTransfers needs to look up the opposite amount.
  return rows.map(({ amount, ...line }) => ({ ...line, cents: toCents(amount)! }));
}

/** Opposite amounts on two of the company's accounts, a few days apart, one for one. */
function pairTransfers(lines: readonly OpenLine[]): Map<OpenLine, OpenLine> {
  // Holds the lines that have no partner yet under their signed cents, in each list the earliest
  // first.
  const waiting = new Map<number, OpenLine[]>();
  const pairs = new Map<OpenLine, OpenLine>();
  for (const line of lines) {
    // Zero would be its own opposite, and without a bank account nobody can tell whether two lines
    // are on different ones.
    if (line.bank_account_id === null || line.cents === 0) continue;
    const earliest = addDays(line.date, -mostDaysApart);
    const opposite = waiting.get(-line.cents) ?? [];
    // Lines come by date, so one that is too old for this line is too old for all that follow and
    // can be dropped for good.
    while (opposite[0] && opposite[0].date < earliest) opposite.shift();
    // An opposite amount on the same account, such as a payment and its refund, is no transfer. It
    // is passed over but stays in the list for a later line.
    const place = opposite.findIndex((each) => each.bank_account_id !== line.bank_account_id);
    const [other] = place < 0 ? [] : opposite.splice(place, 1);
    const equal = waiting.get(line.cents);
    // A paired line never enters `waiting`, and its partner was just spliced out, which keeps
    // pairs one for one. For example, -500 waits under -500; when 500 comes from another account a
    // day later, it looks there and takes it.
    if (other) pairs.set(line, other).set(other, line);
    else if (equal) equal.push(line);
    else waiting.set(line.cents, [line]);
  }
  return pairs;
}

/** Links lines to documents that they would pay in full. Half of a transfer needs more than the amount for that. */
async function linkDocuments(
  companyId: number,
  type: DocumentType,
  lines: readonly OpenLine[],
  transfers: ReadonlyMap<OpenLine, OpenLine>,
): Promise<OpenLine[]> {
  if (lines.length === 0) return [];
  const documents = await readUnlinkedDocuments(companyId, type);
  // Half of a transfer that matches a document by amount alone is dropped here and goes on to the
  // later stages.
  const pairs = (await pairWithDocuments(lines, type, documents)).filter(
    ({ line, confidence }) => confidence > amountAlone || !transfers.has(line),
  );
  if (pairs.length === 0) return [];
  // Each line gets one link, for all that is still open on the document.
  const links = pairs.map(({ line, document, confidence }) => ({
    line,
    links: [{ document_id: document.id, cents: document.openCents }],
    isByHand: false,
    confidence,
  }));
  await journalTransaction((client) => storeLinks(client, companyId, type, links));
  return pairs.map(({ line }) => line);
}

/** What the company did with the merchant before; else the vendor or customer that the bank names. */
async function guessByHabit(companyId: number, lines: readonly OpenLine[]): Promise<Guess[]> {
  if (lines.length === 0) return [];
  const habits = await readHabits(database, companyId);
  const { vendors, customers, expenseAccounts } = await readParties(companyId);
  const guesses: Guess[] = [];
  const giveWay = givingWay();
  for (const line of lines) {
    await giveWay();
    const isMoneyIn = line.cents > 0;
    // The direction is part of the key, so a refund from a merchant doesn't follow what was done
    // with payments to it.
    const habit = habits.get(habitKey({ source_description: line.description }, isMoneyIn));
    // A habit that points to the line's own bank account is of no use, since both sides of the
    // entry would be the same account. The line then falls through to the parties.
    if (habit && habit.account_id !== line.bank_account_id) {
      guesses.push({ line, ...guessOf(habit) });
      continue;
    }
    const partyId = bestParty(isMoneyIn ? customers : vendors, line.description);
    if (partyId === null) continue;
    // Only vendors have a usual account. A customer, or a vendor without one, is proposed alone,
    // with 0.6 instead of 0.75.
    const account_id = isMoneyIn ? null : (expenseAccounts.get(partyId) ?? null);
    const party = isMoneyIn ? { customer_id: partyId } : { vendor_id: partyId };
    guesses.push({ line, type: 'similar', confidence: account_id ? 0.75 : 0.6, account_id, ...party });
  }
  return guesses;
}

const guessOf = (habit: Habit): Omit<Guess, 'line'> => ({
  type: 'similar',
  confidence: habitConfidence(habit),
  account_id: habit.account_id,
  vendor_id: habit.vendor_id,
  customer_id: habit.customer_id,
});

/**
 * One query reads both tables. Vendors and customers are numbered separately, so the same id can
 * occur in both; hence two finders, and a map of accounts for vendors alone.
 */
async function readParties(companyId: number) {
  const { rows } = await database.query<{ id: number; name: string; account_id: number | null; is_vendor: boolean }>(
    `SELECT id, vendor_name AS name, default_expense_account_id AS account_id, TRUE AS is_vendor
     FROM vendors WHERE company_id = $1
     UNION ALL SELECT id, customer_name, NULL, FALSE FROM customers WHERE company_id = $1`,
    [companyId],
  );
  const vendors = rows.filter((party) => party.is_vendor);
  return {
    vendors: partyFinder(vendors),
    customers: partyFinder(rows.filter((party) => !party.is_vendor)),
    expenseAccounts: new Map(vendors.map((vendor) => [vendor.id, vendor.account_id])),
  };
}

function bestParty(findParties: PartyFinder, description: string): number | null {
  // The finder gives pairs of id and score; the highest score wins, and equal ones keep the
  // finder's order.
  const found = [...findParties(description)].sort(([, one], [, other]) => other - one);
  return found[0]?.[0] ?? null;
}

async function storeGuesses(client: Transaction, companyId: number, guesses: readonly Guess[]): Promise<void> {
  if (guesses.length === 0) return;
  // The arrays run in parallel: the same position in each belongs to the same guess. An old link
  // by amount is cleared along with the update.
  const { rows } = await client.query<{ id: number }>(
    `UPDATE pending_transactions line SET match_stage = 'suggested', match_type = type, match_confidence = confidence,
       assigned_account_id = account_id, assigned_vendor_id = vendor_id, assigned_customer_id = customer_id,
       linked_invoice_id = NULL, linked_bill_id = NULL, link_type = NULL, updated_at = now()
     FROM unnest(
       $2::integer[], $3::text[], $4::text[], $5::numeric[], $6::integer[], $7::integer[], $8::integer[]
     ) AS guess (id, version, type, confidence, account_id, vendor_id, customer_id)
     WHERE line.id = guess.id AND line.company_id = $1 AND line.xmin::text = version AND status = 'pending'
     RETURNING line.id`,
    [
      companyId,
      guesses.map(({ line }) => line.id),
      guesses.map(({ line }) => line.version),
      guesses.map((guess) => guess.type),
      guesses.map((guess) => guess.confidence),
      guesses.map((guess) => guess.account_id),
      guesses.map((guess) => guess.vendor_id ?? null),
      guesses.map((guess) => guess.customer_id ?? null),
    ],
  );
  // Only lines that were really updated lose their allocations; one that was skipped for a changed
  // version keeps its own.
  await client.query('DELETE FROM pending_transaction_allocations WHERE pending_transaction_id = ANY ($1)', [
    rows.map((line) => line.id),
  ]);
}
