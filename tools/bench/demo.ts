// How long visitors of the hosted demo wait, and the day's stories, during which others are answered.
import { setTimeout as delay } from 'node:timers/promises';
import type { Browser } from 'playwright-core';
import { completeSandboxes, emptyPool, seedFreshIsolatedDemo } from '../../app/demo/server/pool.ts';
import { TOLD_TEMPLATES } from '../../app/demo/server/templates/templates.ts';
import { tellStories } from '../../app/demo/server/told-stories.ts';
import { measureInBrowser } from './pages.ts';
import { median, report } from './report.ts';

const visitors = 5;
const askEveryMs = 100;

export function run(): Promise<void> {
  return measureInBrowser(async (browser, url) => {
    Object.assign(process.env, { DEMO_MODE: 'true', DEMO_RATE_LIMIT_MAX: '1000' });
    await measureNight(url);
    const times: number[] = [];
    for (let visitor = 0; visitor < visitors; visitor += 1) {
      const name = { username: `demo-visitor-${String(visitor).padStart(24, '0')}`, password: 'none' };
      times.push(await timeOf(() => seedFreshIsolatedDemo(name)));
    }
    report({ what: 'A sandbox of ten companies', value: median(times), unit: 'ms', atMost: 5000 });
    await measureEntries(browser, url, 'From /demo to a dashboard with figures', 1000);
    await emptyPool();
    await measureEntries(browser, url, 'The same without a sandbox that waits', 2000);
    await completeSandboxes();
  });
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
}

async function measureNight(url: string): Promise<void> {
  const answers: number[] = [];
  let isNight = true;
  // Browsers ask again, too, when the server has just closed the connection that they had kept.
  const read = () => fetch(`${url}/api/demo-company`).then((answer) => answer.text());
  const visitor = (async () => {
    for (; isNight; await delay(askEveryMs)) answers.push(await timeOf(() => read().catch(read)));
  })();
  const ms = await timeOf(() => tellStories(TOLD_TEMPLATES));
  isNight = false;
  await visitor;
  report({ what: 'All stories of a night', value: ms / 1000, unit: 's', atMost: 120 });
  const usual = answers.sort((one, other) => one - other)[Math.floor(answers.length * 0.99)]!;
  report({ what: 'Answers meanwhile, 99 of 100', value: usual, unit: 'ms', atMost: 300 });
}

async function measureEntries(browser: Browser, url: string, what: string, atMost: number): Promise<void> {
  const times: number[] = [];
  for (let visitor = 0; visitor < visitors; visitor += 1) {
    const context = await browser.newContext({ userAgent: 'Mozilla/5.0 Firefox/140.0' });
    const page = await context.newPage();
    times.push(
      await timeOf(async () => {
        await page.goto(`${url}/demo`);
        await page.locator('.content-section[data-view=dashboard]').getByText(/\$\d/).first().waitFor();
      }),
    );
    await context.close();
  }
  report({ what, value: median(times), unit: 'ms', atMost });
}
