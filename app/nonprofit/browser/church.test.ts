/*
 * Drives the offering screens in a real browser against a test server, on a church that has one
 * member, Cleo, from the start. The single test is one long story: each part works with the
 * amounts that the part before has left. An offering is posted with a wrong amount, unposted,
 * corrected and posted again. After that the giving record is read from the server directly, and a
 * release from restriction is followed into the statement of financial position.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { openChurch } from '../../../tools/testing/church.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

const owner = await (await startTestServer()).register();
const { page, signIn, screenshot, notice } = await openBrowser();
page.setDefaultTimeout(6000);
const books = await owner.createCompany('Grace Church', { industry: 'Church' });
const church = await openChurch(books);
const cleo = await church.member('Cleo Quist', { envelope_number: '7' });

/**
 * Only visible buttons count, so that one of the same name in a hidden part of the page is not
 * clicked.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name }).filter({ visible: true });
const modal = page.locator('#vxModalHost');

/** Fills a line of the count, as a counter does: by keyboard. */
async function countGift(index: number, member: string, fund: string, amount: string): Promise<void> {
  // Lines are found by position, so the index has to match the order in which they are filled.
  const line = modal.locator('#chBtRows tr').nth(index);
  await line.locator('input.cs-combo').fill(member);
  await page.keyboard.press('Enter');
  await line.getByLabel('Fund').selectOption(fund);
  await line.getByLabel('Amount').fill(amount);
}

test('an offering is counted, posted, corrected and released from its restriction', async () => {
  await signIn(books, '/?view=church');
  await button('Member').first().click();
  await modal.getByLabel('Household / name on statement').fill('Ann and Bob Lee');
  await modal.getByRole('button', { name: 'Add Member' }).click();
  await notice('Member added');

  await button('Count an Offering').first().click();
  await modal.locator('#chBtBank + .cs-combo').fill('Business Checking');
  await page.keyboard.press('Enter');
  await modal.getByLabel('Counter 1').fill('Eve');
  await modal.getByLabel('Loose plate cash').fill('35.50');
  await countGift(0, 'Ann', 'General Fund', '100');
  await countGift(1, 'Cleo', 'Building Fund', '600');
  await countGift(2, 'Ann', 'Missions', '20');
  // 35.50 in loose cash and gifts of 100, 600 and 20 make 755.50.
  assert.match(await modal.locator('#chBtTotals').innerText(), /Total deposit\s+\$755\.50/);
  await screenshot('church-count');
  await button('Save & Post').click();
  // Only Counter 1 is filled in at this point, and posting asks first. The second posting names
  // Counter 2 as well and goes through without the question.
  await button('Post anyway').click();
  await notice('Offering posted — $755.50 deposited, giving records updated');

  // The envelope held 60, not 600.
  const row = page.locator('#chPane_offerings tbody tr').first();
  await row.hover();
  await row.getByRole('button', { name: /^More|Actions/ }).click();
  await page.getByRole('menuitem', { name: 'Unpost' }).click();
  await button('Unpost').click();
  await notice('Offering unposted — edit and post again');
  await row.locator('.row-link').click();
  // Position 1 is Cleo's line. The deposit falls by 540, from 755.50 to 215.50.
  await modal.locator('#chBtRows tr').nth(1).getByLabel('Amount').fill('60');
  await modal.getByLabel('Counter 2').fill('Tim');
  await button('Save & Post').click();
  await notice('Offering posted — $215.50 deposited, giving records updated');
  // A single gift of 60.00 shows that unposting took the 600 off her record and that posting again
  // did not add a second gift.
  const given = await books.get(`/api/church/members/${cleo}/giving`);
  assert.deepEqual(
    given.body.map((gift: { amount: string }) => gift.amount),
    ['60.00'],
  );

  await page.goto('/?view=nonprofit-reports&report=funds-available');
  await button('Release Building Fund').click();
  const release = page.locator('#releaseRestrictionModal');
  await release.getByLabel('Amount to Release').fill('60');
  await screenshot('release-form');
  await release.getByRole('button', { name: 'Release' }).click();
  await notice('Released $60.00.');
  await page.locator('#npReport').selectOption('financial-position');
  // Of the 215.50, the 20 for Missions stay restricted. The 35.50 in cash, the 100 for the General
  // Fund and the released 60 make 195.50.
  await page
    .getByRole('row', { name: /Without donor restrictions/ })
    .getByText('195.50')
    .waitFor();
});
