// What flies about the place into which statements are dropped. Each piece goes when its motion has ended, so those of several
// drops add up.
import { drawInto, html } from '../../../frame/browser/draw.ts';
import type { PdfThemeName } from './bucket-themes.ts';

/**
 * Throws short-lived symbols over the drop place, once for files that come in and once for a
 * success in the look of the theme. Both calls only build a list of pieces; `show` turns each into
 * a span with its own inline position, timing and distances, and the span removes itself when its
 * animation ends or is cancelled. Nothing is remembered between calls, so bursts can overlap. A
 * motion has to name keyframes that exist, since a span whose animation never runs gets no such
 * event and would stay.
 */
interface Piece {
  symbol: string;
  /** A motion of the stylesheet. */
  motion: string;
  /**
   * The length of the motion without its delay: a piece with a delay of 0.4 and 1 second is gone
   * after 1.4 seconds.
   */
  seconds: number;
  delay?: number;
  /** In pixels. */
  size?: number;
  /** Where it begins, in per cent of the place. */
  left?: number;
  top?: number;
  /** How far it is thrown, in pixels. */
  across?: number;
  down?: number;
}

const sheet = '\u{1f4c4}';

/** A large sheet falls in, and a smaller one for each file after it. */
export function triggerPdfFlyInAnimation(fileCount: number): void {
  // At most five small sheets fall, however many files there are. They start between 1 and 1.4
  // seconds, so the first sets off before the large one has finished its 1.3 seconds.
  const small = list(Math.min(fileCount, 5), (index) => ({
    symbol: sheet,
    motion: 'pieceFall',
    seconds: 1,
    delay: 1 + index * 0.1,
    size: 24,
    left: between(35, 65),
  }));
  show([{ symbol: sheet, motion: 'pieceFall', seconds: 1.3, size: 56 }, ...small]);
}

export function triggerPdfSuccessAnimation(theme: PdfThemeName): void {
  show(successes[theme]());
}

/**
 * Functions rather than finished lists, so that random places are drawn anew for each success. It
 * also lets the table use `list` and `between`, constants further down that have no value yet
 * while the table is built.
 */
const successes: Record<PdfThemeName, () => Piece[]> = {
  bucket: () => list(5, () => thrown('\u{1f4a7}', 60, { seconds: 0.9 })),
  hopper: () => [
    { symbol: '\u2699\ufe0f', motion: 'pieceTurn', seconds: 1.5, size: 40, left: 42 },
    { symbol: '\u2699\ufe0f', motion: 'pieceTurnBack', seconds: 1.5, size: 40, left: 58 },
    ...list(3, (index) => ({
      symbol: index % 2 === 0 ? sheet : '\u2702\ufe0f',
      motion: 'pieceFall',
      seconds: 1,
      delay: index * 0.2,
      left: between(45, 55),
    })),
  ],
  // The flames stand side by side at 40, 50 and 60 per cent, and the sparks start one after
  // another from 0 to 1 second.
  forge: () => [
    ...list(3, (index) => ({
      symbol: '\u{1f525}',
      motion: 'pieceFlare',
      seconds: 1.4,
      delay: index * 0.1,
      size: 44,
      left: 40 + index * 10,
    })),
    ...list(6, (index) => thrown(index % 2 === 0 ? '\u2728' : '\u26a1', 90, { delay: index * 0.2 })),
  ],
  // The delays make a sequence: two rings and the sparks first, a puff at 1.6 seconds, and from 2
  // seconds on the circle of stars.
  wizard: () => [
    ...list(2, (index) => ({ symbol: '\u2b55', motion: 'pieceWiden', seconds: 1.2, delay: index * 0.4, size: 60 })),
    ...list(6, (index) => thrown(['\u2728', '\u{1f4ab}', '\u2b50'][index % 3]!, 90, { delay: index * 0.15 })),
    { symbol: '\u{1f4a8}', motion: 'pieceWiden', seconds: 0.8, delay: 1.6, size: 48 },
    ...list(8, (index) => {
      // Eight stars divide the full circle into steps of 45 degrees. Index 2 gives a quarter turn,
      // so `across` is about 0 and `down` is 45.
      const angle = (index / 8) * 2 * Math.PI;
      const [across, down] = [45 * Math.cos(angle), 45 * Math.sin(angle)];
      return { symbol: '\u2b50', motion: 'pieceThrow', seconds: 0.8, delay: 2 + index * 0.08, across, down };
    }),
  ],
};

const list = (count: number, piece: (index: number) => Piece) =>
  Array.from({ length: count }, (_, index) => piece(index));

const between = (least: number, most: number) => least + Math.random() * (most - least);

function thrown(symbol: string, farthest: number, more: Partial<Piece>): Piece {
  // The vertical reach is half the horizontal one: with 60 a piece goes up to 60 pixels sideways
  // and up to 30 up or down.
  const [across, down] = [between(-farthest, farthest), between(-farthest / 2, farthest / 2)];
  // `more` comes last so that it can replace the defaults, as the bucket does with 0.9 seconds.
  return { symbol, motion: 'pieceThrow', seconds: 1, across, down, ...more };
}

function show(pieces: readonly Piece[]): void {
  const layer = document.getElementById('pdfSuccessParticles')!;
  for (const { symbol, motion, seconds, delay = 0, size = 22, left = 50, top = 45, across = 0, down = 0 } of pieces) {
    const piece = drawInto(layer, html`<span class="flying-piece">${symbol}</span>`);
    Object.assign(piece.style, { left: `${left}%`, top: `${top}%`, fontSize: `${size}px` });
    // `both` holds the first frame during the delay and the last one until removal. Without it a
    // delayed piece would be visible at rest before its motion begins.
    piece.style.animation = `${motion} ${seconds}s ${delay}s ease-out both`;
    // Keyframes are shared by the pieces, so the distances that differ are passed to them as
    // custom properties.
    piece.style.setProperty('--across', `${across}px`);
    piece.style.setProperty('--down', `${down}px`);
    // Closing the dialog cancels its motion.
    for (const end of ['animationend', 'animationcancel']) piece.addEventListener(end, () => piece.remove());
  }
}
