// Amounts in files from elsewhere: one country's decimal sign sets thousands apart in the next. A single amount such as
// 1.850 doesn't tell which is meant, but the whole file does.
import { parseAmount } from './money.ts';

export type DecimalSign = '.' | ',';

/** What parts the decimals in these amounts. `usual` decides when none of them tells. */
export function findDecimalSign(amounts: Iterable<string>, usual: DecimalSign = '.'): DecimalSign {
  const votes = { certain: { '.': 0, ',': 0 }, likely: { '.': 0, ',': 0 } };
  for (const amount of amounts) {
    const vote = signOf(amount);
    if (vote) votes[vote.weight][vote.sign] += 1;
  }
  for (const { '.': points, ',': commas } of [votes.certain, votes.likely])
    if (points !== commas) return points > commas ? '.' : ',';
  return usual;
}

/**
 * Whole cents of an amount with this decimal sign, or null when it can't be read. Brackets mean less than 0, as does a minus
 * behind the amount. Spreadsheets for accountants write nothing as a dash.
 */
export function parseWrittenAmount(text: string, sign: DecimalSign): number | null {
  const [, inBrackets] = /^\((.*)\)$/.exec(text) ?? [];
  const written = (inBrackets ?? text).replace(/['’\p{Sc}]/gu, '').replace(/^([\d.,\s]*\d)\s*[-−]$/, '-$1');
  if (/^\s*[-–—]\s*$/.test(written)) return 0;
  const cents = parseAmount(sign === '.' ? written : written.replace(/[.,]/g, (other) => (other === ',' ? '.' : ',')));
  return inBrackets === undefined ? cents : cents && -cents;
}

function signOf(amount: string): { sign: DecimalSign; weight: 'certain' | 'likely' } | null {
  const signs = amount.match(/[.,]/g) as DecimalSign[] | null;
  if (!signs) return null;
  const last = signs.at(-1)!;
  const other = last === '.' ? ',' : '.';
  // Thousands come before decimals, and only they are set apart more than once.
  if (signs.includes(other)) return { sign: last, weight: 'certain' };
  if (signs.length > 1) return { sign: other, weight: 'certain' };
  const looksGrouped = /(?<!\d)[1-9]\d{0,2}[.,]\d{3}(?!\d)/.test(amount);
  return looksGrouped ? { sign: other, weight: 'likely' } : { sign: last, weight: 'certain' };
}
