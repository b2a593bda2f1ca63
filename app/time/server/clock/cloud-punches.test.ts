/*
 * Runs processCloudPunchQueue against a small HTTP server in this process that plays the cloud
 * service and keeps its state in `cloud`. Each step changes a link or queues punches, runs a pass,
 * and then compares what the service holds or what the company's punch list shows. Both tests
 * share one company, one employee and that state, so their order matters: the second works with
 * the link that the first leaves behind.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { test } from 'node:test';
import { releaseAfterTests } from '../../../../tools/testing/release.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { hire, photo, position } from '../../../../tools/testing/time-clock.ts';
import { processCloudPunchQueue } from './cloud-punches.ts';

/** The hosted pages, which check PINs and keep punches until they are fetched. */
const cloud = {
  isDown: false,
  links: new Map<string, any>(),
  ended: [] as string[],
  punches: [] as any[],
  answer(path: string, body: any): object {
    if (path.endsWith('/register-token')) {
      this.links.set(body.token, body);
      return { punch_url: `https://clock.example/p/${body.token}` };
    }
    if (path.endsWith('/revoke-token')) {
      this.links.delete(body.token);
      this.ended.push(body.reason);
    }
    // What isn't acknowledged stays and is offered again at the next pass, which is how the tests
    // see that a punch was left alone.
    if (path.endsWith('/acknowledge')) this.punches = this.punches.filter(({ id }) => !body.ids.includes(id));
    return { punches: this.punches };
  },
};
const service = createServer(async (request, response) => {
  // Only a POST has a body here; parsing the empty one of a GET would throw.
  const body = request.method === 'POST' ? await json(request) : {};
  const answer = cloud.isDown ? {} : cloud.answer(request.url!, body);
  response.writeHead(cloud.isDown ? 503 : 200).end(JSON.stringify(answer));
}).listen(0, '127.0.0.1');
releaseAfterTests(() => service.close());
// Port 0 lets the system choose a free port, which can be read only once the server listens.
await once(service, 'listening');

const books = await (await (await startTestServer()).register()).createCompany();
process.env.ADMIN_PANEL_URL = `http://127.0.0.1:${(service.address() as AddressInfo).port}`;
process.env.INSTALLATION_CREDENTIAL = 'credential-of-this-installation';

const ida = await hire(books, 'Ida', { employment_type: 'contractor' });
const link = `/api/employees/${ida}/time-clock-self-punch-link`;
const setPin = (pin: string) => books.post(`/api/employees/${ida}/time-clock-pin`, { pin });
/**
 * Turns the route's order round, so that the earliest punch comes first and at(-1) is the latest.
 * The manager's note is at index 3.
 */
const listed = async () =>
  (await books.get('/api/time-clock/punches')).body.punches
    .toReversed()
    .map((punch: any) => [punch.punch_in_at, punch.punch_out_at, punch.duration_minutes, punch.manager_note]);

test('a link is told to the cloud, and what that missed is told again', async () => {
  await setPin('1234');
  cloud.isDown = true;
  const offline = (await books.post(link)).body;
  assert.match(offline.cloud_warning, /^Cloud registration failed \(status 503\)\. The link won't work/);
  cloud.isDown = false;
  // The failed registration left the link not marked as current, so this pass registers it without
  // anybody asking.
  await processCloudPunchQueue();
  const former = cloud.links.get(offline.self_punch_token);
  assert.deepEqual([former.first_name, former.settings.require_photo], ['Ida', true]);
  // The hosted page checks PINs itself, so a new PIN has to reach it although the link stays the
  // same.
  await setPin('5678');
  await processCloudPunchQueue();
  assert.notEqual(cloud.links.get(offline.self_punch_token).pin_hash, former.pin_hash);
  const { self_punch_token: token, punch_url, cloud_registered } = (await books.post(link)).body;
  assert.deepEqual([punch_url, cloud_registered], [`https://clock.example/p/${token}`, true]);
  await processCloudPunchQueue();
  // The second link replaced the first, and the pass had the service drop the old token.
  assert.deepEqual([...cloud.links.keys()], [token]);
});

test('punches from the cloud keep their time and come once; what does not fit waits for the manager', async () => {
  const { self_punch_token: token } = (await books.get(link)).body;
  const punch = (id: string, kind: string, time: string) => ({
    id,
    token,
    kind,
    punched_at: `2026-03-02T${time}:00.000Z`,
    photo,
    ...position,
  });
  // The end comes before the start on purpose: booked in this order, the end would find no open
  // punch.
  const shift = [punch('b', 'out', '16:30'), punch('a', 'in', '08:00')];
  // 'c' clocks out with nothing open, and 'x' carries a token that was never given out.
  cloud.punches = [...shift, punch('c', 'out', '17:00'), { ...punch('x', 'in', '09:00'), token: 'f'.repeat(48) }];
  // Two passes at once must not book a punch twice.
  await Promise.all([processCloudPunchQueue(), processCloudPunchQueue()]);
  assert.deepEqual(
    cloud.punches.map(({ id }) => id),
    ['x'],
  );
  // From 08:00 to 16:30 is 8.5 hours, or 510 minutes. The lone end at 17:00 becomes a punch that
  // starts and ends at once, with 0 minutes and a note.
  const kept = [
    ['2026-03-02T08:00:00.000Z', '2026-03-02T16:30:00.000Z', 510, null],
    [
      '2026-03-02T17:00:00.000Z',
      '2026-03-02T17:00:00.000Z',
      0,
      'Clocked out without having clocked in. Please correct the times.',
    ],
  ];
  assert.deepEqual(await listed(), kept);
  // Its acknowledgement was lost.
  cloud.punches = shift;
  // The same ids come a second time and must add nothing.
  await processCloudPunchQueue();
  assert.deepEqual(await listed(), kept);

  await books.delete(`/api/employees/${ida}`);
  cloud.punches = [punch('d', 'in', '18:00')];
  await processCloudPunchQueue();
  // The link of somebody who has left is closed and not replaced, so syncLink revokes it with the
  // default reason.
  assert.deepEqual([cloud.links.size, cloud.ended.at(-1)], [0, 'desktop_revoke']);
  assert.match((await listed()).at(-1)[3], /no longer valid/);
  await books.delete(`/api/employees/${ida}/time-clock-pin`);
  cloud.punches = [punch('e', 'out', '19:00')];
  await processCloudPunchQueue();
  // The two kept punches, 'd' and 'e' make four: even with the PIN gone, a punch made through the
  // old link isn't lost.
  assert.equal((await listed()).length, 4);
});
