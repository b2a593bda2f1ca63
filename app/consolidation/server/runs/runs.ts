// Runs over a group's period. Whoever changes a run holds it: a scan can't take away what somebody is posting.
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { database, type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { isOwedSql } from '../../../sales/server/invoices/invoice-kind.ts';
import {
  isClosedRun,
  type ListedRun,
  type MatchPair,
  type RunDetail,
  type ScanResult,
  type UnmatchedBill,
  type UnmatchedInvoice,
} from '../../common/runs.ts';
import { type BilledDocument, type DocumentPair, pairDocuments } from './matching.ts';
import { readOpenAmounts } from './open-amounts.ts';

/** A run with what its group says of it. */
export type OwnedRun = Omit<RunDetail, 'pairs' | 'unmatched_a' | 'unmatched_b' | 'is_outdated'>;

/** A run of somebody else's group is as good as none. */
export async function _getOwnedRunOrFail(
  runId: number,
  userId: number,
  client: Runner = database,
  lock: '' | 'FOR NO KEY UPDATE OF run' = '',
): Promise<OwnedRun> {
  // The lock can only be one of the two literals of its type, which is why it may be put into the
  // text of the query. It names the run alone, so the joined group stays free for others, and it
  // doesn't block rows elsewhere that merely refer to the run.
  const { rows } = await client.query<OwnedRun>(
    `SELECT run.*, parent_company_id, match_amount_tolerance, match_date_window_days, reporting_currency
     FROM consolidation_runs run JOIN consolidation_groups own_group ON own_group.id = run.group_id
     WHERE run.id = $1 AND owner_user_id = $2 ${lock}`,
    [runId, userId],
  );
  if (!rows[0]) throw notFound('Run not found');
  return rows[0];
}

/** For a change of the run, which nobody else changes until the transaction ends. */
export const holdRun = (client: Transaction, runId: number, userId: number): Promise<OwnedRun> =>
  _getOwnedRunOrFail(runId, userId, client, 'FOR NO KEY UPDATE OF run');

/**
 * Doesn't ask whose group it is: the caller has to have checked the owner.
 */
export async function listRuns(groupId: number): Promise<ListedRun[]> {
  // Counting in a subquery keeps runs without pairs in the list, with a count of 0.
  const { rows } = await database.query<ListedRun>(
    `SELECT run.*, (SELECT count(*)::integer FROM consolidation_match_pairs WHERE run_id = run.id) AS pair_count
     FROM consolidation_runs run WHERE group_id = $1 ORDER BY period_end DESC, id DESC`,
    [groupId],
  );
  return rows;
}

/**
 * Side a is the seller with the invoice, side b the buyer with the bill. The names are those that
 * the companies have now, while the figures were stored by the scan.
 */
export async function readPairs(client: Runner, runId: number): Promise<MatchPair[]> {
  const { rows } = await client.query<MatchPair>(
    `SELECT pair.*, seller.name AS a_company_name, buyer.name AS b_company_name
     FROM consolidation_match_pairs pair
     JOIN companies seller ON seller.id = a_company_id JOIN companies buyer ON buyer.id = b_company_id
     WHERE run_id = $1 ORDER BY date_a DESC, pair.id DESC`,
    [runId],
  );
  return rows;
}

/**
 * What differs between invoices and bills in readDocuments. These values become part of the
 * query's text, so they have to stay fixed words of the code and never come from a request.
 */
interface DocumentSource {
  table: 'invoices' | 'bills';
  date: 'invoice_date' | 'bill_date';
  number: 'invoice_number' | 'bill_number';
  side: 'a' | 'b';
  /** Drafts of invoices aren't sent yet; a bill waits for its pair from the day on which it is entered. */
  counts: string;
}

/**
 * The condition is written for the alias that readDocuments gives the table, so the two have to
 * change together.
 */
const invoiceSource: DocumentSource = {
  ...{ table: 'invoices', date: 'invoice_date', number: 'invoice_number', side: 'a' },
  counts: isOwedSql('document'),
};
/**
 * A bill without a status counts. Without COALESCE the comparison with NULL would give NULL, and
 * the bill would drop out unnoticed.
 */
const billSource: DocumentSource = {
  ...{ table: 'bills', date: 'bill_date', number: 'bill_number', side: 'b' },
  counts: "COALESCE(lower(document.status), '') NOT IN ('void', 'voided', 'cancelled')",
};

/**
 * Just the fields that the query needs, so that a scan can pass a copy of its run with another
 * start.
 */
type RunPeriod = Pick<OwnedRun, 'id' | 'group_id' | 'period_start' | 'period_end'>;

/** What the members have written each other in the run's period, in US dollars: all of it, or what has no pair. */
async function readDocuments<Row>(
  client: Runner,
  { table, date, number, side, counts }: DocumentSource,
  run: RunPeriod,
  which: 'all' | 'unmatched',
): Promise<Row[]> {
  // Issuer and partner both have to be members of the group and differ from each other. The total
  // in base currency goes first, and the plain total stands in where there is none. With 'all', $4
  // is true and the search for a stored pair doesn't matter; otherwise a document that this run
  // has paired on its side is left out.
  const { rows } = await client.query<Row>(
    `WITH member AS (
       SELECT company_id AS id, name FROM consolidation_group_members JOIN companies ON companies.id = company_id
       WHERE group_id = $1
     )
     SELECT document.id, document.company_id AS from_company_id, document.intercompany_partner_company_id AS to_company_id,
       COALESCE(base_currency_total, total_amount) AS total_amount, ${date}, ${number},
       issuer.name AS from_company_name, partner.name AS to_company_name
     FROM ${table} document
     JOIN member issuer ON issuer.id = document.company_id
     JOIN member partner ON partner.id = document.intercompany_partner_company_id AND partner.id <> issuer.id
     WHERE ${date} BETWEEN $2 AND $3 AND ${counts} AND ($4 OR NOT EXISTS (
       SELECT FROM consolidation_match_pairs WHERE run_id = $5 AND ${side}_source_id = document.id
     ))
     ORDER BY ${date}, document.id`,
    [run.group_id, run.period_start, run.period_end, which === 'all', run.id],
  );
  return rows;
}

/** Found anew at each reading: what was written since the scan is there, too. */
export async function _computeUnmatchedForRun(
  run: RunPeriod,
  client: Runner = database,
): Promise<Pick<RunDetail, 'unmatched_a' | 'unmatched_b'>> {
  return {
    unmatched_a: await readDocuments<UnmatchedInvoice>(client, invoiceSource, run, 'unmatched'),
    unmatched_b: await readDocuments<UnmatchedBill>(client, billSource, run, 'unmatched'),
  };
}

/**
 * The number is carried through the pairing so that it can be stored with the pair.
 */
interface ScannedDocument extends BilledDocument {
  number: string | null;
}

/** Pairs that the last scan has found, too, keep their eliminations; those of the others go with them. */
export function scanRun(runId: number, userId: number): Promise<ScanResult> {
  return transaction(async (client) => {
    // Held before anything is read, so that two scans of one run follow each other and a posting
    // can't come between.
    const run = await holdRun(client, runId, userId);
    if (isClosedRun(run.status)) throw badRequest('Cannot scan a posted or locked run.');
    // Documents from before the period are read, too, since an invoice of 30 March may belong to a
    // bill of 2 April. Only this copy has the early start; the run itself keeps the real one for
    // the counts and for leaveSettled.
    const upToEnd = { ...run, period_start: '0001-01-01' };
    const invoices = (await readDocuments<UnmatchedInvoice>(client, invoiceSource, upToEnd, 'all')).map((invoice) =>
      scanned(invoice, invoice.invoice_date, invoice.invoice_number),
    );
    const bills = (await readDocuments<UnmatchedBill>(client, billSource, upToEnd, 'all')).map((bill) =>
      scanned(bill, bill.bill_date, bill.bill_number),
    );
    // The group's tolerance is a decimal and the pairing works in cents: the default of 1.00
    // becomes 100 cents, next to 7 days.
    const tolerance = { cents: toCents(run.match_amount_tolerance)!, days: run.match_date_window_days };
    const pairs = await leaveSettled(client, run, pairDocuments(invoices, bills, tolerance));
    // Only the start is compared, as the query has already stopped at the period's end. Dates are
    // compared as text, which works because year, month and day stand in this order.
    const ofPeriod = (documents: readonly ScannedDocument[]) =>
      documents.filter((document) => document.date >= run.period_start).length;
    // The names of these fields have to be those of the record in storePairs, which finds its
    // values by them.
    await storePairs(
      client,
      run.id,
      pairs.map(({ invoice, bill }) => ({
        ...{ a_company_id: invoice.companyId, a_source_id: invoice.id, number_a: invoice.number, date_a: invoice.date },
        ...{ b_company_id: bill.companyId, b_source_id: bill.id, number_b: bill.number, date_b: bill.date },
        amount_a: centsToDecimal(invoice.cents),
        amount_b: centsToDecimal(bill.cents),
      })),
    );
    await client.query("UPDATE consolidation_runs SET status = 'scanned' WHERE id = $1", [run.id]);
    // Ten invoices of the period, seven of them in pairs, leave three unmatched. Each side is
    // counted by its own date, so a pair across the start lowers only the side that lies in the
    // period. Pairs that leaveSettled drops lie wholly before it and don't distort the difference.
    return {
      matched: pairs.length,
      discrepancies: pairs.filter(({ invoice, bill }) => invoice.cents !== bill.cents).length,
      unmatched_a: ofPeriod(invoices) - ofPeriod(pairs.map(({ invoice }) => invoice)),
      unmatched_b: ofPeriod(bills) - ofPeriod(pairs.map(({ bill }) => bill)),
    };
  });
}

/** Of what was billed before the period, only what is still open at its end stands in its balance sheet. */
async function leaveSettled(
  client: Runner,
  run: OwnedRun,
  pairs: readonly DocumentPair<ScannedDocument>[],
): Promise<DocumentPair<ScannedDocument>[]> {
  // One date in the period is enough to keep a pair, whatever has been paid on it.
  const isOfPeriod = ({ invoice, bill }: DocumentPair<ScannedDocument>) =>
    invoice.date >= run.period_start || bill.date >= run.period_start;
  const earlier = pairs
    .filter((pair) => !isOfPeriod(pair))
    .map(({ invoice, bill }) => ({
      ...{ a_company_id: invoice.companyId, a_source_id: invoice.id },
      ...{ b_company_id: bill.companyId, b_source_id: bill.id },
    }));
  const open = await readOpenAmounts(client, earlier, run.period_end);
  // Pairs of the period aren't in the map, so they have to be let through before it is asked; each
  // earlier pair has an amount there. An old invoice with 500.00 open whose bill is fully paid has
  // a smaller side of 0 and goes.
  return pairs.filter((pair) => isOfPeriod(pair) || open.get(pair.invoice.id)! > 0);
}

/**
 * Gives invoices and bills the same shape for the pairing. The total is already in US dollars
 * here, as readDocuments has chosen it.
 */
function scanned(document: UnmatchedInvoice | UnmatchedBill, date: string, number: string | null): ScannedDocument {
  const { id, from_company_id: companyId, to_company_id: partnerId, total_amount } = document;
  return { id, companyId, partnerId, date, number, cents: toCents(total_amount)! };
}

/**
 * Brings the stored pairs in line with those given without touching the ones that stayed the same,
 * because eliminations hang on the id of their pair.
 */
async function storePairs(client: Transaction, runId: number, pairs: readonly object[]): Promise<void> {
  const given = `json_to_recordset($2) AS given (a_company_id integer, a_source_id integer, number_a text, date_a date,
    amount_a numeric, b_company_id integer, b_source_id integer, number_b text, date_b date, amount_b numeric)`;
  // These columns decide whether a pair is still the same. A changed date or amount makes it a new
  // pair; the document numbers aren't compared, so a changed number alone doesn't.
  const columns = 'a_company_id, a_source_id, date_a, amount_a, b_company_id, b_source_id, date_b, amount_b';
  const params = [runId, JSON.stringify(pairs)];
  // Deleting comes first: if invoice 12 moves from bill 30 to bill 31, the old row would otherwise
  // conflict with the new one, which would then be skipped. The eliminations of a deleted pair go
  // with it. With no pairs given, NOT IN holds for each row and the run loses all of its pairs.
  await client.query(
    `DELETE FROM consolidation_match_pairs WHERE run_id = $1 AND (${columns}) NOT IN (SELECT ${columns} FROM ${given})`,
    params,
  );
  // Pairs that survived the deletion conflict with their own rows and are skipped, so they keep
  // their ids. Amounts of 100.00 and 100.40 are stored as a discrepancy.
  await client.query(
    `INSERT INTO consolidation_match_pairs (run_id, number_a, number_b, is_discrepancy, ${columns})
     SELECT $1, number_a, number_b, amount_a <> amount_b, ${columns} FROM ${given}
     ON CONFLICT DO NOTHING`,
    params,
  );
}
