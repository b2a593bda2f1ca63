// Below the lines of a document: what they come to on the right, and on the left what the company says to it.
import { heightOfLines, type PdfPaper } from '../../../frame/server/pdf.ts';
import { leadingColor } from '../../common/paper/branding.ts';
import type { DocumentPaper } from '../../common/paper/document-paper.ts';
import type { Note } from '../../common/paper/paper-cells.ts';
import { groundLeft, roomFor, textLeft, textRight } from './sheet.ts';

const rowPitch = 16;
const notesWidth = 230;
const notePitch = 12.6;
/** Longer notes go below the totals, over the whole width. */
const longestNotes = 220;

/** From the last line to the end of what is due. */
export function totalsHeight({ totals }: DocumentPaper): number {
  // Has to agree with what `drawSums` uses: 10 above, 16 for each total and 50 for the result with
  // its note. Three totals make 108. `drawLines` gets the same figure to keep room below the last
  // line.
  return 10 + totals.length * rowPitch + 50;
}

/** Answers where the document goes on. */
export function drawTotals(pdf: PdfPaper, paper: DocumentPaper, below: number): number {
  // The gap of 10 is already in the y, so it is taken off the height.
  const top = roomFor(pdf, below + 10, totalsHeight(paper) - 10);
  const bottom = drawSums(pdf, paper, top);
  const notes = paper.notes.map((note) => measureNote(pdf, note, notesWidth));
  const height = notes.reduce((sum, note) => sum + note.height, 0);
  // Beside the sums the notes must be short and also end on this page. On a page 792 points high
  // the limit is 730: notes of 150 fit from 560, but from 600 they go below. Without notes
  // `bottom` is the greater value.
  if (height <= longestNotes && top + height <= pdf.height - 62)
    return Math.max(bottom, drawNotes(pdf, paper, notes, top) - 6);
  // Measured anew, since the lines break differently over the whole width.
  const wide = paper.notes.map((note) => measureNote(pdf, note, textRight(pdf) - textLeft));
  return drawNotes(pdf, paper, wide, bottom + 20);
}

function drawSums(pdf: PdfPaper, { totals, result, resultNote, style }: DocumentPaper, top: number): number {
  const right = textRight(pdf);
  const labels = right - 100;
  let y = top;
  for (const { label, value, strong: bold } of totals) {
    // A label may take 130 points and ends 100 before the edge, so it starts no further left than
    // the result's rule or bar.
    const size = pdf.sizeToFit([label], 130, { bold });
    pdf.line(label, labels, y, { size, bold, align: 'right', color: bold ? style.textColor : style.mutedColor });
    pdf.line(value, right, y, { bold, align: 'right', color: style.textColor });
    y += rowPitch;
  }
  const isBar = style.style === 'bold';
  // The bar reaches beyond the texts to the edge of the grounds, 50 points from the side of the
  // page; the rules of the other styles end with the texts.
  if (isBar) pdf.fill(right - 230, y + 4, pdf.width - groundLeft - right + 230, 30, style.accentColor);
  else if (style.style === 'minimal') pdf.fill(right - 230, y + 4, 230, 0.75, '#d1d5db');
  else pdf.fill(right - 230, y + 4, 230, style.style === 'classic' ? 2 : 1, style.brandColor);
  y += 12.5;
  const valueLook = { size: 16, bold: true };
  const width = pdf.widthOf(result.value, valueLook);
  const color = isBar ? '#ffffff' : undefined;
  // The label ends 100 points before the edge, or further left when the value needs it: a value of
  // 120 points moves that end to 132.
  pdf.line(result.label, Math.min(labels, right - width - 12), y + 0.718 * 5, {
    size: 11,
    bold: true,
    align: 'right',
    color: color ?? style.textColor,
  });
  pdf.line(result.value, right, y, { ...valueLook, align: 'right', color: color ?? leadingColor(style) });
  pdf.line(resultNote, right, y + (isBar ? 26 : 21.5), { size: 9, align: 'right', color: style.mutedColor });
  return y + (isBar ? 21.5 : 18);
}

/**
 * The lines depend on the width they were measured for, so a measured note can be drawn at that
 * width only.
 */
interface MeasuredNote extends Note {
  lines: string[];
  height: number;
}

function measureNote(pdf: PdfPaper, note: Note, width: number): MeasuredNote {
  const lines = pdf.wrap(note.text, width, { size: 9 });
  // A titled note of two lines takes 14.4 + 25.2 + 10 = 49.6 points. The last 10 are the gap to
  // the next note.
  return { ...note, lines, height: (note.title ? 14.4 : 0) + lines.length * notePitch + 10 };
}

/** A note that reaches the end of the page goes on at the next one. */
function drawNotes(pdf: PdfPaper, { style }: DocumentPaper, notes: readonly MeasuredNote[], top: number): number {
  let y = top;
  for (const { title, lines, muted } of notes) {
    if (title) {
      // Asks for the title and one line together, so that a title doesn't end a page.
      y = roomFor(pdf, y, 14.4 + notePitch);
      pdf.line(title, textLeft, y, { bold: true, color: style.textColor });
      y += 14.4;
    }
    for (const line of lines) {
      y = roomFor(pdf, y, heightOfLines(1, 9));
      pdf.line(line, textLeft, y, { size: 9, color: muted ? style.mutedColor : style.textColor });
      y += notePitch;
    }
    y += 10;
  }
  // Takes back the gap after the last note, so the answer is where its text ends.
  return y - 10;
}
