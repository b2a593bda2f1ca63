// Which lines of a statement are there already, so that the preview leaves them unticked: as lines from the bank, whatever
// has become of them, or as entries that somebody made by hand.
import { addDays, isCalendarDate } from '../../../frame/common/dates.ts';
import { toCents } from '../../../frame/common/money.ts';
import { database } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import type { KnownLine } from '../../common/files/statements.ts';
import { findExistingMatches } from '../existing-entries.ts';
import { mostDaysApart, pairLines } from '../staging/stage-lines.ts';

interface SoughtLine {
  date: unknown;
  amount: unknown;
  description?: unknown;
  checkNumber?: unknown;
}

interface PreviewedStatement {
  bankAccountId: unknown;
  /** The kind of the file, if that is known. */
  source?: unknown;
  lines: readonly SoughtLine[];
}

/** Answers for each line what it seems to be, or null. A line without its day or amount is unknown. */
export async function findKnownLines(
  companyId: number,
  { bankAccountId, source, lines }: PreviewedStatement,
): Promise<(KnownLine | null)[]> {
  const ledgerAccountId = await findBankAccount(companyId, bankAccountId);
  const sought = lines.flatMap(({ date, amount, description, checkNumber }, place) => {
    const cents = toCents(amount as string);
    if (!isCalendarDate(date) || cents === null) return [];
    const reference = checkNumber ? String(checkNumber) : null;
    const sourceType = String(source);
    return { place, ledgerAccountId, date, cents, description: String(description ?? ''), reference, sourceType };
  });
  const known: (KnownLine | null)[] = lines.map(() => null);
  if (sought.length === 0) return known;
  const staged = await findStaged(companyId, ledgerAccountId, sought);
  for (const { place } of staged) known[place] = { isStaged: true };
  const others = sought.filter(({ place }) => !known[place]);
  const entries = await findExistingMatches(database, companyId, others);
  entries.forEach((entry, index) => {
    if (entry) known[others[index]!.place] = { entry };
  });
  return known;
}

async function findBankAccount(companyId: number, id: unknown): Promise<number> {
  const { rows } = await database.query<{ id: number }>('SELECT id FROM accounts WHERE company_id = $1 AND id = $2', [
    companyId,
    readId(id),
  ]);
  if (!rows[0]) throw notFound('Bank account not found');
  return rows[0].id;
}

/** Statements of one kind give a line the same day whenever they bring it; other sources may be a few days off. */
async function findStaged<Line extends { date: string; cents: number; sourceType: string }>(
  companyId: number,
  ledgerAccountId: number,
  lines: readonly Line[],
): Promise<Line[]> {
  const days = lines.map((line) => line.date).sort();
  // Lines that a second source brought again stand for nothing of their own.
  const { rows } = await database.query<{ id: number; date: string; amount: string; type: string }>(
    `SELECT id, source_date AS date, source_amount AS amount, source_type AS type FROM pending_transactions
     WHERE company_id = $1 AND bank_account_id = $2 AND source_date BETWEEN $3 AND $4
       AND duplicate_of_line_id IS NULL AND withdrawn_at IS NULL`,
    [companyId, ledgerAccountId, addDays(days[0]!, -mostDaysApart), addDays(days.at(-1)!, mostDaysApart)],
  );
  const staged = rows.map(({ amount, ...line }) => ({ ...line, cents: toCents(amount)! }));
  const isSameKind = ({ type }: { type: string }) => type === lines[0]!.sourceType;
  const again = pairLines(lines, staged.filter(isSameKind), 0);
  const others = pairLines(
    lines.filter((line) => !again.has(line)),
    staged.filter((line) => !isSameKind(line)),
  );
  return [...again.keys(), ...others.keys()];
}
