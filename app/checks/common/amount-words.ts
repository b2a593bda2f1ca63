// The amount of a check in words, as it stands on its line: 'One Hundred Ten dollars and 05/100'.
import { toCents } from '../../frame/common/money.ts';
import type { CheckPrintSettings } from './print-settings.ts';

const ones = ['', 'One', 'Two', 'Three', 'Four', 'Five', 'Six', 'Seven', 'Eight', 'Nine'];
const teens = [
  'Ten',
  'Eleven',
  'Twelve',
  'Thirteen',
  'Fourteen',
  'Fifteen',
  'Sixteen',
  'Seventeen',
  'Eighteen',
  'Nineteen',
];
const tens = ['', '', 'Twenty', 'Thirty', 'Forty', 'Fifty', 'Sixty', 'Seventy', 'Eighty', 'Ninety'];
const scales = [
  [1e12, 'Trillion'],
  [1e9, 'Billion'],
  [1e6, 'Million'],
  [1e3, 'Thousand'],
] as const;

/** The line ends at about the same column on every check. */
const filledLength = 70;
const leastFill = 3;

/** Takes the amount to the cent first. What is no number counts as 0. */
export function numberToWords(amount: number | string | null | undefined): string {
  const cents = toCents(amount) ?? 0;
  const size = Math.abs(cents);
  const dollars = Math.floor(size / 100);
  const words = [cents < 0 && 'Minus', dollars === 0 ? 'Zero' : wordsOf(dollars), 'dollars and'];
  return `${words.filter(Boolean).join(' ')} ${String(size % 100).padStart(2, '0')}/100`;
}

/** The words with asterisks behind them, so that nobody can write more there, unless the company wants none. */
export function amountLine({ fill_amount_words: isFilled }: CheckPrintSettings, words: string): string {
  if (!isFilled) return words;
  const text = words.trim();
  return `${text} ${'*'.repeat(Math.max(filledLength - text.length, leastFill))}`;
}

function wordsOf(dollars: number): string {
  let rest = dollars;
  const words: string[] = [];
  for (const [size, name] of scales) {
    if (rest >= size) words.push(groupWords(Math.floor(rest / size)), name);
    rest %= size;
  }
  return [...words, groupWords(rest)].filter(Boolean).join(' ');
}

/** Of a number from 0 to 999; 0 has none. */
function groupWords(number: number): string {
  const [hundreds, rest] = [Math.floor(number / 100), number % 100];
  const small =
    rest < 10 ? [ones[rest]] : rest < 20 ? [teens[rest - 10]] : [tens[Math.floor(rest / 10)], ones[rest % 10]];
  return [ones[hundreds], hundreds > 0 && 'Hundred', ...small].filter(Boolean).join(' ');
}
