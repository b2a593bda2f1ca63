/*
 * Checks what the browser can still show once the server is gone. One test signs in, waits until
 * the browser's caches hold the start page and its modules, then closes the server and goes on in
 * the same browser, so each step relies on the state left by those before it. At the end a faked
 * answer stands in for the server's return.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

test('without its server the page opens from its last copy, and books never come from one', async () => {
  const server = await startTestServer();
  const { page, signIn } = await openBrowser({ keepsCopy: true });
  await signIn(await (await server.register()).createCompany());
  // Asks the API once while the server runs, so that a kept answer would show up in both checks
  // below.
  await page.evaluate(() => fetch('/api/version'));
  const readCopied = () =>
    page.evaluate(async () => {
      const requests = await Promise.all((await caches.keys()).map(async (name) => (await caches.open(name)).keys()));
      return requests.flat().map(({ url }) => new URL(url).pathname);
    });
  const files = await page.evaluate(() => {
    const { imports } = JSON.parse(document.querySelector('script[type=importmap]')!.textContent);
    return ['/', '/page.js', '/frame/browser/styles.css', ...(Object.values(imports) as string[])];
  });
  const missing = async () => {
    const copied = new Set(await readCopied());
    return files.filter((file) => !copied.has(file));
  };
  // The page says so once it is usable; nothing has to be loaded twice for it.
  for (let tries = 0; (await missing()).length > 0 && tries < 1200; tries += 1) await page.waitForTimeout(100);
  assert.deepEqual(await missing(), []);
  const cached = await readCopied();
  assert.deepEqual(
    cached.filter((path) => /^\/(api|socket\.io)\//.test(path)),
    [],
  );

  await server.close();
  await page.goto('/?view=settings');
  // A screen that nobody has opened before, with the header of the books that were open.
  await page.locator('#settingsContent .content-title').waitFor();
  const outcomes = await page.evaluate(async () => {
    const outcome = async (path: string) => {
      const answer = await fetch(path).catch(() => null);
      return answer && `${answer.status} ${await answer.text()}`;
    };
    return [await outcome('/api/version'), await outcome('/icons/never-seen.png')];
  });
  // Null means that the fetch itself failed, as without any copy; the picture gets an answer
  // although the server is closed.
  assert.deepEqual(outcomes, [null, '503 Offline']);
  await page.goto('/never-seen.html');
  assert.equal(await page.locator('#serverUrl').innerText(), server.url);

  // As when the network goes while the copy is being made.
  await page.evaluate(async (file) => {
    // With one module gone from every cache, the start page has to give way to the page that names
    // the server.
    for (const name of await caches.keys()) await (await caches.open(name)).delete(file);
  }, files.at(-1)!);
  await page.goto('/');
  assert.equal(await page.locator('#serverUrl').innerText(), server.url);

  // Listens before the route is faked, because the offline page asks every three seconds and could
  // reload before a later listener is there.
  const reloaded = page.waitForEvent('load');
  await page.context().route('**/api/version', (route) => route.fulfill({ json: {} }));
  await reloaded;
});
