// How long visitors of the hosted demo wait, and the day's stories, during which others are answered.
import { setTimeout as delay } from 'node:timers/promises';
import type { Browser } from 'playwright-core';
import { TOLD_TEMPLATES } from '../../app/demo/server/templates/templates.ts';
import { query } from '../../app/frame/server/database.ts';
import { measureInBrowser } from './pages.ts';
import { median, report } from './report.ts';

/**
 * This number is also DEMO_POOL_SIZE, so the first series of visits has one prepared sandbox for
 * each visitor. Raising one without the other would mix both cases in one median.
 */
const visitors = 5;
const askEveryMs = 100;

/** The server that is started with them tells its stories at once. */
const demoSettings = { DEMO_MODE: 'true', DEMO_RATE_LIMIT_MAX: '1000', DEMO_POOL_SIZE: String(visitors) };

export async function run(): Promise<void> {
  // The settings have to be in the environment before measureInBrowser runs, because the server it
  // starts is to see them.
  Object.assign(process.env, demoSettings);
  try {
    await measureInBrowser(measureDemo);
  } finally {
    // The servers of later parts are no demo: it refuses backups, for one.
    for (const name of Object.keys(demoSettings)) delete process.env[name];
  }
}

async function measureDemo(browser: Browser, url: string): Promise<void> {
  await measureNight(url);
  // The first series counts only if each visitor finds a sandbox that is whole and ready, so
  // nobody enters before five of them are.
  await until("SELECT count(*) >= $1 AS is_done FROM demo_pool WHERE is_whole AND state = 'ready'", visitors);
  const waited = await timeEntries(browser, url);
  report({ what: 'From /demo to a dashboard with figures', value: median(waited), unit: 'ms', atMost: 1000 });
  const spontaneous = await timeEntries(browser, url);
  report({ what: 'The same without a sandbox that waits', value: median(spontaneous), unit: 'ms', atMost: 2000 });
}

async function until(sql: string, count: number): Promise<void> {
  // The statement gets the count as $1 and has to return one row with is_done. A query that fails
  // ends the wait with its error.
  while (!(await query<{ is_done: boolean }>(sql, [count])).rows[0]!.is_done) await delay(askEveryMs);
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
}

async function measureNight(url: string): Promise<void> {
  const answers: number[] = [];
  let isNight = true;
  // This loop starts at once and runs beside the wait for the stories. It asks one question at a
  // time and pauses 100 ms after each answer, so slow answers also mean fewer of them.
  const visitor = (async () => {
    for (; isNight; await delay(askEveryMs))
      answers.push(await timeOf(async () => (await fetch(`${url}/api/demo-company`)).text()));
  })();
  const told = 'SELECT count(DISTINCT story) >= $1 AS is_done FROM demo_stories';
  const ms = await timeOf(() => until(told, TOLD_TEMPLATES.length));
  // The loop notices the flag only after its current answer and pause. Waiting for it keeps a late
  // answer from being pushed while the list is sorted.
  isNight = false;
  await visitor;
  report({ what: 'All stories of a night', value: ms / 1000, unit: 's', atMost: 120 });
  // Of 200 answers this takes index 198, the second slowest; of 50 it takes index 49, the slowest.
  // The list has at least one entry, since the loop asks before it first looks at the flag again.
  const usual = answers.sort((one, other) => one - other)[Math.floor(answers.length * 0.99)]!;
  report({ what: 'Answers meanwhile, 99 of 100', value: usual, unit: 'ms', atMost: 300 });
}

async function timeEntries(browser: Browser, url: string): Promise<number[]> {
  const times: number[] = [];
  for (let visitor = 0; visitor < visitors; visitor += 1) {
    // A fresh context has no cookies or storage of the visitor before, so each entry is a first
    // one.
    const context = await browser.newContext({ userAgent: 'Mozilla/5.0 Firefox/140.0' });
    const page = await context.newPage();
    const enter = async () => {
      await page.goto(`${url}/demo`);
      // A dollar sign followed by a digit has to be visible within the dashboard. The empty frame
      // of the page does not end the measurement.
      await page.locator('.content-section[data-view=dashboard]').getByText(/\$\d/).first().waitFor();
    };
    times.push(await timeOf(enter));
    await context.close();
  }
  return times;
}
