// Where the bars of a chart lie that has profits to the right of its zero and losses to the left, in percent of its width.

/** Beside the longest bars stand their amounts. */
const room = { left: 13, right: 14 };

export interface ProfitBar {
  left: number;
  width: number;
}

export interface ProfitBars {
  bars: ProfitBar[];
  zero: number;
  hasLosses: boolean;
}

export function profitBars(values: readonly number[]): ProfitBars {
  const most = Math.max(0, ...values);
  const least = Math.max(0, ...values.map((value) => -value));
  const span = most + least || 1;
  const left = least > 0 ? room.left : 0;
  const available = 100 - left - (most > 0 ? room.right : 0);
  const zero = left + (least / span) * available;
  return {
    bars: values.map((value) => {
      const width = (Math.abs(value) / span) * available;
      return { left: value >= 0 ? zero : zero - width, width };
    }),
    zero,
    hasLosses: least > 0,
  };
}
