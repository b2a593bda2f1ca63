// How the money of a deposit's line was paid stands in the line's text: 'Check #1042 - May rents', 'Cash'.

export const depositMethods = ['Check', 'Credit Card', 'Cash', 'EFT', 'Money Order', 'Other'] as const;

export interface DepositText {
  /** One of `depositMethods`; empty for a text that names none. */
  method: string;
  checkNumber: string;
  memo: string;
}

/** A line without a memo of its own takes the deposit's. */
export function writeDepositText({ method, checkNumber, memo }: DepositText, depositMemo: string): string {
  const label = method === 'Check' && checkNumber ? `Check #${checkNumber}` : method;
  return [label, memo || depositMemo].filter(Boolean).join(' - ') || 'Deposit';
}

export function readDepositText(text: string, depositMemo: string): DepositText {
  const found = pattern.exec(text);
  const { method = '', checkNumber = '' } = found?.groups ?? {};
  const memo = found ? (found.groups!.memo ?? '') : text;
  return { method, checkNumber, memo: memo === 'Deposit' || memo === depositMemo ? '' : memo };
}

/** Whole words only: "Checking refund" names no method, and the number in "Check #12-34" is "12-34". */
const pattern = new RegExp(
  `^(?<method>${depositMethods.join('|')})(?:(?<=^Check) #(?<checkNumber>.+?))?(?: - (?<memo>.*))?$`,
  's',
);
