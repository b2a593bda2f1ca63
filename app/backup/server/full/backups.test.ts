/*
 * Runs the backup routes against a real test server with folders of its own, and checks where
 * backups land, which ones are cleaned up, how health is reported and who may ask. The tests share
 * one server, one owner and one usual folder, so they build on each other: settings, files and the
 * owner's age left behind by one are seen by the next. Most steps go through HTTP, while cleanup,
 * the nightly job and the recording of outcomes are called directly. Files with made-up content
 * stand in where only name and age count.
 */
import assert from 'node:assert/strict';
import { existsSync, readdirSync, rmdirSync, rmSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { test } from 'node:test';
import { makeTestFolder } from '../../../../tools/testing/folder.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { cleanupOldBackups } from './backup-files.ts';
import { notifyBackupFailure, recordBackupOutcome } from './outcomes.ts';
import { backupJob, lastBackupTime } from './schedule.ts';

const usual = makeTestFolder();
// Both folders are set before the server starts, so that no backup or log of a test lands in the
// real ones.
Object.assign(process.env, { BACKUP_FOLDER: usual, LOG_FOLDER: makeTestFolder() });
const server = await startTestServer();
/**
 * The first to register is given the administrator's access that the backup routes ask for; a
 * later test registers a second user who lacks it.
 */
const owner = await server.register();
const dayMs = 24 * 60 * 60 * 1000;

const health = async () => (await owner.get('/api/backups/health')).body;
/**
 * Each save replaces all three folders, so `save({})` clears them and goes back to the usual one.
 */
const save = (body: object) => owner.post('/api/backup-settings', body);

/**
 * The content is no real backup, so such a file serves for listing and cleaning up but not for
 * restoring. A negative `daysAgo` puts its time in the future.
 */
function plant(folder: string, name: string, daysAgo = 0): string {
  const path = join(folder, name);
  writeFileSync(path, 'backup');
  const time = new Date(Date.now() - daysAgo * dayMs);
  utimesSync(path, time, time);
  return path;
}

test('backups go to the chosen folder and to the second one, or to the usual one where that fails', async () => {
  assert.deepEqual([(await health()).severity, (await health()).newest_backup_at], ['error', null]);
  const [first, second] = [makeTestFolder(), makeTestFolder()];
  // The spaces around the first folder have to be trimmed, which the effective folder shows
  // further down.
  const folders = { full_backup_dir: ` ${first} `, full_backup_dir_secondary: second };
  assert.match(
    (await save({ ...folders, company_backup_dir: 'docs' })).body.error,
    /^Company backup folder: Please enter/,
  );
  // No primary folder is chosen yet, so the second is compared with the usual one. The link has
  // another path but leads to the same place and must be refused as well.
  const otherName = join(makeTestFolder(), 'link');
  symlinkSync(usual, otherName);
  for (const same of [usual, otherName])
    assert.equal((await save({ full_backup_dir_secondary: same })).status, 400, same);
  assert.equal((await save(folders)).body.effective_full_backup_dir, first);

  // Two requests at the same moment ask for names before either holds the lock in createBackupIn,
  // so this shows that neither overwrites the other.
  const made = await Promise.all([1, 2].map(() => owner.post('/api/backups/create', {})));
  const names = made.map(({ body }) => basename(body.backup.path));
  assert.equal(new Set(names).size, 2);
  for (const name of names)
    for (const folder of [first, second]) assert.ok(existsSync(join(folder, `${name}.meta.json`)));
  assert.deepEqual(readdirSync(first).sort(), readdirSync(second).sort());
  // Four files but two backups: a copy in the second folder isn't counted again.
  assert.deepEqual([(await health()).severity, (await owner.get('/api/backups')).body.count], ['ok', 2]);
  // The first disk is lost: the copy is as good.
  const validate = (backupPath: string) => owner.post('/api/backups/validate', { backupPath });
  assert.equal((await validate(join(second, names[0]!))).body.validation.valid, true);
  // With its first file gone, this backup is listed from the second folder, while the other is
  // still listed from the primary one.
  rmSync(join(first, names[0]!));
  const locations = (await owner.get('/api/backups')).body.backups.map((each: { location: string }) => each.location);
  assert.deepEqual(locations.sort(), ['primary', 'secondary']);
  // Deleting by name also removes the copy in the second folder.
  assert.equal((await owner.delete(`/api/backups/${names[1]}`)).status, 200);
  assert.equal(existsSync(join(second, names[1]!)), false);
  assert.equal((await validate('/etc/passwd')).status, 404);

  // The disk of the second folder is away: the copy doesn't go where its folder would be.
  const away = join(second, 'disk', 'books');
  // Saving creates the folder, and rmdirSync then takes away just its last part, as if a disk had
  // been unmounted.
  assert.equal((await save({ full_backup_dir_secondary: away })).status, 200);
  rmdirSync(away);
  await owner.post('/api/backups/create', {});
  // The failure is reported with the chosen folder, and the folder hasn't been made anew, which
  // would have put the copy on the wrong disk.
  assert.deepEqual([(await health()).mirror_failure.dir, existsSync(away)], [away, false]);
  await save(folders);

  // Nothing can be created below a plain file, so this folder fails on any system. It is written
  // straight into the table because the route would refuse it.
  const blocked = join(plant(makeTestFolder(), 'file'), 'folder');
  await query("UPDATE system_settings SET value = $1 WHERE key IN ('backup_dir_full', 'backup_dir_full_secondary')", [
    blocked,
  ]);
  const { body } = await owner.post('/api/backups/create', {});
  assert.deepEqual([body.used_fallback_dir, body.requested_dir], [true, blocked]);
  const { severity, degraded, mirror_failure } = await health();
  // The backup itself succeeded in the usual folder, so a degraded backup and a missing copy
  // together make a warning and not an error.
  assert.deepEqual([severity, degraded.dir, mirror_failure.dir], ['warning', usual, blocked]);
  await save({});
  // The encoded slashes keep this a single route parameter, and only the name at its end counts,
  // so the backup in the usual folder is the one deleted.
  const removed = await owner.delete(`/api/backups/${encodeURIComponent(`../../${basename(body.backup.path)}`)}`);
  assert.equal(removed.status, 200);
  assert.equal((await owner.delete('/api/backups/other')).status, 404);
});

test('old backups go, those before an update, the last ones and those of another computer stay', async () => {
  // Cleaning up compares backups with the age of the installation, which this moves by changing
  // all users at once.
  const ageOfInstallation = (days: number) =>
    query('UPDATE users SET created_at = now() - make_interval(days => $1)', [days]);
  const left = () => readdirSync(usual).filter((name) => name.startsWith('corvanta_') && !name.endsWith('.meta.json'));
  // The backups of the test before would otherwise count among the last ones that are kept.
  for (const name of left()) rmSync(join(usual, name));
  const names = [
    'corvanta_daily_a.backup.gz',
    'corvanta_manual_b.json.gz.enc',
    'corvanta_pre_update_v1_c.backup',
    'mine.backup',
  ];
  for (const name of names) plant(usual, name, 31);
  await ageOfInstallation(40);
  await cleanupOldBackups();
  // All three are 31 days old and the installation is 40, yet they stay, because no newer ones
  // exist.
  assert.equal(left().length, 3);
  const later = [27, 28, 29].map((daysAgo) => basename(plant(usual, `corvanta_daily_${daysAgo}.backup`, daysAgo)));
  await ageOfInstallation(0);
  await cleanupOldBackups();
  assert.equal(left().length, 6, 'They are older than this installation');
  await ageOfInstallation(40);
  await cleanupOldBackups();
  await ageOfInstallation(0);
  // Now the three newer ones are the last, so the old daily and manual backups go, while the one
  // before an update stays at the same age.
  assert.deepEqual(left().sort(), [...later, 'corvanta_pre_update_v1_c.backup']);
  assert.ok(existsSync(join(usual, 'mine.backup')));
});

test('backups that were copied from another computer are listed by when they were made', async () => {
  // The files are all written now, so only their names tell these times. They are out of order on
  // purpose, to show that the newest comes first whatever its kind.
  const made = ['2026-03-02T10-00-00', '2026-03-05T02-00-00', '2026-03-04T02-00-00'];
  const names = ['pre_update_v1.0.0', 'daily', 'daily'].map((kind, index) =>
    basename(plant(usual, `corvanta_${kind}_${made[index]}.backup.gz`)),
  );
  const { backups } = (await owner.get('/api/backups')).body;
  const listed = backups.filter(({ filename }: { filename: string }) => names.includes(filename));
  assert.deepEqual(
    listed.map(({ created }: { created: string }) => created),
    ['2026-03-05T02:00:00.000Z', '2026-03-04T02:00:00.000Z', '2026-03-02T10:00:00.000Z'],
  );
});

test('a night that the computer slept through is made up for, once', async (t) => {
  // Backups are due at two in the morning, local time: at 1:59 the last due moment is the day
  // before, at 2:00 it is that very minute.
  assert.deepEqual(lastBackupTime(new Date(2027, 0, 5, 1, 59)), new Date(2027, 0, 4, 2));
  assert.deepEqual(lastBackupTime(new Date(2027, 0, 5, 2, 0)), new Date(2027, 0, 5, 2));
  process.env.NIGHTLY_BACKUPS = 'on';
  const count = async () => (await owner.get('/api/backups')).body.count;
  // Its clock was wrong for a while, and so were the moments of what it saved.
  plant(usual, 'corvanta_daily_2040.backup', -5000);
  // The planted file lies years ahead. If the job went by it, no backup would seem due and the
  // count below wouldn't rise.
  const before = await count();
  // At two in the morning another one would be due in between.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  // The first run makes up for the missed night and the second finds it done, so the count rises
  // by one.
  await backupJob.run();
  await backupJob.run();
  t.mock.timers.reset();
  assert.equal(await count(), before + 1);
  const { log } = (await owner.get('/api/backups/log?lines=3')).body;
  assert.match(log, /\[SUCCESS\] Daily backup completed successfully: .*\n.*Backup size: \d+\.\d\d MB\n$/);

  await recordBackupOutcome({ ok: false, context: 'manual backup', dir: usual, error: 'The disk is full' });
  // A recorded failure gives an error although a fresh backup was made just before.
  assert.deepEqual([(await health()).severity, (await health()).last_failure.error], ['error', 'The disk is full']);
  await notifyBackupFailure('manual backup', 'nobody is told unless the installation reports');
});

test('the desktop program needs no sign-in, and nobody else passes for it', async () => {
  // Plain fetch is used and not the owner's client, so no sign-in goes along.
  const ask = async (headers: Record<string, string>) => {
    const options = {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', ...headers },
      body: '{"version":"../2"}',
    };
    return fetch(`${server.url}/api/internal/pre-update-backup`, options);
  };
  assert.equal((await ask({ 'X-Forwarded-For': '203.0.113.7' })).status, 403);
  const answer = await ask({});
  // The version '../2' doesn't pass readVersion, so the name has to carry another one that begins
  // with a digit. The second form is for computers without PostgreSQL's own tools.
  assert.match(
    ((await answer.json()) as { filename: string }).filename,
    /^corvanta_pre_update_v\d[^/]*\.backup\.gz$|\.json\.gz$/,
  );
  const other = await server.register();
  assert.equal((await other.post('/api/backups/create', {})).body.permissionDenied, true);
});

test('whoever has worked for a week is reminded of another folder, until they have heard', async () => {
  const reminder = async () => (await owner.get('/api/backup-reminder')).body.show;
  assert.equal(await reminder(), false);
  // Eight days is past the limit of seven; at the start of the test the owner's age is still that
  // of a new user.
  await query("UPDATE users SET created_at = now() - interval '8 days' WHERE id = $1", [owner.userId]);
  assert.equal(await reminder(), true);
  await query('UPDATE user_app_settings SET backup_reminder_dismissed = true WHERE user_id = $1', [owner.userId]);
  assert.equal(await reminder(), false);
});

test('a database whose role may do everything stays closed to other computers', async () => {
  const { body: info } = await owner.get('/api/admin/network-info');
  // The key itself must be absent, so even an empty password would fail here.
  assert.deepEqual([info.networkEnabled, info.port > 0, 'password' in info], [false, true, false]);
  const { body } = await owner.post('/api/admin/enable-network-access');
  assert.deepEqual([body.success, body.details.serviceRestart.success], [false, false]);
});
