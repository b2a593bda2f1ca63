// The numbers that version 042 of the Tax Exchange Format gives to the lines of Schedule C. It has none for depreciation,
// nor for any of the other returns. The numbers are those of the lines' subjects and don't move with the printed lines.

export const txfVersion = 'V042';

const txfNumbers: Record<string, number> = {
  line1: 293,
  line2: 296,
  line6: 303,
  line8: 304,
  line9: 306,
  line10: 307,
  line11: 685,
  line12: 309,
  line14: 308,
  line15: 310,
  line16a: 311,
  line16b: 312,
  line17: 298,
  line18: 313,
  line19: 314,
  line20a: 299,
  line20b: 300,
  line21: 315,
  line22: 301,
  line23: 316,
  line24a: 317,
  line24b: 294,
  line25: 318,
  line26: 297,
  line27a: 302,
};

/** Schedule C works the cost of goods out from its parts, which have numbers of their own. */
function costOfGoodsNumber(accountName: string): number {
  if (/\blabou?r\b|\bwages?\b|\bsalar(y|ies)\b|\bsubcontract/i.test(accountName)) return 494;
  if (/\bmaterials?\b|\bsupplies\b/i.test(accountName)) return 495;
  return /\bgoods\b|\bcost of sales\b|\bpurchases?\b|\bmerchandise\b|\binventory\b/i.test(accountName) ? 493 : 496;
}

/** The number for an account that stands on this line; undefined where the format has none. */
export function txfNumber(line: string, accountName: string): number | undefined {
  return line === 'line4' ? costOfGoodsNumber(accountName) : txfNumbers[line];
}

/** Of these a return lists each account by its name. */
export const txfNamedLines: readonly string[] = ['line27a'];
