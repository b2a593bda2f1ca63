/*
 * Runs two real server processes against one PostgreSQL and takes their routes to it away while
 * both are creating companies. Each server reaches the database through two local TCP relays, one
 * as its primary address and one as its fallback. A loop per server notes the names that were
 * answered with success, while the test cuts the primary relay, then crashes and restarts the
 * database, and waits for new confirmations after each recovery. In the end both servers must list
 * each confirmed name once.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { type AddressInfo, createServer, connect as openSocket, type Socket } from 'node:net';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { useOwnPostgres } from '../../../../tools/testing/own-postgres.ts';
import { releaseAfterTests } from '../../../../tools/testing/release.ts';

const postgres = await useOwnPostgres();
/**
 * The relays lead to this port; the servers are given the ports of the relays instead.
 */
const databasePort = Number(process.env.DB_PORT);

/** An address of the database that can be cut off. */
async function openRoute() {
  const sockets = new Set<Socket>();
  const listener = createServer((client) => {
    const database = openSocket(databasePort, '127.0.0.1');
    // Both ends get the same handlers, so a crash of the database also closes the server's side of
    // the relay. Without an error listener a reset connection would end the test process.
    for (const socket of [client, database]) {
      sockets.add(socket);
      socket
        .on('error', () => {})
        .on('close', () => {
          client.destroy();
          database.destroy();
        });
    }
    client.pipe(database).pipe(client);
  });
  const cut = () => {
    // Closing the listener only keeps new connections out; those already open would go on working,
    // so they are destroyed as well.
    listener.close();
    for (const socket of sockets) socket.destroy();
  };
  releaseAfterTests(cut);
  listener.listen(0, '127.0.0.1');
  await once(listener, 'listening');
  return { port: String((listener.address() as AddressInfo).port), cut };
}

/** The program itself, as its users start it. */
async function startProgram(environment: Record<string, string>): Promise<string> {
  const program = spawn(process.execPath, [join(import.meta.dirname, '../../../main.ts')], {
    env: { ...process.env, PORT: '0', ...environment },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  releaseAfterTests(async () => {
    program.kill();
    if (program.exitCode === null) await once(program, 'exit');
  });
  for await (const line of createInterface(program.stdout)) {
    const [, url] = /^Server running on (\S+)/.exec(line) ?? [];
    if (!url) continue;
    // Leaving the loop closes the line reader, which pauses stdout. Unless it flows again, the
    // pipe fills up and the program can get stuck on its own output.
    program.stdout.resume();
    return url;
  }
  throw new Error('The server ended without listening');
}

async function post(url: string, path: string, body: object, token = '') {
  const answer = await fetch(url + path, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
    body: JSON.stringify(body),
  });
  return { status: answer.status, body: await answer.json() };
}

async function companyNames(url: string, token: string): Promise<string[]> {
  const answer = await fetch(`${url}/api/companies`, { headers: { Authorization: `Bearer ${token}` } });
  const { companies } = await answer.json();
  return companies.map((company: { name: string }) => company.name);
}

test('two servers that start at once on an empty database keep what they confirmed, whatever becomes of it', async () => {
  const [nearby, remote] = [await openRoute(), await openRoute()];
  const environment = {
    DB_CONNECTION_MODE: 'dual',
    DB_PORT: nearby.port,
    DB_HOST_FALLBACK: '127.0.0.1',
    DB_PORT_FALLBACK: remote.port,
  };
  const servers = await Promise.all([startProgram(environment), startProgram(environment)]);
  const user = { username: 'ada', email: 'ada@example.org', password: 'correct horse' };
  const { token } = (await post(servers[0], '/api/register', user)).body;

  const confirmed: string[] = [];
  const refusals = new Set<string>();
  let isOver = false;
  const work = servers.map(async (url, index) => {
    for (let number = 0; !isOver; number += 1) {
      // The number moves on after a refusal too, so a name is asked for once, and a name listed
      // twice was written twice by a server.
      const companyName = `Company ${index}-${number}`;
      const { status, body } = await post(url, '/api/companies/create', { companyName }, token);
      if (status < 300) confirmed.push(companyName);
      else refusals.add(`${status} ${body.error}`);
      await delay(20);
    }
  });
  const confirmMore = async () => {
    // Counts from the call on: with 37 confirmed it returns at 47. Each loop has at most one
    // request under way, so ten confirmations can't all date from before a cut.
    const before = confirmed.length;
    while (confirmed.length < before + 10) await delay(20);
  };
  await confirmMore();
  nearby.cut();
  await confirmMore();
  await postgres.crash();
  // The database stays down until a request was refused, so the check of the refusals at the end
  // has something to compare.
  while (refusals.size === 0) await delay(20);
  await postgres.start();
  await confirmMore();
  isOver = true;
  await Promise.all(work);

  for (const url of servers) {
    const names = await companyNames(url, token);
    assert.equal(new Set(names).size, names.length, 'nothing was written twice');
    // Only confirmed names are looked for. A refused one may be in the list all the same, if just
    // its answer was lost.
    assert.deepEqual(
      confirmed.filter((name) => !names.includes(name)),
      [],
    );
  }
  assert.deepEqual(
    [...refusals],
    ['503 The database cannot be reached at the moment. Please try again in a few seconds.'],
  );
});
