// Whether money came or went. Where a line's section, column or minus doesn't say it, the habits of the statement and its
// balances do; what they leave open is guessed from the line's words, and said to be a guess.
export interface SignedRow {
  description: string;
  /** Above 0 for money into the account, for cards too. */
  cents: number;
  /** What the account held afterwards, where the line says so; below 0 for what is owed. */
  balance: number | null;
  /** The statement doesn't say whether this money came or went. */
  isSignGuessed: boolean;
}

/** How a statement marks amounts where no section or column says which way they went. */
export type SignMark = '-' | 'CR' | 'DR';

/** An amount that nothing is said about is above 0 here, and `isSignGuessed`. */
export function settleSigns<Row extends SignedRow>(
  rows: readonly Row[],
  marks: ReadonlySet<SignMark>,
  { isCard, opening, closing }: { isCard: boolean; opening: number | null; closing: number | null },
): Row[] {
  const settled = rows.map((row) => (row.isSignGuessed ? { ...row, ...signByHabit(row, marks, isCard) } : row));
  const downwards = signByBalances(settled, opening, closing);
  // Some statements begin with the newest line.
  const upwards = signByBalances(settled.toReversed(), opening, closing);
  const proved = upwards.proved > downwards.proved ? upwards.rows.toReversed() : downwards.rows;
  // Cards are for buying: that is no guess.
  return proved.map((row) => (isCard && row.cents < 0 ? { ...row, isSignGuessed: false } : row));
}

const moneyIn =
  /\b(?:deposits?|credits?|interest|dividends?|refunds?|rebates?|reversals?|received|receipts?|incoming|from|sales)\b/i;
const paidOnCard = /\b(?:payments?|thank you|credits?|refunds?|returns?|rebates?|reversals?)\b/i;
const moneyOut = /\b(?:fees?|charges?|charged|debits?|purchases?|withdrawals?|withdrawn|sent|paid|checks?)\b/i;

/** Who marks deposits alone leaves payments bare, and the other way round. */
function signByHabit(
  { cents, description }: SignedRow,
  marks: ReadonlySet<SignMark>,
  isCard: boolean,
): Pick<SignedRow, 'cents' | 'isSignGuessed'> {
  // A card's minus is what somebody gets back.
  const marksIn = marks.has('CR') || (isCard && marks.has('-'));
  const marksOut = marks.has('DR') || (!isCard && marks.has('-'));
  if (marksIn !== marksOut) return { cents: marksIn ? 0 - cents : cents, isSignGuessed: false };
  const isIn = (isCard ? paidOnCard : moneyIn).test(description) && !moneyOut.test(description);
  return { cents: isIn ? cents : 0 - cents, isSignGuessed: true };
}

/** Each stretch of lines leads from one known balance to the next. `proved` counts the lines of those that do. */
function signByBalances<Row extends SignedRow>(
  rows: readonly Row[],
  opening: number | null,
  closing: number | null,
): { rows: Row[]; proved: number } {
  const signed: Row[] = [];
  let proved = 0;
  let before = opening;
  let stretch: Row[] = [];
  rows.forEach((row, index) => {
    stretch.push(row);
    const after = row.balance ?? (index === rows.length - 1 ? closing : null);
    if (after === null) return;
    const fitting = before === null ? null : fitSigns(stretch, after - before);
    if (fitting) proved += stretch.length;
    signed.push(...(fitting ?? stretch));
    before = after;
    stretch = [];
  });
  return { rows: [...signed, ...stretch], proved };
}

/** With more lines, some wrong choice may come to the same sum by chance. */
const mostTried = 8;

/** The lines with the signs by which they come to `moved`, or null unless there is one way alone. */
function fitSigns<Row extends SignedRow>(stretch: readonly Row[], moved: number): Row[] | null {
  const excess = stretch.reduce((sum, row) => sum + row.cents, 0) - moved;
  const turned = (isTurned: (row: Row, index: number) => boolean) =>
    stretch.map((row, index) => ({
      ...row,
      cents: isTurned(row, index) ? 0 - row.cents : row.cents,
      isSignGuessed: false,
    }));
  if (excess === 0) return turned(() => false);
  // A balance behind a line is surer than all that stands around it.
  const open = stretch.length === 1 ? stretch : stretch.filter((row) => row.isSignGuessed);
  if (open.length > mostTried) return null;
  const choices = Array.from({ length: 2 ** open.length }, (_, choice) =>
    open.filter((_, place) => choice & (1 << place)),
  );
  const [fitting, ...others] = choices.filter((rows) => rows.reduce((sum, row) => sum + 2 * row.cents, 0) === excess);
  return fitting && others.length === 0 ? turned((row) => fitting.includes(row)) : null;
}
