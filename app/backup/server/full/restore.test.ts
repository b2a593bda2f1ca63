/*
 * Takes backups and restores them through a running test server and its real database, once in
 * each form that this machine can make, and compares the companies' data, the schema and people's
 * access before and after. The tests share one server, one owner and one database and run in the
 * order they stand, so data that one leaves behind is there for the next. The form is chosen by an
 * environment variable, which each test has to set through `use` before its first backup.
 */
import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { after, test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { readCompanyData } from '../../../../tools/testing/company-data.ts';
import { makeTestFolder } from '../../../../tools/testing/folder.ts';
import { plantNeighbour } from '../../../../tools/testing/neighbour.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query } from '../../../frame/server/database.ts';
import { decrypt, encrypt, exportEncryptionKey, renewEncryptionKey } from '../../../frame/server/encryption.ts';
import { registeredSchema, runMigrations } from '../../../frame/server/schema.ts';
import { findPostgresTools } from './postgres-tools.ts';

process.env.BACKUP_FOLDER = makeTestFolder();
const server = await startTestServer();
const owner = await server.register();
/**
 * Asked before `use` first changes POSTGRES_TOOLS, so it tells what this machine really has.
 * Without the tools only the JSON form is tested.
 */
const hasTools = (await findPostgresTools()) !== null;
const forms = [...(hasTools ? ['pg_dump'] : []), 'JSON'];
await query("INSERT INTO users (id, username, email, password_hash) VALUES (700, 'n', 'n@example.com', '')");
await plantNeighbour(700);
await query('UPDATE invoices SET amount_paid = 0'); // lets the table work out its balances
await runMigrations(registeredSchema());
after(() => {
  delete process.env.POSTGRES_TOOLS;
});

/**
 * A new folder without the tools makes the search for them come back empty, and backup and restore
 * then take the JSON way. The setting holds for the whole process until the next call.
 */
function use(form: string): void {
  if (form === 'JSON') process.env.POSTGRES_TOOLS = makeTestFolder();
  else delete process.env.POSTGRES_TOOLS;
}

/**
 * Answers constraints, indexes, triggers and views as sorted lines of text, so that two states of
 * the schema can be compared with one `deepEqual`. NOT VALID is left out as well, so a foreign key
 * that came back without a check of the old rows counts as the same. For example, CHECK ((kind =
 * 'a'::text)) becomes CHECK kind = 'a'.
 */
async function describeSchema(): Promise<unknown> {
  const { rows } = await query(
    `SELECT conrelid::regclass::text AS owner, pg_get_constraintdef(oid) AS definition FROM pg_constraint
     WHERE connamespace = 'public'::regnamespace
     UNION ALL SELECT tablename, indexdef FROM pg_indexes WHERE schemaname = 'public'
     UNION ALL SELECT tgrelid::regclass::text, pg_get_triggerdef(oid) FROM pg_trigger WHERE NOT tgisinternal
     UNION ALL SELECT viewname, definition FROM pg_views WHERE schemaname = 'public' ORDER BY 1, 2`,
  );
  // A dump writes the same conditions with other casts and brackets.
  const plain = (definition: string) => definition.replaceAll(/ NOT VALID|::(text|character varying)|\[\]|[()]/g, '');
  // The query ordered the full definitions. Other brackets or casts can order two lines of one
  // owner differently, so the shortened lines are sorted again.
  return rows.map(({ owner, definition }) => `${owner}: ${plain(definition)}`).sort();
}

const create = async (options = {}) => {
  const { status, body } = await owner.post('/api/backups/create', options);
  assert.equal(status, 200, JSON.stringify(body));
  return body;
};
/**
 * Leaves the status to the caller, since several tests expect a refusal.
 */
const restore = (backupPath: string, options = {}) => owner.post('/api/backups/restore', { backupPath, ...options });

test('a server that was cut off while others restored goes on with the restored key', async () => {
  const { key } = exportEncryptionKey();
  // 64 hexadecimal digits, the only form in which `settleFieldKey` accepts a key. Written straight
  // into the table, so this process still holds the former one.
  await query("UPDATE app_secrets SET secret_value = repeat('cd', 32) WHERE secret_name = 'payroll_encryption_key'");
  // As a restore does, it gives the table another file.
  await query('VACUUM FULL companies');
  // Cuts the connections whose last statement asked for the table's file number. This statement
  // contains the same words, so it has to leave out its own connection.
  await query(
    `SELECT pg_terminate_backend(pid) FROM pg_stat_activity
     WHERE datname = current_database() AND query LIKE '%pg_relation_filenode%' AND pid <> pg_backend_pid()`,
  );
  // The new key arrives some time after the cut, so this asks again every 50 ms.
  while (exportEncryptionKey().key === key) await delay(50);
  assert.equal(exportEncryptionKey().key, 'cd'.repeat(32));
});

for (const form of forms) {
  test(`everything comes back as it was, and keys and people stay as they are now (${form})`, async () => {
    use(form);
    const books = await owner.createCompany();
    const { accounts } = await openBooks(books.companyId);
    const post = (amount: number) =>
      books.post('/api/transactions', {
        date: '2026-11-02',
        description: 'Rent',
        entries: [
          { accountId: accounts.Rent, debit: amount, credit: 0 },
          { accountId: accounts.Checking, debit: 0, credit: amount },
        ],
      });
    // Keys, kiosks and punch links are all open when the backup is made. Otherwise the check that
    // none of them opens again would prove nothing.
    await query('UPDATE api_keys SET revoked_at = NULL');
    await query('UPDATE time_clock_kiosk_devices SET is_active = TRUE');
    await query("UPDATE time_clock_pins SET self_punch_digest = 'former link'");
    assert.ok((await post(100)).status < 300);
    await query("CREATE TABLE notes_of_somebody AS SELECT 'no table of ours' AS note");
    const [before, schema] = [await readCompanyData(), await describeSchema()];
    const { backup, used_json_fallback: isJson } = await create({ password: 'snow and ice' });
    assert.equal(isJson, form === 'JSON');
    assert.equal(readFileSync(backup.path).includes('time_clock_kiosk_devices'), false);
    // As after somebody has carried only the backup itself to another disk.
    rmSync(`${backup.path}.meta.json`);

    const colleague = await books.addMember('viewer');
    const later = await owner.createCompany('Later');
    await post(7);
    await query('UPDATE api_keys SET revoked_at = now()');
    await query('UPDATE time_clock_kiosk_devices SET is_active = FALSE');
    // The row has a link both in the backup and now, but not the same one. Comparing ids alone
    // would bring the former link back to life.
    await query("UPDATE time_clock_pins SET self_punch_digest = 'new link'");
    const wrong = await restore(backup.path, { password: 'other' });
    assert.deepEqual([wrong.status, wrong.body.needsPassword], [400, true]);
    let isOver = false;
    // Not awaited, so that postings can go on during the restore. `finally` ends the loop below
    // after a failure, too.
    const restoring = restore(backup.path, { password: 'snow and ice' }).finally(() => {
      isOver = true;
    });
    let postedMeanwhile = 0;
    // Counts the postings that got through until one is refused or the restore is over. They have
    // to be in the safety backup, which is made only once others are kept out.
    while (!isOver && (await post(1)).status < 300) postedMeanwhile += 1;
    const { status, body } = await restoring;
    assert.equal(status, 200, JSON.stringify(body));
    assert.ok(existsSync(body.safety_backup));
    assert.deepEqual([body.unknown_users, body.unknown_tables], [[], []]);

    const restored = await readCompanyData();
    const { rows: open } = await query(
      `SELECT 'key' AS kind FROM api_keys WHERE revoked_at IS NULL
       UNION ALL SELECT 'kiosk' FROM time_clock_kiosk_devices WHERE is_active
       UNION ALL SELECT 'punch link' FROM time_clock_pins WHERE self_punch_digest IS NOT NULL`,
    );
    assert.deepEqual(open, []);
    // These three tables rightly differ now, since what was open has been ended. They are emptied
    // on both sides of the comparison, and only their row counts are checked.
    const opening = { api_keys: [], time_clock_kiosk_devices: [], time_clock_pins: [] };
    for (const table of [...Object.keys(opening), 'accounting_audit_log', 'user_app_settings'])
      assert.equal(restored[table]!.length, before[table]!.length);
    assert.deepEqual({ ...restored, ...opening }, { ...before, ...opening });
    assert.deepEqual(await describeSchema(), schema);
    // Only the 100 from before the backup is left; the 7 and the postings of 1 are gone. Debits
    // count as positive, credits as negative.
    assert.deepEqual(await readBalances(books.companyId), { Checking: -100, Rent: 100 });
    assert.equal((await query('SELECT FROM notes_of_somebody')).rowCount, 1);
    assert.equal((await colleague.get('/api/accounts')).status, 200);

    // The next company isn't the one that vanished, and that one comes back with its people.
    const next = await owner.createCompany('Next');
    // Memberships of a vanished company are kept. If its id were given out again, they would open
    // the new company to the wrong people.
    assert.ok(next.companyId > later.companyId);
    assert.equal((await restore(body.safety_backup, { createSafetyBackup: false })).status, 200);
    assert.equal((await later.get('/api/accounts')).status, 200);
    // 100 from before the backup, 7 after it and 1 for each posting during the restore: with three
    // of those, 110.
    const all = 107 + postedMeanwhile;
    assert.deepEqual(await readBalances(books.companyId), { Checking: -all, Rent: all });
    assert.equal((await next.get('/api/accounts')).status, 403);
    // The next form creates the same table again.
    await query('DROP TABLE notes_of_somebody');
  });

  test(`on another computer, ids of strangers open nothing and the old key reads what it wrote (${form})`, async () => {
    use(form);
    const stranger = await server.register();
    const books = await stranger.createCompany();
    const secretText = encrypt('smtp secret');
    await query('UPDATE companies SET smtp_password = $2 WHERE id = $1', [books.companyId, secretText]);
    await query("INSERT INTO memorized_report_folders (company_id, user_id, name) VALUES ($1, $2, 'Mine')", [
      books.companyId,
      stranger.userId,
    ]);
    await query("INSERT INTO consolidation_groups (name, owner_user_id, parent_company_id) VALUES ('Bread', $1, $2)", [
      stranger.userId,
      books.companyId,
    ]);
    // It is in the backup but deleted here before the restore, so it comes back and must be open
    // to the administrator.
    const absent = await owner.createCompany();
    const { backup } = await create();
    await query('DELETE FROM companies WHERE id = $1', [absent.companyId]);
    // As if both had been registered here by others, in an installation that made its own key.
    await query("UPDATE users SET created_at = created_at - interval '1 day' WHERE id = $1", [stranger.userId]);
    // A restore recognizes people and companies by id and moment of creation together. A day's
    // difference makes both somebody else, though the ids are equal.
    await query("UPDATE companies SET created_at = created_at - interval '1 day' WHERE id = $1", [books.companyId]);
    await query("UPDATE app_secrets SET secret_value = repeat('ab', 32) WHERE secret_name = 'payroll_encryption_key'");
    // Read before `renewEncryptionKey`, so this is still the key under which the backup was made.
    const { key } = exportEncryptionKey();
    const other = Buffer.from('ab'.repeat(32), 'hex');
    await query('DELETE FROM installation_config');
    await query('INSERT INTO installation_config (installation_credential) VALUES ($1)', [
      encrypt('credential', other),
    ]);
    // From here on the process uses the other key, under which the credential above was written.
    // The restore has to decrypt it with that one and write it anew under the backup's.
    await renewEncryptionKey(query);

    const { status, body } = await restore(backup.path);
    assert.equal(status, 200, JSON.stringify(body));
    assert.deepEqual(body.unknown_users, [stranger.username]);
    assert.equal(exportEncryptionKey().key, key);
    const { rows: kept } = await query('SELECT installation_credential FROM installation_config');
    assert.equal(decrypt(kept[0].installation_credential), 'credential');
    const { rows } = await query('SELECT created_by, smtp_password FROM companies WHERE id = $1', [books.companyId]);
    // A column that tells the maker goes to the restoring administrator. The password's text is
    // unchanged, because its key came along with the backup.
    assert.deepEqual(rows, [{ created_by: owner.userId, smtp_password: secretText }]);
    const groups = await query('SELECT owner_user_id FROM consolidation_groups WHERE parent_company_id = $1', [
      books.companyId,
    ]);
    assert.deepEqual(groups.rows, [{ owner_user_id: owner.userId }]);
    // What is private to a stranger is deleted, not handed over like the group above.
    assert.equal(
      (await query('SELECT FROM memorized_report_folders WHERE company_id = $1', [books.companyId])).rowCount,
      0,
    );
    assert.equal((await books.get('/api/accounts')).status, 403);
    for (const { companyId } of [books, absent])
      assert.equal((await owner.inCompany(companyId).get('/api/accounts')).status, 200);
    assert.equal((await query('SELECT FROM backup_origin')).rowCount, 0);
  });

  test(`a damaged backup changes nothing, and no part of one counts (${form})`, async () => {
    use(form);
    // In a compressed file unpacking would already refuse every cut, and the restore itself would
    // never meet one.
    const { backup } = await create({ compress: false });
    const before = await readCompanyData();
    const whole = readFileSync(backup.path);
    for (const share of [0.02, 0.5, 0.97, 0.9999]) {
      truncateSync(backup.path, Math.floor(whole.length * share));
      const { status, body } = await restore(backup.path, { createSafetyBackup: false });
      assert.ok(status >= 400, `${share}: ${JSON.stringify(body)}`);
      assert.deepEqual(await readCompanyData(), before);
      // Without this the next, larger share would lengthen the short file with zero bytes instead
      // of cutting the whole one.
      writeFileSync(backup.path, whole);
    }
    const names = readdirSync(dirname(backup.path));
    assert.deepEqual(
      names.filter((name) => name.endsWith('.partial')),
      [],
    );
    // Complete and named like a backup, so only its place can be the reason for the 404.
    const outside = join(makeTestFolder(), 'corvanta_manual_x.backup');
    writeFileSync(outside, whole);
    assert.equal((await restore(outside)).status, 404);
  });
}
