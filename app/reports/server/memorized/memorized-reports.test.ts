/*
 * Runs memorized reports and folders over HTTP with three members of one company: ada who made it,
 * a bookkeeper and a viewer. Both tests share one server, and the second builds on rows of the
 * first: ada's own "Month" has to stand at the top already when the folder is deleted. So the
 * order of the tests matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTestServer } from '../../../../tools/testing/server.ts';
import type { CompanySession } from '../../../../tools/testing/session.ts';

const server = await startTestServer();
const ada = await (await server.register()).createCompany();
const bob = await ada.addMember('bookkeeper');
const viewer = await ada.addMember('viewer');

const base = '/api/memorized-reports';
/**
 * Through more a test adds fields or replaces the valid ones, such as config.
 */
const memorize = (session: CompanySession, name: string, more = {}) =>
  session.post(base, { name, report_type: 'standard:balance_sheet', config: { date_preset: 'last_month' }, ...more });
const namesOf = async (session: CompanySession) =>
  (await session.get(base)).body.reports.map((report: { name: string }) => report.name);

test('everybody has reports of their own and sees the shared ones', async () => {
  const { status, body: own } = await memorize(ada, ' Month ');
  assert.deepEqual([status, own.name, own.is_shared, own.config], [201, 'Month', false, { date_preset: 'last_month' }]);
  // Ada's "Month" is invisible to bob, so a 409 here would give it away.
  assert.equal((await memorize(bob, 'Month')).status, 201, 'No refusal tells of a colleague’s own report');
  assert.equal((await memorize(ada, 'Month')).status, 409);
  const shared = (await memorize(ada, 'Everyone', { share: true })).body;
  assert.deepEqual(await namesOf(bob), ['Everyone', 'Month']);
  assert.deepEqual(await namesOf(viewer), ['Everyone']);
  // Reading, touching, changing and deleting must all answer 404, not 403, since a 403 would admit
  // that the report exists.
  for (const answer of [
    await bob.get(`${base}/${own.id}`),
    await bob.post(`${base}/${own.id}/touch`),
    await bob.patch(`${base}/${own.id}`, { name: 'Mine' }),
    await bob.delete(`${base}/${own.id}`),
  ])
    assert.equal(answer.status, 404);

  assert.equal((await viewer.post(`${base}/${shared.id}/touch`)).status, 200);
  assert.equal((await viewer.patch(`${base}/${shared.id}`, { name: 'Changed' })).status, 403);
  assert.equal((await memorize(viewer, 'Shared', { share: true })).status, 403);
  assert.equal((await memorize(viewer, 'My own')).status, 201);
  // Unsharing makes the report bob's, though ada created it. The blank name is trimmed to nothing
  // and leaves "Everyone" as it was.
  const taken = await bob.patch(`${base}/${shared.id}`, { share: false, name: ' ', description: 'Bob’s' });
  assert.deepEqual([taken.body.user_id, taken.body.name, taken.body.description], [bob.userId, 'Everyone', 'Bob’s']);
  assert.deepEqual(await namesOf(viewer), ['My own']);
});

test('reports outlive their folder, and go only where their readers follow', async () => {
  const folder = async (session: CompanySession, name: string, share = false) =>
    (await session.post(`${base}/folders`, { name, share })).body.id as number;
  const [own, shared] = [await folder(ada, 'Mine'), await folder(ada, 'Board', true)];
  // The first three break a rule on folders, the last one replaces the valid config with an array.
  const refusals: [CompanySession, object, string][] = [
    [ada, { folder_id: own, share: true }, 'Shared reports can only go in shared folders'],
    [bob, { folder_id: own }, 'Folder belongs to a different user'],
    [bob, { folder_id: 99999 }, 'folder_id not found'],
    [bob, { config: [] }, 'config (object) is required'],
  ];
  for (const [session, more, sentence] of refusals)
    assert.equal((await memorize(session, 'Refused', more)).body.error, sentence);
  assert.equal((await ada.post(`${base}/folders`, { name: 'Mine' })).status, 409);

  const kept = (await memorize(ada, 'Month', { folder_id: shared })).body;
  await memorize(ada, 'Quarter', { folder_id: shared, share: true });
  // The folder becomes ada's own while the shared "Quarter" still lies in it, so bob has to see
  // that report at the top.
  await ada.patch(`${base}/folders/${shared}`, { share: false });
  const seen = (await bob.get(base)).body;
  assert.deepEqual(
    seen.reports.filter((report: { name: string }) => report.name === 'Quarter').map((report: any) => report.folder_id),
    [null],
  );
  // Ada's own "Month" moves from the folder to the top, where her first "Month" stands, and so
  // becomes "Month (2)".
  assert.equal((await ada.delete(`${base}/folders/${shared}`)).status, 200);
  const { name, folder_id } = (await ada.get(`${base}/${kept.id}`)).body;
  assert.deepEqual([name, folder_id], ['Month (2)', null], 'The other one of that name stands there already');
});
