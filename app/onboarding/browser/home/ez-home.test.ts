/*
 * Drives the plain home through a browser, from signing in to hiding the switch in the settings.
 * The server, the owner, the company, the scripted model and the page are set up once at the top.
 * The test is one long path: each step works on the page as the step before left it, so the order
 * of the lines matters. The model's answer and the staged invoice are in place before signing in,
 * and what the page asked is read back from the model afterwards.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../../tools/testing/browser.ts';
import { startLanguageModel } from '../../../../tools/testing/language-model.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';

const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany('Stone & Joint');
const model = await startLanguageModel(owner);
const { page, signIn, notice, screenshot } = await openBrowser({ width: 1280, height: 1000 });

test('where an assistant is there, the plain home hands over what people say', async () => {
  model.answer = () => ({ text: 'Nobody owes you anything.' });
  const staged = { action_type: 'invoice', title: 'Invoice to Harbour Hotel', payload: {} };
  // One staged invoice makes the count 1, which is why the text awaited below is in the singular.
  const waiting = await books.post('/api/staged-transactions', staged);
  assert.ok(waiting.status < 300, JSON.stringify(waiting.body));
  await signIn(books, '/?view=ez-home');
  await page.getByText('1 thing is waiting for your OK').waitFor();
  await page.getByText('prepared it — check and approve').waitFor();
  await page.locator('.ez-tile', { hasText: 'I got paid' }).getByText('Money from a customer').click();
  // The click on the tile has put the starter into the field with the cursor behind it, so plain
  // typing completes the sentence.
  await page.keyboard.type('900 by Harbour Hotel');
  assert.equal(await page.locator('#ezAskInput').inputValue(), 'I got paid 900 by Harbour Hotel');
  await page.getByText('How much, and by whom?').waitFor();
  await screenshot('ez-home-assistant');
  await page.locator('.ez-tile', { hasText: 'I got paid' }).getByRole('button', { name: 'Receive payment' }).click();
  await page.locator('#customerPaymentModal .modal-close').click();
  await page.locator('.ez-tile', { hasText: 'Who owes me?' }).getByText('And for how long').click();
  await page.getByText('Nobody owes you anything.').waitFor();
  // The tile shows a short title, but the longer question from its `ask` is what has to reach the
  // model.
  assert.match(JSON.stringify(model.asked.at(-1)), /Who owes me money, and since when/);
  await page.keyboard.press('Escape');

  await page.getByRole('button', { name: 'Always begin here' }).click();
  await notice('EzMode is now your home screen.');
  await page.getByRole('button', { name: 'Full', exact: true }).click();
  // The home has just become the first screen, so leaving it can't lead to the usual view and
  // falls back to the dashboard.
  await page.locator('.content-section[data-view=dashboard]:not(.hidden)').waitFor();
  await page.evaluate(() => (window as any).showContent('settings', 'my-preferences'));
  await screenshot('ez-settings');
  await page.getByLabel('EZ and Full in the top bar').click();
  await page.locator('#ezSwitch').waitFor({ state: 'hidden' });
});
