// How the pages of a board pack look. Paper stays white on dark screens, too.

export const baseStyles = `
*{box-sizing:border-box}
html,body{margin:0}
.bp-doc{font:10pt/1.4 Helvetica,Arial,"Liberation Sans",sans-serif;color:#333;font-variant-numeric:tabular-nums;
  print-color-adjust:exact;-webkit-print-color-adjust:exact}
.bp-page{background:#fff;overflow-wrap:break-word}
.bp-page h1,.bp-page h2,.bp-page h3,.bp-page p,.bp-page ul,.bp-page ol{margin:0}
.bp-page h2{font-size:18pt;line-height:1.2;font-weight:700;color:#0f172a}
.bp-page h3{font-size:11pt;margin-bottom:4pt}
.bp-subtitle{color:#666;margin-top:4pt!important}
.bp-cover{display:flex;flex-direction:column;justify-content:center}
.bp-cover-logo{max-width:2.8in;max-height:1.1in;object-fit:contain;object-position:left;align-self:flex-start;margin-bottom:.6in}
.bp-cover-company{font-size:12pt;color:#666}
.bp-cover-title{font-size:32pt;line-height:1.15;font-weight:700;color:#0f172a;margin:8pt 0 12pt!important}
.bp-cover-period{font-size:16pt;padding-top:12pt;border-top:1.5pt solid #2563eb}
.bp-cover-facts{color:#666;margin-top:12pt!important}
.bp-toc{list-style:none;padding:0;margin-top:14pt!important}
.bp-toc li{padding:6pt 0;border-bottom:.5pt solid #e5e7eb}
.bp-toc a{color:#1d4ed8;text-decoration:none}
.bp-table{width:100%;border-collapse:collapse;margin-top:14pt;font-size:9.5pt}
.bp-wide{font-size:8.5pt}
.bp-table th,.bp-table td{padding:3pt 0 3pt 10pt;text-align:right;vertical-align:baseline;font-weight:400}
.bp-table th:first-child{padding-left:0;text-align:left;min-width:9em}
.bp-table td{white-space:nowrap}
.bp-table td.bp-text{white-space:normal}
.bp-table .bp-text{text-align:left}
.bp-table thead{display:table-header-group}
.bp-table thead th{font-size:8.5pt;color:#666;vertical-align:bottom;border-bottom:.75pt solid #999;padding-bottom:4pt}
.bp-table thead small{display:block;font-size:7.5pt}
.bp-table tr{break-inside:avoid}
.bp-table .bp-heading th{font-weight:700;padding-top:9pt;break-after:avoid}
.bp-table .bp-total th,.bp-table .bp-total td{font-weight:700;border-top:.5pt solid #999}
.bp-spacer td{height:8pt;padding:0}
.bp-table th.bp-indent-1{padding-left:12pt}
.bp-table th.bp-indent-2{padding-left:24pt}
.bp-table th.bp-indent-3{padding-left:36pt}
.bp-table th.bp-indent-4{padding-left:48pt}
.bp-table th.bp-indent-5{padding-left:60pt}
.bp-table th.bp-indent-6{padding-left:72pt}
.bp-none{color:#9ca3af}
.bp-good{color:#166534}
.bp-warn{color:#92400e}
.bp-bad{color:#b91c1c}
.bp-badge{display:inline-block;padding:0 6pt;border-radius:3pt;background:#f3f4f6;white-space:nowrap}
.bp-badge.bp-good{background:#dcfce7}
.bp-badge.bp-warn{background:#fef3c7}
.bp-badge.bp-bad{background:#fee2e2}
.bp-empty{color:#666;margin-top:14pt!important}
.bp-notes{list-style:none;padding:8pt 0 0;margin-top:14pt!important;font-size:8pt;color:#666}
.bp-notes li+li{margin-top:3pt}
.bp-insights{margin-top:16pt;padding:10pt 12pt;background:#f3f4f6;border-left:2pt solid #2563eb;break-inside:avoid}
.bp-insights ul{padding-left:14pt}
.bp-commentary{white-space:pre-wrap;margin-top:14pt}
`;

/**
 * The look on a screen: white sheets on a grey ground, as wide as Letter paper and with the same
 * side margins as the printed page, so lines break much as they do on paper.
 */
const sheets = `
body{background:#e5e7eb}
.bp-page{max-width:8.5in;margin:0 auto 20px;padding:.75in .7in;box-shadow:0 1px 3px rgb(0 0 0/20%);overflow-x:auto}
.bp-cover{min-height:9in}
.bp-doc{padding:20px 0}
`;

export const screenStyles = sheets;

const paperPages = `
body{background:none}
.bp-doc{padding:0}
.bp-page{max-width:none;margin:0;padding:0;box-shadow:none;overflow:visible}
.bp-page+.bp-page{break-before:page}
.bp-cover{min-height:8.9in}
`;

const margins = 'size:Letter;margin:.75in .7in .85in .7in';

export const viewerStyles = `${sheets}
@media (max-width:700px){
  .bp-doc{padding:0}
  .bp-page{margin-bottom:8px;padding:24px 16px}
  .bp-cover{min-height:70vh}
  .bp-cover-title{font-size:24pt}
}
@media print{@page{${margins}}${paperPages}}
`;

export interface MarginTexts {
  /**
   * Plain text in all three fields; printStyles does the quoting. An empty confidentiality or
   * revised text leaves its box out.
   */
  header: string;
  confidentiality: string;
  revised: string;
}

/**
 * Builds the margin boxes from the texts and then sets sheet and paper rules under separate media,
 * so a printable document can also be looked at on a screen.
 */
export function printStyles({ header, confidentiality, revised }: MarginTexts): string {
  // The content is taken as a CSS expression and not quoted here. That lets the page counter pass
  // through, but every other text has to go through cssText first.
  const box = (place: string, content: string, size = 8) =>
    `@${place}{content:${content};font:${size}pt Helvetica,Arial,sans-serif;color:#666}`;
  const boxes = [
    confidentiality && box('bottom-left', cssText(confidentiality)),
    revised && box('bottom-center', cssText(revised)),
    box('bottom-right', '"Page " counter(page) " of " counter(pages)'),
    box('top-right', cssText(header), 7.5),
  ];
  // The cover shows neither header nor page number, yet it is counted, so the contents page after
  // it is 'Page 2'. The confidentiality and revision boxes do stay on the cover.
  return `
@page{${margins};${boxes.filter(Boolean).join('')}}
@page :first{@bottom-right{content:none}@top-right{content:none}}
@media screen{${sheets}}
@media print{${paperPages}}
`;
}

/** Within a style element a text could end it: the parser of the page looks for "</style>" before any style is read. */
function cssText(text: string): string {
  // Each character becomes a backslash, its hex code and a space: '<' turns into '\3c '. The space
  // ends the escape; without it the 'a' of '<a' would be read as another hex digit. Control
  // characters are included because a raw line break would cut the string short.
  const escaped = text.replace(/[\\"<>\p{Cc}]/gu, (character) => `\\${character.codePointAt(0)!.toString(16)} `);
  return `"${escaped}"`;
}
