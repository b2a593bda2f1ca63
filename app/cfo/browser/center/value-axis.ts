// The axis of a drawing of amounts: round values beside it, and a line at each of them.
import { addStyles, html, svg, type TemplateResult } from '../../../frame/browser/draw.ts';
import { shortAmount } from '../../../frame/browser/figures.ts';
import { niceTicks } from '../../common/nice-ticks.ts';
import styles from './value-axis.css' with { type: 'text' };

addStyles(styles);

const steps = [
  { from: 1_000_000, unit: 'M', decimals: 1 },
  { from: 10_000, unit: 'K', decimals: 0 },
] as const;

export const compactAmount = (amount: number): string => shortAmount(amount, steps);

export interface ValueAxis {
  low: number;
  high: number;
  y(amount: number): number;
  scale: TemplateResult;
  lines: TemplateResult[];
}

/** Zero is always on it. `size` is that of the drawing, whose height is in pixels. */
export function valueAxis(values: readonly number[], size: { width: number; height: number }): ValueAxis {
  const { low, high, ticks } = niceTicks(Math.min(0, ...values), Math.max(0, ...values), 4);
  const margin = 10;
  const y = (amount: number) => margin + ((high - amount) / (high - low)) * (size.height - 2 * margin);
  return {
    ...{ low, high, y },
    scale: html`<div class="cff-scale" aria-hidden="true">${ticks.map(
      (amount) => html`<span style=${`top: ${y(amount)}px`}>${compactAmount(amount)}</span>`,
    )}</div>`,
    lines: ticks.map(
      (amount) =>
        svg`<line class=${amount === 0 ? 'cff-zero' : 'cff-grid'} x2=${size.width} y1=${y(amount)} y2=${y(amount)}></line>`,
    ),
  };
}
