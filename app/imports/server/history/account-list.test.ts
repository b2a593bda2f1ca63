/*
 * Tries refuseSharedNames on a small list file and the database of a test server. The number of
 * companies is shared by all steps, so their order counts: the refusal must be seen before the
 * second company exists, after which the same call passes.
 */
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { makeTestFolder } from '../../../../tools/testing/folder.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { createAccountFinder } from '../finders/accounts.ts';
import { refuseSharedNames } from './account-list.ts';

const user = await (await startTestServer()).register();

test('a list beside the program tells of accounts that share a name, as long as there is one company', async () => {
  await user.createCompany();
  const file = join(makeTestFolder(), 'SelectLists.IIF');
  writeFileSync(file, 'ACCNT\tOffice:Utilities\nACCNT\tShop:Utilities\nACCNT\tRent\n');
  // A finder without accounts settles no name, so only the list decides.
  const check = (name: string, path = file) => refuseSharedNames([name], createAccountFinder([]), path);
  await assert.rejects(check('Utilities'), /"Utilities" \(Office:Utilities, Shop:Utilities\)/);
  await check('Rent');
  await check('Utilities', join(makeTestFolder(), 'nothing'));
  await user.createCompany();
  await check('Utilities');
});
