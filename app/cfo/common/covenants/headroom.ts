// Where the marker of a covenant's headroom lies between breach and safety, in percent. The covenant's line is at 50.

export interface HeadroomMeter {
  /** Where the warning zone ends. */
  warning: number;
  marker: number;
}

export function headroomMeter(headroom: number, threshold: number, warnMarginPct: number): HeadroomMeter {
  const size = Math.abs(threshold);
  const margin = (size * warnMarginPct) / 100;
  const reach = 1.15 * Math.abs(headroom);
  const span = Math.max(3 * margin, size / 2, reach) || Math.max(reach, 1);
  const position = (value: number) => Math.min(Math.max(50 + (value / span) * 50, 0), 100);
  return { warning: position(margin), marker: position(headroom) };
}
