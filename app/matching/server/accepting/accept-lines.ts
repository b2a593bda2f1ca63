// Accepting bank lines: the one way from review into the books, for people, rules and batches. Each line has a transaction of
// its own. It searches the books once more, posts or pays, and marks the line last, if that is still pending and unchanged;
// otherwise nothing has happened.
import type { ExistingEntry } from '../../../banking/common/bank-lines.ts';
import { findExistingMatches } from '../../../banking/server/existing-entries.ts';
import type { DocumentCaller } from '../../../documents/server/document-writer.ts';
import { database, prepared, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, Question, Refusal } from '../../../frame/server/refusal.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import type { ConfirmAnswer, LineRefusal } from '../../common/bank-review.ts';
import { detectEntries, flagExisting } from '../runs/detection.ts';
import { postLine } from './line-postings.ts';
import {
  handledElsewhere,
  type LineInHand,
  readPendingLine,
  soughtLine,
  takeReviewTurn,
  unmappedSentence,
} from './lines-in-hand.ts';

export interface AcceptedLine {
  id: number;
  transaction_id: number;
  reopenedYears: ReopenedYear[];
}

export interface Consent {
  /** The user was asked about this one line, which is there twice or which the bank has taken back. */
  acceptsDoubtful?: boolean;
  /** Nobody was asked: a line that somebody has assigned meanwhile waits for them. */
  isOfRule?: boolean;
}

export async function acceptLine(
  caller: DocumentCaller,
  lineId: number,
  { acceptsDoubtful, isOfRule }: Consent = {},
): Promise<AcceptedLine> {
  const outcome = await journalTransaction(async (client): Promise<AcceptedLine | ExistingEntry> => {
    await takeReviewTurn(client, caller.companyId);
    const line = await readPendingLine(client, caller.companyId, lineId);
    if (isOfRule && line.is_assigned_by_hand) throw handledElsewhere();
    if (!acceptsDoubtful) refuseDoubtful(line);
    const existing = await findInBooks(client, caller.companyId, line);
    if (existing) return existing;
    const { transactionId, reopenedYears } = await postLine(client, caller, line);
    await markAccepted(client, caller, line, transactionId);
    return { id: lineId, transaction_id: transactionId, reopenedYears };
  });
  if ('confidence' in outcome)
    throw handledElsewhere('This bank line seems to be in your books already. Please confirm or reject that first.');
  return outcome;
}

function refuseDoubtful(line: LineInHand): void {
  const doubt = line.is_withdrawn
    ? 'The bank has taken this line back.'
    : line.match_stage === 'duplicate' && 'Another source has brought this line before.';
  if (doubt) throw new Refusal(409, `${doubt} Accept it all the same?`, { duplicate: true });
}

/** What is found sends the line to the stage in which people confirm that; it is never posted there. */
async function findInBooks(client: Transaction, companyId: number, line: LineInHand): Promise<ExistingEntry | null> {
  const { bank_account_id } = line;
  if (line.match_stage === 'matches_existing')
    throw handledElsewhere('This bank line may be in your books already. Please confirm or reject that first.');
  if (bank_account_id === null) throw badRequest(unmappedSentence);
  const [existing] = await findExistingMatches(client, companyId, [soughtLine({ ...line, bank_account_id })]);
  if (existing) await flagExisting(client, [{ ...line, existing }]);
  return existing ?? null;
}

async function markAccepted(
  client: Transaction,
  { companyId, userId }: DocumentCaller,
  line: LineInHand,
  transactionId: number,
): Promise<void> {
  const values = [line.id, companyId, line.version, transactionId, userId];
  const { rowCount } = await client.query(markStatement, values);
  if (rowCount === 0) throw handledElsewhere();
}

const markStatement = prepared(`
  UPDATE pending_transactions SET status = 'imported', imported_transaction_id = $4, owns_entry = TRUE,
    confirmed_at = now(), confirmed_by = $5, updated_at = now()
  WHERE id = $1 AND company_id = $2 AND status = 'pending' AND xmin::text = $3`);

/**
 * Accepts lines one after another; those that can't be accepted stay as they are. Afterwards the others are compared with
 * the new entries.
 */
export async function acceptLines(
  caller: DocumentCaller,
  lineIds: readonly number[],
  consent: Consent = {},
): Promise<ConfirmAnswer> {
  const accepted: AcceptedLine[] = [];
  const errors: LineRefusal[] = [];
  for (const id of await oldestFirst(caller.companyId, lineIds)) {
    try {
      accepted.push(await acceptLine(caller, id, lineIds.length === 1 ? consent : {}));
    } catch (error) {
      errors.push({ id, ...describeRefusal(error, lineIds.length === 1 || accepted.length === 0) });
    }
  }
  if (errors.length > 0 && errors.length === lineIds.length && errors.every((each) => each.locked))
    throw new Refusal(403, errors[0]!.error, { permissionDenied: true, locked: true });
  return {
    confirmed: accepted.length,
    lines: accepted.map(({ id, transaction_id }) => ({ id, transaction_id })),
    errors,
    detection: await detectEntries(
      caller.companyId,
      accepted.map((line) => line.transaction_id),
    ),
    reopenedYears: distinctYears(accepted.flatMap((line) => line.reopenedYears)),
  };
}

/** Whether a closed year may be opened again is then asked before anything is posted: the oldest lines lie there. */
async function oldestFirst(companyId: number, lineIds: readonly number[]): Promise<number[]> {
  const { rows } = await database.query<{ id: number }>(
    `SELECT given.id FROM unnest($2::integer[]) WITH ORDINALITY AS given (id, place)
       LEFT JOIN pending_transactions line ON line.id = given.id AND company_id = $1
     ORDER BY source_date, place`,
    [companyId, [...new Set(lineIds)]],
  );
  return rows.map((line) => line.id);
}

/** A question that the page can still ask ends the request; later on it only keeps its line from being accepted. */
function describeRefusal(error: unknown, mayAsk: boolean): Omit<LineRefusal, 'id'> {
  if (error instanceof Question) {
    if (mayAsk) throw error;
    return { error: error.refusal.message };
  }
  if (!(error instanceof Refusal)) {
    // The others are accepted already, or still can be.
    console.error('A bank line could not be accepted:', error);
    return { error: 'This line could not be accepted. Please try again.' };
  }
  const { refresh, duplicate } = error.flags;
  return {
    error: error.message,
    ...(error.status === 403 && { locked: true }),
    ...(refresh === true && { refresh }),
    ...(duplicate === true && { duplicate }),
  };
}

export const distinctYears = (years: readonly ReopenedYear[]): ReopenedYear[] => [
  ...new Map(years.map((year) => [year.fiscalYearEnd, year])).values(),
];
