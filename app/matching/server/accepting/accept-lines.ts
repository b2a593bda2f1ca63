// Accepting many bank lines at once. Most post a plain entry: these share transactions, and go through each step together.
import type { Author } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { Question, Refusal } from '../../../frame/server/refusal.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { postEntries } from '../../../ledger/server/journal/journal.ts';
import type { ConfirmAnswer, Detection, LineRefusal } from '../../common/bank-review.ts';
import { detectEntries } from '../runs/detection.ts';
import { type AcceptedLine, acceptLine, type Consent, flagBooked, markAccepted, refuseUnready } from './accept-line.ts';
import { plainPosting } from './line-postings.ts';
import { handledElsewhere, type LineInHand, readLinesInHand, takeReviewTurn } from './lines-in-hand.ts';

/**
 * Accepts lines one after another; those that can't be accepted stay as they are. Afterwards the others are compared with
 * the new entries.
 */
export async function acceptLines(
  author: Author,
  lineIds: readonly number[],
  consent: Consent = {},
): Promise<ConfirmAnswer> {
  const errors: LineRefusal[] = [];
  const isOne = lineIds.length === 1;
  const { accepted, detection } = await acceptEach(author, lineIds, isOne ? consent : {}, (id, error, isFirst) => {
    errors.push({ id, ...describeRefusal(error, isOne || isFirst) });
  });
  if (errors.length > 0 && errors.length === lineIds.length && errors.every((each) => each.locked))
    throw new Refusal(403, errors[0]!.error, { permissionDenied: true, locked: true });
  return {
    confirmed: accepted.length,
    lines: accepted.map(({ id, transaction_id }) => ({ id, transaction_id })),
    errors,
    detection,
    reopenedYears: distinctYears(accepted.flatMap((line) => line.reopenedYears)),
  };
}

/** Accepts lines, and compares the others with the new entries. Passes on what keeps a line from being accepted; `isFirst` as long as none was. What that throws ends the work. */
export async function acceptEach(
  author: Author,
  lineIds: readonly number[],
  consent: Consent,
  refused: (lineId: number, error: unknown, isFirst: boolean) => void,
): Promise<{ accepted: AcceptedLine[]; detection: Detection }> {
  const accepted: AcceptedLine[] = [];
  const detection = { checked: 0, matchesFound: 0 };
  for (const ids of lineIds.length === 1 ? [lineIds] : await inPortions(author.companyId, lineIds)) {
    const together = ids.length > 1 ? await acceptTogether(author, ids, consent) : null;
    const count = accepted.length;
    for (const id of ids) {
      try {
        const outcome = together?.get(id) ?? (await acceptLine(author, id, consent));
        if (outcome instanceof Refusal) throw outcome;
        accepted.push(outcome);
      } catch (error) {
        refused(id, error, accepted.length === 0);
      }
    }
    // All lines that wait vie for the other side of a transfer, before the next one of them is accepted by itself.
    const { checked, matchesFound } = await detectEntries(
      author.companyId,
      accepted.slice(count).map((line) => line.transaction_id),
    );
    detection.checked += checked;
    detection.matchesFound += matchesFound;
  }
  return { accepted, detection };
}

/**
 * Takes each step with all lines at once. Null when more comes in between than refusals of single lines, such as a question
 * or a lock date that was set meanwhile: nothing has happened then, and each line is tried alone.
 */
async function acceptTogether(
  author: Author,
  lineIds: readonly number[],
  consent: Consent,
): Promise<Map<number, AcceptedLine | Refusal> | null> {
  const { companyId } = author;
  try {
    return await journalTransaction(async (client) => {
      await takeReviewTurn(client, companyId);
      const lines = await readLinesInHand(client, companyId, lineIds);
      if (!lines.every(plainAmong(lines))) throw handledElsewhere();
      const outcomes = new Map<number, AcceptedLine | Refusal>();
      const ready = passing(outcomes, lines, (line) => {
        refuseUnready(line, consent);
        return line;
      });
      const booked = await flagBooked(client, companyId, ready);
      const postings = passing(outcomes, ready, (line, place) => {
        if (booked[place]) throw booked[place];
        return { ...line, posting: plainPosting(author, line) };
      });
      const results = await postEntries(
        client,
        postings.map((line) => line.posting),
      );
      const accepted = passing(outcomes, postings, ({ id, version }, place) => {
        const result = results[place]!;
        if (result instanceof Refusal) throw result;
        return { id, version, transaction_id: result.id, reopenedYears: result.reopenedYears };
      });
      await markAccepted(client, author, accepted);
      for (const line of accepted) outcomes.set(line.id, line);
      return outcomes;
    });
  } catch (error) {
    // A refusal comes back for its line; nobody would hear of anything else, since the lines may well pass alone.
    if (!(error instanceof Refusal || error instanceof Question))
      console.warn(`${lineIds.length} bank lines could not be accepted together:`, error);
    return null;
  }
}

/** What a step makes of the lines that it lets pass. The others have their outcome. */
function passing<Line extends { id: number }, Result extends object>(
  outcomes: Map<number, AcceptedLine | Refusal>,
  lines: readonly Line[],
  step: (line: Line, place: number) => Result,
): Result[] {
  const results: Result[] = [];
  for (const [place, line] of lines.entries()) {
    try {
      results.push(step(line, place));
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      outcomes.set(line.id, error);
    }
  }
  return results;
}

/** Others who accept lines wait until so many are done. */
const linesPerTransaction = 100;

/**
 * Which lines may share a transaction. The oldest come first: whether a closed year may be opened again is then asked
 * before anything is posted.
 */
async function inPortions(companyId: number, lineIds: readonly number[]): Promise<number[][]> {
  const ids = [...new Set(lineIds)];
  const lines = await readLinesInHand(database, companyId, ids);
  const isPlain = plainAmong(lines);
  const portions: number[][] = [];
  let isOpen = false;
  for (const line of lines.sort((one, other) => one.date.localeCompare(other.date))) {
    if (isOpen && isPlain(line) && portions.at(-1)!.length < linesPerTransaction) portions.at(-1)!.push(line.id);
    else portions.push([line.id]);
    isOpen = isPlain(line);
  }
  const known = new Set(lines.map((line) => line.id));
  return [...portions, ...ids.filter((id) => !known.has(id)).map((id) => [id])];
}

/**
 * Tells which of the lines can be posted beside the others: those that lock no documents, and bring nothing into the books
 * that another of the lines may be, as a transfer does with its other side.
 */
function plainAmong(lines: readonly LineInHand[]): (line: LineInHand) => boolean {
  const bankAccountIds = new Set(lines.map((line) => line.bank_account_id));
  return ({ allocations, splits, assigned_account_id }) =>
    allocations.length === 0 && splits.length === 0 && !bankAccountIds.has(assigned_account_id);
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
