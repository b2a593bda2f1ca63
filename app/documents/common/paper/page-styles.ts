// The styles of printed documents, in points as their PDFs are drawn. Colours and fonts were checked before they get here.
import { barLook, leadingColor } from './branding.ts';
import type { DocumentPaper } from './document-paper.ts';

/**
 * Writes the whole stylesheet as text from the look, the font and the page size; the same input
 * gives the same text. Page width follows the size: 612pt is 8.5 inches of Letter, 595.28pt the
 * 210 mm of A4. The page has no side margins, so the container's padding of 50pt on either side
 * makes them and leaves 512pt for content on Letter. The values are inserted as they are, without
 * any escaping here.
 */
export function pageStyles({ style, font, size }: Pick<DocumentPaper, 'style' | 'font' | 'size'>): string {
  // Colours the title and the amount due among the facts.
  const lead = leadingColor(style);
  // Ground, text and optional rule of the table heads. Without a rule, the border declaration is
  // left out altogether.
  const bar = barLook(style, 'table');
  const section = barLook(style, 'section');
  // The bold look fills the amount due with the accent colour and writes it in white. Its right
  // margin of -12pt cancels the padding of `.result`, so that the fill reaches the edge, and its
  // own 12pt of padding brings the figures back in line with the rows above.
  const isBold = style.style === 'bold';
  // The line above the amount due in the totals, looked up by the name of the style, so a further
  // style needs an entry here. Bold has none because its filled box already sets the row apart.
  const rule = {
    modern: `1pt solid ${style.brandColor}`,
    classic: `2pt solid ${style.brandColor}`,
    minimal: hairline,
    bold: '0',
  };
  // The line table has a fixed layout: quantity, price and amount take 62 + 76 + 112 = 250pt, and
  // the description gets the rest, 262pt of 512pt on Letter. A hidden column shrinks to 0.01pt
  // instead of being removed, so its cells stay and the `nth-child` rules still count right; its
  // width needs `!important` because `.lines col.quantity` is more specific. `print-color-adjust:
  // exact` keeps the grounds in print, without which white text on a filled bar could vanish. The
  // first page drops its top margin, since the header brings 34pt of its own.
  return `
@page { size: ${size}; margin: 36pt 0; }
@page :first { margin-top: 0; }
* { box-sizing: border-box; }
body { width: ${size === 'a4' ? '595.28pt' : '612pt'}; margin: 0 auto; background: #fff; color: ${style.textColor};
  font: 10pt/1.156 ${font}; font-variant-numeric: tabular-nums;
  -webkit-print-color-adjust: exact; print-color-adjust: exact; }
h1, h2, h3, p { margin: 0; font-size: inherit; }
.invoice-container { padding: 0 50pt 12pt; }
.invoice-header { display: flex; justify-content: space-between; gap: 20pt; padding: 34pt 12pt 22pt 10pt; }
.firm { min-height: 92pt; padding-bottom: 22pt; color: ${style.mutedColor}; font-size: 9pt; line-height: 12.6pt; }
.firm strong, .customer strong { display: block; font-size: 11pt; line-height: 15pt; color: ${style.textColor}; }
.customer { margin-top: 20pt; font-size: 11pt; line-height: 13.7pt; }
.firm div, .customer div { white-space: pre-line; }
.facts { flex: none; width: 150pt; }
.logo { height: 36pt; margin-bottom: 14pt; }
.logo img { max-width: 150pt; max-height: 36pt; }
.logo.center { text-align: center; }
.logo.right { text-align: right; }
.title { font-size: ${isBold ? 26 : 20}pt; font-weight: ${style.style === 'minimal' ? 'normal' : 'bold'}; color: ${lead}; }
.status { float: right; margin-top: 8pt; font-size: 10pt; font-weight: bold; color: ${style.mutedColor}; }
.status.done, .state { color: #27ae60; }
.invoice-number { margin-bottom: 10pt; font-size: 12pt; }
.fact { display: flex; flex-wrap: wrap; justify-content: space-between; align-items: baseline; column-gap: 8pt; line-height: 15pt; }
.fact span:first-child, .facts .due span:first-child { font-size: 9pt; color: ${style.mutedColor}; }
.fact span:last-child { margin-left: auto; text-align: right; overflow-wrap: anywhere; }
.fact.strong span:last-child { font-weight: bold; }
.facts .due { display: flex; flex-wrap: wrap; justify-content: space-between; align-items: baseline; margin-top: 4pt; padding-top: 7pt; border-top: ${hairline}; }
.due span { white-space: nowrap; }
.due span:last-child { margin-left: auto; font-size: 16pt; font-weight: bold; color: ${lead}; }
table { width: 100%; border-collapse: collapse; }
.lines { table-layout: fixed; }
.lines col.quantity { width: 62pt; } .lines col.price { width: 76pt; } .lines col.amount { width: 112pt; }
.no-quantity .quantity, .no-price .price { width: 0.01pt !important; padding: 0 !important; overflow: hidden; font-size: 0; }
th { height: 25pt; padding: 0 10pt; background: ${bar.ground}; color: ${bar.color}; text-align: right;
  ${bar.rule ? `border-bottom: 2pt solid ${bar.rule};` : ''} }
th:first-child { text-align: left; }
td { padding: 4.2pt 10pt; vertical-align: top; overflow-wrap: anywhere; }
tr { break-inside: avoid; }
th:last-child, td:last-child { padding-right: 12pt; }
.lines td:nth-child(n + 2), .lines th:nth-child(n + 2) { padding-left: 0; }
tbody tr:nth-child(odd) { background: ${style.lightBg}; }
tbody tr:nth-child(even) { background: none !important; }
.result { display: flex; justify-content: space-between; gap: 20pt; padding: 10pt 12pt 0 10pt; }
.result.long { flex-direction: column-reverse; }
.result.long .totals { align-self: end; }
.notes { width: 230pt; font-size: 9pt; line-height: 12.6pt; }
.result.long .notes { width: auto; }
.notes > div { margin-bottom: 10pt; }
.notes strong { display: block; margin-bottom: 2pt; font-size: 10pt; }
.notes p, .small, footer, .ways p { white-space: pre-line; overflow-wrap: anywhere; }
.muted p, .small, footer { color: ${style.mutedColor}; }
.totals { flex: none; min-width: 230pt; break-inside: avoid; }
.totals > div { display: grid; grid-template-columns: 1fr minmax(88pt, auto); column-gap: 12pt; line-height: 16pt; text-align: right; }
.totals span:first-child { color: ${style.mutedColor}; }
.totals .strong, .totals .strong span:first-child { font-weight: bold; color: ${style.textColor}; }
.totals .due { align-items: baseline; margin-top: 4pt; padding-top: 6pt; border-top: ${rule[style.style]};
  ${isBold ? `margin-right: -12pt; padding: 7pt 12pt 7pt 0; background: ${style.accentColor};` : ''} }
.totals .due span:first-child { font-size: 11pt; font-weight: bold; color: ${isBold ? '#fff' : style.textColor}; }
${isBold ? '.totals .due span:last-child { color: #fff; }' : ''}
.totals p { margin-top: 4pt; font-size: 9pt; text-align: right; color: ${style.mutedColor}; }
.schedule { margin-top: 20pt; }
.schedule th { padding: 0 10pt; background: ${section.ground}; color: ${section.color}; font-size: 11pt; text-align: left; }
.schedule td { padding: 3.2pt 10pt; }
.schedule td:nth-child(2) { text-align: right; white-space: nowrap; }
.schedule .state { width: 70pt; font-weight: bold; text-align: center; color: #f39c12; }
.schedule .paid { opacity: 0.6; }
.schedule .paid .state { color: #27ae60; }
.ways { margin-top: 24pt; padding-top: 7pt; border-top: 3pt solid ${style.accentColor}; }
.ways h2, .ways h3 { color: ${style.brandColor}; break-after: avoid; }
.ways h2 { margin-bottom: 4pt; font-size: 11pt; }
.ways h3 { margin: 4pt 0 2pt; }
.ways p { margin: 0 0 1pt 10pt; }
.small, footer { margin: 12pt 10pt 0; font-size: 8pt; }
footer { text-align: center; }
.acceptance { margin: 21pt 12pt 0 10pt; break-inside: avoid; }
.acceptance p { margin-top: 3pt; font-size: 9pt; color: ${style.mutedColor}; }
.signatures { display: grid; grid-template-columns: repeat(3, 1fr); gap: 20pt; font-size: 8pt; color: ${style.mutedColor}; }
.signatures > div > div { display: flex; align-items: end; height: 42pt; margin-bottom: 4pt; padding-bottom: 3pt;
  border-bottom: 0.5pt solid ${style.mutedColor}; font-size: 10pt; color: ${style.textColor}; }
.signatures img { max-width: 100%; max-height: 36pt; }
`;
}

/**
 * Shared by the line above the amount due among the facts and by the minimal look's totals. It may
 * stand below the function because it is read only when `pageStyles` is called, after the module
 * has loaded.
 */
const hairline = '0.75pt solid #d1d5db';
