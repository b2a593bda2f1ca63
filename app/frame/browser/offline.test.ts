import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBrowser } from '../../../tools/testing/browser.ts';
import { startTestServer } from '../../../tools/testing/server.ts';

test('without its server the page opens from its last copy, and books never come from one', async () => {
  const server = await startTestServer();
  const { page } = await openBrowser();
  await page.goto('/');
  await page.waitForFunction(() => navigator.serviceWorker.controller !== null);
  await page.reload();
  await page.evaluate(() => fetch('/api/version'));
  const cached = await page.evaluate(async () => {
    const requests = await Promise.all((await caches.keys()).map(async (name) => (await caches.open(name)).keys()));
    return requests.flat().map(({ url }) => new URL(url).pathname);
  });
  assert.ok(cached.includes('/page.js'));
  assert.deepEqual(
    cached.filter((path) => /^\/(api|socket\.io)\//.test(path)),
    [],
  );

  await server.close();
  await page.goto('/');
  assert.ok(await page.evaluate(() => 'showNotification' in window), 'the page starts from its copy');
  const outcomes = await page.evaluate(async () => {
    const outcome = async (path: string) => {
      const answer = await fetch(path).catch(() => null);
      return answer && `${answer.status} ${await answer.text()}`;
    };
    return [await outcome('/api/version'), await outcome('/icons/never-seen.png')];
  });
  assert.deepEqual(outcomes, [null, '503 Offline']);
  await page.goto('/never-seen.html');
  assert.equal(await page.locator('#serverUrl').innerText(), server.url);
});
