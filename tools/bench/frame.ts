// What the way of a request costs, and how soon a started server answers.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { freePort } from '../postgres.ts';
import { register } from '../testing/session.ts';
import { measureRate } from './load.ts';
import { startProcess } from './processes.ts';
import { format, median, medianMs, report } from './report.ts';

const connections = 16;
/**
 * These are the rounds that count; one more is run before them.
 */
const rounds = 7;
const secondsPerRound = 2;

export async function run(): Promise<void> {
  await compareWithBareHandler();
  await measureStart();
}

async function compareWithBareHandler(): Promise<void> {
  const { addresses, stop } = await startProcess<{ application: string; bare: string }>('tools/bench/frame-server.ts');
  const books = await (await register(addresses.application)).createCompany();
  const headers = { Authorization: `Bearer ${books.token}`, 'X-Company-ID': String(books.companyId) };
  // Both servers get the same path and headers, so one function serves for both and only the
  // address differs.
  const rate = (url: string) =>
    measureRate(url, connections, secondsPerRound, () => ({ method: 'GET', path: '/api/bench/accounts', headers }));
  const rates: { application: number; bare: number }[] = [];
  // In turns, so that whatever else the machine does meets both. The first round only warms up.
  for (let round = 0; round <= rounds; round++) {
    // The second measurement starts when the first has ended, since the awaits run in the order
    // they are written. The two never share the machine's time.
    rates.push({ application: await rate(addresses.application), bare: await rate(addresses.bare) });
  }
  await stop();
  // Dropping the first round leaves seven, of which the median is a round that was really
  // measured.
  const counted = rates.slice(1);
  const [application, bare] = [
    median(counted.map((each) => each.application)),
    median(counted.map((each) => each.bare)),
  ];
  // The limit is on the ratio, which depends less on the machine than the rates do. With 6,000
  // against 9,000 a second the value is 0.67, which is within the limit of 0.6.
  report({
    what: 'An authenticated request that reads 20 rows',
    value: application / bare,
    unit: 'of the rate of a bare handler',
    beside: `${format(application)} against ${format(bare)} a second`,
    atLeast: 0.6,
  });
}

async function measureStart(): Promise<void> {
  const startMs = await medianMs(5, async () => {
    // Each start gets a free port of its own, so that it does not depend on the port of the server
    // before.
    const port = await freePort();
    const server = spawn(process.execPath, [join('app', 'main.ts')], {
      env: { ...process.env, PORT: port },
      stdio: ['ignore', 'ignore', 'inherit'],
    });
    // The server is asked again 5 ms after each failure, so the result can be late by about that
    // much. The setTimeout here is the one that returns a promise.
    while (!(await answers(`http://localhost:${port}/api/health`))) await setTimeout(5);
    // SIGKILL leaves no time for an orderly end. Waiting for the exit keeps the old process from
    // slowing the next start.
    server.kill('SIGKILL');
    await once(server, 'exit');
  });
  report({ what: 'From the start to the first answer', value: startMs, unit: 'ms', atMost: 2000 });
}

async function answers(url: string): Promise<boolean> {
  try {
    // While nobody listens on the port, fetch rejects, and that counts as no answer yet. So does a
    // status outside 200 to 299.
    return (await fetch(url)).ok;
  } catch {
    return false;
  }
}
