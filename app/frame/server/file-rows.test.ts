/*
 * Builds small workbooks in memory, changes the parts inside their zip and has readSheetAsRows
 * read them back from a test folder. One test covers the limit on unpacked size, with sheets that
 * state more or less than they hold. The other covers cells whose formula stands there without a
 * result.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { utils, write } from '@e965/xlsx';
import { unzipSync, zipSync } from 'fflate';
import { makeTestFolder } from '../../../tools/testing/folder.ts';
import { readSheetAsRows } from './file-rows.ts';

test('a spreadsheet that unpacks to more than it may is refused before it does, even when it lies', async () => {
  const book = utils.book_new();
  utils.book_append_sheet(
    book,
    utils.aoa_to_sheet([['Rent', 1200.5, new Date('2026-03-01'), 0.1 + 0.2 - 0.3]], { UTC: true }),
  );
  const plain: Buffer = write(book, { type: 'buffer', bookType: 'xlsx', compression: true });
  const path = join(makeTestFolder(), 'list.xlsx');
  const read = (content: Uint8Array) => {
    writeFileSync(path, content);
    return readSheetAsRows(path);
  };
  // The sum comes to about 5.6e-17, which rounding to eight decimals turns into '0'.
  assert.deepEqual(await read(plain), [['Rent', '1200.5', '2026-03-01', '0']]);

  const megabyte = 1024 ** 2;
  /** The spreadsheet with this sheet, of which it says that it has another size. */
  const lying = (sheet: Uint8Array, size: number) => {
    const content = Buffer.from(zipSync({ ...unzipSync(plain), 'xl/worksheets/sheet1.xml': sheet }, { level: 1 }));
    // A zip states a part's unpacked size as four little-endian bytes, in the part's own header
    // and again in the directory at the end, so each occurrence is replaced. The loop ends because
    // the new size differs from the one searched for.
    const stated = Buffer.alloc(4);
    stated.writeUInt32LE(sheet.length);
    for (let place = content.indexOf(stated); place >= 0; place = content.indexOf(stated))
      content.writeUInt32LE(size, place);
    return content;
  };
  // The sheet holds one megabyte but states 250, above the limit of 200: the stated size alone is
  // enough for a refusal.
  await assert.rejects(read(lying(randomBytes(megabyte), 250 * megabyte)), /too large/);
  const bomb = lying(new Uint8Array(60 * megabyte), 0);
  // The peak never falls, so it is taken after the 60 MB of the bomb itself have been allocated.
  const before = process.resourceUsage().maxRSS;
  assert.deepEqual(await read(bomb), []);
  assert.ok(process.resourceUsage().maxRSS - before < 30_000, 'kilobytes');
});

test('an amount that a report writes as a formula without its result is read', async () => {
  const book = utils.book_new();
  utils.book_append_sheet(book, utils.aoa_to_sheet([['Rent', 11, 12, '']]));
  const files = unzipSync(write(book, { type: 'buffer', bookType: 'xlsx' }));
  const name = 'xl/worksheets/sheet1.xml';
  const sheet = Buffer.from(files[name]!).toString();
  // The first formula is a plain number, so -12.50 is read as -12.5. SUM(B1) is none, so its cell
  // is dropped and the row shows an empty text there.
  const written = sheet.replace('<v>11</v>', '<f>-12.50</f><v></v>').replace('<v>12</v>', '<f>SUM(B1)</f>');
  const path = join(makeTestFolder(), 'report.xlsx');
  writeFileSync(path, zipSync({ ...files, [name]: Buffer.from(written) }));
  assert.deepEqual(await readSheetAsRows(path), [['Rent', '-12.5', '', '']]);
});
