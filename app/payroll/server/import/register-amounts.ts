// Amounts as payroll registers write them: '(1,234.56)', '1,234.56-', '$ 12' and '-' for nothing.
import { type DecimalSign, findDecimalSign, parseWrittenAmount } from '../../../frame/common/written-amounts.ts';

const nothing = /^[-–—\s]*$/;
const amount = /^[-+(]{0,2}\s*\p{Sc}?\s*-?\s*\d[\d.,'’\s]*\)?-?$|^[-+(]{0,2}\s*\p{Sc}?\s*-?[.,]\d+\)?-?$/u;

export function hasAmountShape(text: string): boolean {
  return nothing.test(text) || amount.test(text);
}

/** Reads whole cents; null for what is no amount. One file has one decimal sign, which all its amounts tell. */
export function amountReader(texts: Iterable<string>): (text: string) => number | null {
  const sign: DecimalSign = findDecimalSign(texts);
  return (text) => {
    if (nothing.test(text)) return 0;
    if (!amount.test(text)) return null;
    const [, beforeMinus] = /^(.*)-$/.exec(text) ?? [];
    return parseWrittenAmount(beforeMinus === undefined ? text : `-${beforeMinus}`, sign);
  };
}
