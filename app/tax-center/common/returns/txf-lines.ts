// The numbers that version 042 of the Tax Exchange Format gives to the lines of Schedule C. It has none for depreciation,
// nor for any of the other returns. The numbers are those of the lines' subjects and don't move with the printed lines.

export const txfVersion = 'V042';

export const txfNumbers: Record<string, number> = {
  line1: 293,
  line2: 296,
  line4: 295,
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
  line20a: 300,
  line20b: 299,
  line21: 315,
  line22: 301,
  line23: 316,
  line24a: 317,
  line24b: 294,
  line25: 318,
  line26: 297,
  line27a: 302,
};

/** Of these a return lists each account by its name. */
export const txfNamedLines: readonly string[] = ['line27a'];
