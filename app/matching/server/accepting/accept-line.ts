// Accepting a bank line: the books are searched once more, then it is posted or pays, and is marked last, if it is still
// pending and unchanged; otherwise nothing has happened.
import { findExistingMatches } from '../../../banking/server/existing-entries.ts';
import type { Author } from '../../../frame/server/audit.ts';
import { prepared, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import type { ReopenedYear } from '../../../ledger/common/fiscal-years.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { flagExisting } from '../runs/detection.ts';
import { postLine } from './line-postings.ts';
import {
  handledElsewhere,
  type LineInHand,
  type ReadyLine,
  readLineInHand,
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

export async function acceptLine(author: Author, lineId: number, consent: Consent = {}): Promise<AcceptedLine> {
  const outcome = await journalTransaction(async (client): Promise<AcceptedLine | Refusal> => {
    await takeReviewTurn(client, author.companyId);
    const line = await readLineInHand(client, author.companyId, lineId);
    refuseUnready(line, consent);
    const [refusal] = await flagBooked(client, author.companyId, [line]);
    if (refusal) return refusal;
    const { transactionId, reopenedYears } = await postLine(client, author, line);
    const accepted = { id: lineId, transaction_id: transactionId, reopenedYears };
    await markAccepted(client, author, [{ ...accepted, version: line.version }]);
    return accepted;
  });
  if (outcome instanceof Refusal) throw outcome;
  return outcome;
}

/** What speaks against accepting the line, whatever the books say. */
export function refuseUnready(
  line: LineInHand,
  { acceptsDoubtful, isOfRule }: Consent = {},
): asserts line is ReadyLine {
  if (line.status !== 'pending' || (isOfRule && line.is_assigned_by_hand)) throw handledElsewhere();
  if (!acceptsDoubtful) refuseDoubtful(line);
  if (line.match_stage === 'matches_existing')
    throw handledElsewhere('This bank line may be in your books already. Please confirm or reject that first.');
  if (line.bank_account_id === null) throw badRequest(unmappedSentence);
}

function refuseDoubtful(line: LineInHand): void {
  const doubt = line.is_withdrawn
    ? 'The bank has taken this line back.'
    : line.match_stage === 'duplicate' && 'Another source has brought this line before.';
  if (doubt) throw new Refusal(409, `${doubt} Accept it all the same?`, { duplicate: true });
}

/**
 * Sends lines that are in the books to the stage in which people confirm that; they are never posted there. Answers a
 * refusal for each of them and null for the others, and throws none, since their stage has to be committed.
 */
export async function flagBooked(
  client: Transaction,
  companyId: number,
  lines: readonly ReadyLine[],
): Promise<(Refusal | null)[]> {
  const matches = await findExistingMatches(client, companyId, lines.map(soughtLine));
  const found = lines.flatMap((line, place) => {
    const existing = matches[place];
    return existing ? [{ ...line, existing }] : [];
  });
  await flagExisting(client, found);
  const sentence = 'This bank line seems to be in your books already. Please confirm or reject that first.';
  return matches.map((existing) => existing && handledElsewhere(sentence));
}

/** All of them, or it throws. */
export async function markAccepted(
  client: Transaction,
  { companyId, userId }: Author,
  lines: readonly (AcceptedLine & { version: string })[],
): Promise<void> {
  const { rowCount } = await client.query(markStatement, [
    lines.map((line) => line.id),
    lines.map((line) => line.version),
    lines.map((line) => line.transaction_id),
    companyId,
    userId,
  ]);
  if (rowCount < lines.length) throw handledElsewhere();
}

const markStatement = prepared(`
  UPDATE pending_transactions line SET status = 'imported', imported_transaction_id = entry_id, owns_entry = TRUE,
    confirmed_at = now(), confirmed_by = $5, updated_at = now()
  FROM unnest($1::integer[], $2::text[], $3::integer[]) AS accepted (id, version, entry_id)
  WHERE line.id = accepted.id AND company_id = $4 AND status = 'pending' AND line.xmin::text = version`);
