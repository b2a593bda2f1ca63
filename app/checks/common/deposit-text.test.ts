/*
 * Each sample line is read into method, check number and memo, then written again from that
 * result, so reader and writer have to stay exact inverses.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readDepositText, writeDepositText } from './deposit-text.ts';

test('the text of a line says how its money was paid, and is read back as it was typed', () => {
  const cases = [
    ['Cash - rent', 'Cash', '', 'rent'],
    ['Check #77 - May rents', 'Check', '77', ''],
    ['Check - May rents', 'Check', '', ''],
    ['Check #12-34 - unit 5 - garage', 'Check', '12-34', 'unit 5 - garage'],
    ['EFT - rebate', 'EFT', '', 'rebate'],
    ['Checking refund', '', '', 'Checking refund'],
    ['Cash #5 - rent', '', '', 'Cash #5 - rent'],
  ] as const;
  for (const [text, method, checkNumber, memo] of cases) {
    const read = { method, checkNumber, memo };
    // The memo 'May rents' equals the deposit's, so it reads as empty; the writer puts it back.
    assert.deepEqual(readDepositText(text, 'May rents'), read);
    assert.equal(writeDepositText(read, 'May rents'), text);
  }
  // 'Deposit' is what the writer gives for an entirely empty line, so it reads back as no memo.
  assert.deepEqual(readDepositText('Deposit', ''), { method: '', checkNumber: '', memo: '' });
  assert.equal(writeDepositText({ method: 'Check', checkNumber: '', memo: '' }, ''), 'Check');
});
