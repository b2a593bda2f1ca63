// Of a long table the rows in sight come on screen first: whoever opens it goes on at once, and the others follow while
// nothing else is to be done.
import { untilIdle } from '../idle.ts';

/** In pixels, where rows are as low as people can have them. */
const lowestRow = 24;

/** More rows than these don't fit into the window, of which something else may take `aboveAndBelow` in any case. */
export const rowsInWindow = (rowHeight = lowestRow, aboveAndBelow = 0): number =>
  Math.ceil((window.innerHeight - aboveAndBelow) / rowHeight);

/** Hides rows that are about to be drawn beyond the edge of the window. `showing` may keep the place while they appear. */
export function showLater(rows: readonly HTMLElement[], showing = (show: () => void): void => show()): void {
  // Behind other windows nothing is drawn.
  if (rows.length === 0 || document.hidden) return;
  for (const row of rows) row.hidden = true;
  const show = () => {
    for (const row of rows) row.hidden = false;
  };
  requestAnimationFrame(() => untilIdle(100).then(() => showing(show)));
}
