// How a figure went, as a line with its target. A point can be read by pointing at it, and all of them by a screen reader.
import { type Content, drawInto, html, nothing, svg, type TemplateResult } from '../../../frame/browser/draw.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { CMP_MONTH_ABBR } from '../../../reports/common/comparison-periods.ts';

/**
 * Null stands for a date without a figure. It keeps its place on the line, so the other points
 * don't move together.
 */
export interface TrendPoint {
  date: string;
  value: number | null;
}

/**
 * `write` has to cope with null too, since missing points are read out and shown as well.
 */
export interface Trend {
  label: string;
  points: readonly TrendPoint[];
  target?: number | null;
  write(value: number | null): string;
}

/**
 * Units of the viewBox. The drawing is stretched to the width of its box, so the dots are placed
 * across in percent. Down they take `y` as pixels, and so meet the line when it is drawn 44 pixels
 * high.
 */
const [width, height, padX, padY] = [240, 44, 4, 6];

export interface TrendGeometry {
  x(index: number): number;
  y(value: number): number;
  path: string;
}

/** Null where fewer than two points have a value. Points stand at equal distances, and a missing one breaks the line. */
export function trendGeometry(points: readonly TrendPoint[], target: number | null = null): TrendGeometry | null {
  const values = points.flatMap(({ value }) => (value === null ? [] : [value]));
  if (values.length < 2) return null;
  // The target counts for the scale, or its line could fall outside the drawing.
  const shown = target === null ? values : [...values, target];
  const [least, most] = [Math.min(...shown), Math.max(...shown)];
  // What never changes is a line in the middle.
  const [low, high] = least === most ? [least - 1, most + 1] : [least, most];
  // Five points stand at 4, 62, 120, 178 and 236. Two values were required above, so this never
  // divides by zero.
  const x = (index: number) => padX + (index * (width - 2 * padX)) / (points.length - 1);
  // SVG counts downwards, hence the `1 -`. Between 100 and 200, the value 200 is at 6, 150 at 22
  // and 100 at 38.
  const y = (value: number) => padY + (1 - (value - low) / (high - low)) * (height - 2 * padY);
  const path = points
    .flatMap(({ value }, index) => {
      if (value === null) return [];
      // After a gap the pen is set down anew. The values 1, null, 3, 4 give `M4.0 38.0M158.7
      // 16.7L236.0 6.0`, where the lone first point leaves no visible line.
      const begins = index === 0 || points[index - 1]!.value === null;
      return [`${begins ? 'M' : 'L'}${x(index).toFixed(1)} ${y(value).toFixed(1)}`];
    })
    .join('');
  return { x, y, path };
}

export function trendLine({ label, points, target = null, write }: Trend): TemplateResult {
  const geometry = trendGeometry(points, target);
  if (!geometry) return html`<p class="trend-missing">Not enough history for a trend yet.</p>`;
  const { x, y, path } = geometry;
  const description = points.map(({ date, value }) => `${monthLabel(date)} ${write(value)}`).join('; ');
  // If the latest value is missing there is no dot, rather than one at an older point.
  const current = points.at(-1)!.value;
  const dot = (className: string, left: number, top: number): Content =>
    html`<i class=${className} style=${`left: ${((left / width) * 100).toFixed(2)}%; top: ${top.toFixed(1)}px`}></i>`;
  return html`<div class="trend-box" @pointermove=${(event: PointerEvent) => showPoint(event, { label, points, target, write })}
      @pointerleave=${hidePoint}>
    <svg viewBox=${`0 0 ${width} ${height}`} preserveAspectRatio="none" role="img"
      aria-label=${`${label}, last ${points.length} month-ends: ${description}`}>
      ${target === null ? nothing : svg`<line class="trend-target" x1=${padX} x2=${width - padX} y1=${y(target)} y2=${y(target)}></line>`}
      ${svg`<path class="trend-line" d=${path}></path>`}
    </svg>${current === null ? nothing : dot('trend-dot', x(points.length - 1), y(current))}</div>`;
}

/** 'Mar 2027' */
export function monthLabel(date: string): string {
  // Cuts the text of a YYYY-MM-DD date instead of parsing it, so no time zone can move it into
  // another month.
  return `${CMP_MONTH_ABBR[Number(date.slice(5, 7)) - 1]} ${date.slice(0, 4)}`;
}

function showPoint(event: PointerEvent, { points, target = null, write }: Trend): void {
  const box = event.currentTarget as HTMLElement;
  const { left, width: boxWidth } = box.getBoundingClientRect();
  // Never null here: the handler is attached only where the same points and target gave a
  // geometry.
  const { x, y } = trendGeometry(points, target)!;
  const along = ((event.clientX - left) / boxWidth) * width;
  const step = (width - 2 * padX) / (points.length - 1);
  // Picks the nearest point and holds to the ends within the padding. In a box 480 pixels wide,
  // 250 pixels along is 125 units; with five points that is (125 - 4) / 58, or about 2.09, so
  // index 2.
  const index = Math.min(points.length - 1, Math.max(0, Math.round((along - padX) / step)));
  const { date, value } = points[index]!;
  // Each move draws a new mark, so the previous one has to go first.
  hidePoint(event);
  const place = `left: ${((x(index) / width) * 100).toFixed(2)}%`;
  drawInto(
    box,
    html`<div class="trend-point"><i class="trend-crosshair" style=${place}></i>
      ${value === null ? nothing : html`<i class="trend-dot" style=${`${place}; top: ${y(value).toFixed(1)}px`}></i>`}
      <span class=${index < points.length / 3 ? 'is-first' : index > (points.length * 2) / 3 ? 'is-last' : ''}
        style=${place}>${index === points.length - 1 ? formatDateDisplay(date) : monthLabel(date)} · ${write(value)}</span></div>`,
  );
}

function hidePoint({ currentTarget }: Event): void {
  (currentTarget as HTMLElement).querySelector('.trend-point')?.remove();
}
