// Window envelopes: where the customer's address stands so that it shows through the window of a US #10 envelope once the
// Letter page is folded in thirds. Inches from the page's top left corner, for the PDF and the printed page alike.

export interface EnvelopeSettings {
  envelope_window?: unknown;
  /** The user's nudge of the address in inches: right and down are positive. */
  envelope_offset_x?: unknown;
  envelope_offset_y?: unknown;
  envelope_fold_marks?: unknown;
}

export interface EnvelopeLayout {
  left: number;
  top: number;
  width: number;
  /** The document itself begins below. */
  clear: number;
  folds: readonly number[];
  foldMarks: boolean;
}

const addressLeftIn = 1;
const addressTopIn = 2.45;
const addressWidthIn = 3.25;
const clearIn = 3.7;
const foldsIn = [11 / 3, 22 / 3];
const largestNudgeIn = 1;

/** What shows through the window, wherever the letter has slipped to. Longer addresses are written smaller. */
export const windowLines = 4;

export function isEnvelopeModeOn(branding: EnvelopeSettings | null | undefined): boolean {
  return branding?.envelope_window === true;
}

export function getEnvelopeLayoutIn(branding: EnvelopeSettings | null | undefined): EnvelopeLayout {
  const [right, down] = [nudge(branding?.envelope_offset_x), nudge(branding?.envelope_offset_y)];
  return {
    left: addressLeftIn + right,
    top: addressTopIn + down,
    width: addressWidthIn,
    clear: clearIn + Math.max(down, 0),
    folds: foldsIn,
    foldMarks: branding?.envelope_fold_marks !== false,
  };
}

function nudge(value: unknown): number {
  const inches = Number.parseFloat(String(value));
  return Number.isFinite(inches) ? Math.min(Math.max(inches, -largestNudgeIn), largestNudgeIn) : 0;
}
