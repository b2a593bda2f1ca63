/*
 * Starts whole servers on the loopback address and asks over plain HTTP which port HTTPS has got.
 * One case reaches that port with the kept certificate, the other occupies it beforehand and
 * expects the server to run without.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { get } from 'node:https';
import { createServer } from 'node:net';
import { json } from 'node:stream/consumers';
import { test } from 'node:test';
import { useTestDatabase } from '../../../../tools/testing/database.ts';
import { releaseAfterTests } from '../../../../tools/testing/release.ts';
import { areas } from '../../../areas.ts';
import { startServer } from '../internal/server.ts';
import { findCertificate } from './certificate.ts';

await useTestDatabase();

const portOf = async (url: string): Promise<number | null> =>
  (await (await fetch(`${url}/api/secure-port`)).json()).port;

test('the server answers the same over HTTPS, with a certificate that it keeps', async () => {
  const server = await startServer({ areas, port: 0, host: '127.0.0.1', securePort: 0 });
  const port = await portOf(`http://127.0.0.1:${server.port}`);
  const { cert } = await findCertificate();
  const answer = await new Promise((resolve, reject) =>
    get({ host: '127.0.0.1', port, path: '/api/secure-port', ca: cert }, (response) => resolve(json(response))).on(
      'error',
      reject,
    ),
  );
  assert.deepEqual(answer, { port });
  assert.equal((await findCertificate()).cert, cert);
  await server.close();
});

test('a port that is taken keeps no server from starting', async () => {
  const other = createServer().listen(0, '127.0.0.1');
  releaseAfterTests(() => other.close());
  // Before this event `address()` is null and there is no port to read.
  await once(other, 'listening');
  const { port } = other.address() as { port: number };
  // Listening on the taken port fails inside `listenSecurely`, which warns instead of throwing, so
  // `securePort` stays null.
  const server = await startServer({ areas, port: 0, host: '127.0.0.1', securePort: port });
  releaseAfterTests(() => server.close());
  assert.equal((await fetch(`http://127.0.0.1:${server.port}/api/version`)).status, 200);
  assert.equal(await portOf(`http://127.0.0.1:${server.port}`), null);
});
