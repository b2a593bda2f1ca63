// On which side of a single column a file writes its debits.
import { leafOf } from './master-lists.ts';
import type { FileRow } from './transaction-tables.ts';

/** Names and paths of accounts in lower case, by which a file tells on which side it writes debits. */
export interface SideHints {
  receivable: readonly string[];
  payable: readonly string[];
  bank: readonly string[];
  /** All accounts of income, equity and debts. */
  growsWithCredits: readonly string[];
  costs: readonly string[];
}

/** On which side transactions of a type stand on an account: 1 for debits, -1 for credits. */
const usualSides: readonly { type: RegExp; sides: Partial<Record<keyof SideHints, 1 | -1>> }[] = [
  { type: /^invoice$/, sides: { receivable: 1, growsWithCredits: -1 } },
  { type: /^(payment|receive payment|customer payment|credit memo)$/, sides: { receivable: -1 } },
  { type: /^(deposit|sales receipt|receive money)$/, sides: { bank: 1, growsWithCredits: -1 } },
  { type: /^bill$/, sides: { payable: -1 } },
  { type: /^(bill pmt|bill payment)/, sides: { payable: 1, bank: -1 } },
  { type: /^(check|paycheck|expense|cash expense|credit card (charge|expense)|spend money)/, sides: { bank: -1 } },
];

/**
 * Files with one column for amounts write debits above 0 or below, or whatever makes an account grow above. An invoice debits
 * the receivable and credits what was earned, a bill credits the payable, a check the bank: most of the file decides. Where
 * there is nothing of the kind, most of what was spent stands on the side of debits. Lists without types have debits above, as
 * our template has; but people also write there what came to the bank above, and what left it below.
 */
export function putDebitsAbove(rows: readonly (FileRow | null)[], hints: SideHints, hasTypes: boolean): void {
  const names = new Map(Object.entries(hints).map(([kind, names]) => [kind, new Set<string>(names)]));
  const isIn = (kind: keyof SideHints, account: string) => {
    const name = account.toLowerCase();
    const known = names.get(kind)!;
    return (
      known.has(name) ||
      known.has(leafOf(name)) ||
      ((kind === 'receivable' || kind === 'payable') && name.includes(kind))
    );
  };
  const votes = { ofDebits: 0, ofCredits: 0, ofCosts: 0, ofGrown: 0 };
  for (const row of rows) {
    if (!row?.cents) continue;
    const type = row.type.toLowerCase();
    const side = Math.sign(row.cents);
    if (isIn('costs', row.account)) votes.ofCosts += side;
    else if (isIn('growsWithCredits', row.account)) votes.ofGrown += side;
    const { sides = {} } = usualSides.find((each) => each.type.test(type)) ?? {};
    const kind = (Object.keys(sides) as (keyof SideHints)[]).find((kind) => isIn(kind, row.account));
    if (kind === undefined) continue;
    const grows = isIn('growsWithCredits', row.account) || isIn('payable', row.account);
    votes[grows ? 'ofCredits' : 'ofDebits'] += sides[kind]! * side;
  }
  const showsGrowth = votes.ofDebits > 0 && votes.ofCredits < 0;
  const sum = votes.ofDebits + votes.ofCredits || votes.ofCosts;
  const isBelow = hasTypes ? sum <= 0 : votes.ofCosts < 0 && votes.ofGrown > 0;
  for (const row of rows)
    if (row?.cents && (showsGrowth ? isIn('growsWithCredits', row.account) : isBelow)) row.cents *= -1;
}
