// The head of a page that is printed for a window envelope: its styles, and its pieces of markup.
import { type Markup, markup } from '../../../frame/common/markup.ts';
import { type EnvelopeLayout, windowLines } from './envelope.ts';

/** Points: what the address is written in while it has no more lines than the window shows. */
const addressSize = 11;

/** Letter paper without a margin above, since the browser's own margins and heads would move the address. */
export function envelopePrintCss(): string {
  return `@page { size: letter; margin: 0.5in 0; }
@page :first { margin-top: 0; }
body.envelope-mode { width: 8.5in; margin: 0 auto; padding: 0; }
.envelope-mode .invoice-container { max-width: none; padding: 0 0.6in 0.5in; }
.envelope-mode .invoice-header, .envelope-mode .info-grid, .envelope-mode .invoice-dates-row { display: none; }
.env-top { position: relative; }
.env-from { position: absolute; top: 0.5in; left: 0.5in; width: 3.9in; font-size: 12px; line-height: 1.4; }
.env-co { font-size: 15px; font-weight: bold; }
.env-right { position: absolute; top: 0.5in; right: 0.6in; width: 2.35in; font-size: 12px; line-height: 1.5; text-align: right; }
.env-right img { max-width: 2.3in; max-height: 0.55in; }
.env-right .title { font-size: 26px; line-height: 1.2; }
.env-right .status { float: none; margin-left: 6px; }
.env-right .invoice-number { font-size: 16px; }
.env-detail b { font-weight: bold; }
.env-address { position: absolute; color: #000; line-height: 1.25; }
.env-address div, .env-from div { white-space: pre-line; }
.env-name { font-weight: bold; }
.env-fold { position: absolute; left: 0.2in; width: 0.25in; height: 0; border-top: 1px solid #666; }
.env-extra { padding: 0 0.6in 0.1in; font-size: 12px; }`;
}

/** The marks at which the page is folded; the empty text where none are wanted. */
export function envelopeFoldMarksHtml({ foldMarks, folds }: EnvelopeLayout): string {
  return foldMarks ? folds.map((fold) => `<div class="env-fold" style="top: ${inches(fold)}"></div>`).join('') : '';
}

/** The address behind the window. Both texts are markup already. Long addresses are written smaller, to show whole. */
export function envelopeAddressHtml(layout: EnvelopeLayout, nameHtml: string, lineHtmls: readonly string[]): string {
  const lines = lineHtmls.filter(Boolean);
  const count = [nameHtml, ...lines].reduce((sum, html) => sum + html.split('\n').length, 0);
  const size = Math.round(addressSize * Math.min(1, windowLines / count) * 10) / 10;
  const place = `left: ${inches(layout.left)}; top: ${inches(layout.top)}; width: ${inches(layout.width)}`;
  return `<div class="env-address" style="${place}; font-size: ${size}pt"><div class="env-name">${nameHtml}</div>${lines
    .map((line) => `<div>${line}</div>`)
    .join('')}</div>`;
}

/** A text as the markup that `envelopeAddressHtml` takes. */
export function asHtml(text: string): string {
  return (markup`${text}` satisfies Markup).text;
}

function inches(value: number): string {
  return `${Math.round(value * 1000) / 1000}in`;
}
