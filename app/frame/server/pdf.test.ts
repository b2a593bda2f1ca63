/*
 * Checks `PdfPaper` and `flowRows`: the choice of letters, wrapping and its limit, pictures that
 * can't be used, and the flow of rows over pages. Where the written result matters, the paper is
 * finished and read back as one text per page; the other tests look at returned values only.
 * `flowRows` needs no paper, so its rows just log where they are drawn.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { deflateSync } from 'node:zlib';
import { readPdf } from '../../../tools/testing/pdf.ts';
import { flowRows, PdfPaper, type PdfRow } from './pdf.ts';

test('every letter that a font has is written, whatever the language; others become question marks', async () => {
  const paper = new PdfPaper({ title: 'Names' });
  const names = ['Café “Müller” – €5', 'Żółć i Łukasz', 'Ελλάδα, Москва', '−₹1', '株式 Ltd', 'Bis 🙂👍🏽 bald'];
  paper.lines(names, 60, 60);
  // The minus and the rupee sign are replaced before a font is chosen, so `−₹1` becomes `–Rs 1`.
  // Emoji are dropped, the skin tone as a letter of its own, while other missing letters become
  // question marks.
  assert.deepEqual((await readPdf(await paper.finish()))[0]!.split('\n'), [
    'Café “Müller” – €5',
    'Żółć i Łukasz',
    'Ελλάδα, Москва',
    '–Rs 1',
    '?? Ltd',
    'Bis bald',
  ]);
});

test('texts keep their line breaks and are cut nowhere', () => {
  const paper = new PdfPaper({ title: 'Wrapped' });
  const text = `A line\n\n${'word '.repeat(30)}\n${'x'.repeat(100)}`;
  const lines = paper.wrap(text, 120);
  assert.deepEqual(lines.slice(0, 2), ['A line', '']);
  // Spaces at the ends of lines are trimmed, so both sides are compared without any. The hundred x
  // have no space to break at and must be cut between letters.
  assert.equal(lines.join('').replaceAll(' ', ''), text.replaceAll(/\s/g, ''));
  assert.ok(lines.every((line) => paper.widthOf(line) <= 120));
});

test('nobody waits for minutes while the text of one document is wrapped', () => {
  const paper = new PdfPaper({ title: 'A whole book' });
  assert.equal(paper.wrap('x'.repeat(100_000), 250).join('').length, 100_000);
  // Line breaks count too: 400,000 of them make 400,001 paragraphs at 40 letters each, far above
  // the limit of 1,000,000. The check comes before any wrapping, so the refusal is quick.
  for (const endless of ['x'.repeat(4_000_000), '\n'.repeat(400_000)])
    assert.throws(() => paper.wrap(endless, 250), /too much text/);
});

test('a damaged or enormous picture is left out, and the document is still finished', async () => {
  const paper = new PdfPaper({ title: 'Pictures' });
  const broken = png(4, 4, Buffer.from('no pixels'));
  const huge = png(60_000, 60_000, deflateSync(Buffer.alloc(100)));
  assert.equal(paper.image(broken, 0, 0, [50, 50]), false);
  // Claims one pixel, which allows 1 × (8 × 1 + 8) = 16 unpacked bytes, but unfolds to ten
  // million. The huge one is refused earlier, by its claimed size alone.
  const endless = png(1, 1, deflateSync(Buffer.alloc(10_000_000)));
  assert.equal(paper.image(huge, 0, 0, [50, 50]), false);
  assert.equal(paper.image(endless, 0, 0, [50, 50]), false);
  // One pixel takes five bytes, a filter byte and four channels, and so stays within the 16.
  assert.equal(paper.image(png(1, 1, deflateSync(Buffer.alloc(5))), 0, 0, [50, 50]), true);
  assert.equal(paper.image(Buffer.from('<svg/>'), 0, 0, [50, 50]), false);
  paper.line('Still here', 60, 60);
  assert.deepEqual(await readPdf(await paper.finish()), ['Still here']);
});

test('rows move whole to the next page, the last one with what follows it, and only giants are split', () => {
  const row = (name: string, height: number, log: string[]): PdfRow => ({
    height,
    draw: (y) => log.push(`${name} ${y}`),
    // Refuses to split into less than 20, as a real row does when too little would fit.
    split: (room) => (room < 20 ? null : [row(name, room, log), row(`${name}'`, height - room, log)]),
  });
  const flow = (heights: number[], lastNeeds = 0) => {
    const log: string[] = [];
    const rows = heights.map((height, index) => row(String(index), height, log));
    const turnPage = (y: number) => log.push(`turn ${y}`);
    // Pages reach from 10 to 100, so the first has room for 50 and later ones for 90.
    const end = flowRows(rows, { y: 50, top: 10, bottom: 100, lastNeeds, turnPage });
    return [...log, end];
  };
  assert.deepEqual(flow([20, 20, 20]), ['0 50', '1 70', 'turn 90', '2 10', 30]);
  // The last row alone would end at 90, but with the 20 it needs below it reaches 110, so it
  // moves.
  assert.deepEqual(flow([20, 20], 20), ['0 50', 'turn 70', '1 10', 30]);
  assert.deepEqual(flow([20, 120]), ['0 50', '1 70', 'turn 100', "1' 10", 100]);
  // Only 5 are left at 95, so the split is refused and the page turned first. Then 200 becomes 90,
  // 90 and 20.
  assert.deepEqual(flow([45, 200]), ['0 50', 'turn 95', '1 10', 'turn 100', "1' 10", 'turn 100', "1'' 10", 30]);
});

/** A picture with transparency, whose pixels are only read when it is drawn. */
function png(width: number, height: number, pixels: Buffer): Buffer {
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  header.set([8, 6, 0, 0, 0], 8);
  const chunk = (type: string, data: Buffer) => {
    const length = Buffer.alloc(4);
    length.writeUInt32BE(data.length);
    // The last four bytes are the place of the checksum, left at zero; the picture accepted above
    // shows that it isn't compared.
    return Buffer.concat([length, Buffer.from(type), data, Buffer.alloc(4)]);
  };
  const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a]);
  return Buffer.concat([signature, chunk('IHDR', header), chunk('IDAT', pixels), chunk('IEND', Buffer.alloc(0))]);
}
