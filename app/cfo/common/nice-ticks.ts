// The values at which an axis is labelled: round ones that hold all that is drawn.

export interface Ticks {
  low: number;
  high: number;
  ticks: number[];
}

export function niceTicks(least: number, most: number, count: number): Ticks {
  const pad = least === most ? Math.abs(least) / 10 || 1 : 0;
  const [from, to] = [least - pad, most + pad];
  const raw = (to - from) / Math.max(1, count);
  const magnitude = 10 ** Math.floor(Math.log10(raw));
  const normalised = raw / magnitude;
  const step = magnitude * (normalised < 1.5 ? 1 : normalised < 3 ? 2 : normalised < 7 ? 5 : 10);
  // Whole multiples, so that no rounding drifts into the labels.
  const [first, last] = [Math.floor(from / step), Math.ceil(to / step)];
  const ticks = Array.from({ length: last - first + 1 }, (_, index) => (first + index) * step);
  return { low: ticks[0]!, high: ticks.at(-1)!, ticks };
}
