/*
 * Plays sign-up forms through from end to end: forms are made over HTTP, strangers register at an
 * imitation of the online service, and the poller or a sync brings the answers in. The tests share
 * that service, one server and one owner, and several share the company "school", so what one
 * leaves behind counts for the next. Answers pushed to "planned" make the service fail at a chosen
 * path. Passes of the poller are called directly, so nothing waits for a timer.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startFormsCloud } from '../../../../tools/testing/forms-cloud.ts';
import { readPdf } from '../../../../tools/testing/pdf.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import type { CompanySession } from '../../../../tools/testing/session.ts';
import { query } from '../../../frame/server/database.ts';
import { readAnswers } from './collection.ts';
import { processRegistrationPortals } from './poller.ts';
import { drawPortalCode } from './qr-code.ts';

const online = await startFormsCloud();
const server = await startTestServer();
const owner = await server.register();
const school = await owner.createCompany();

/**
 * A bare key is enough: label and type come from the catalogue, and a field is optional unless it
 * says otherwise.
 */
const names = [{ key: 'first_name' }, { key: 'last_name', required: true }];

/**
 * The given values are spread last, so a test can replace the name and the fields as well as add
 * settings.
 */
async function openForm(books: CompanySession, form: object = {}) {
  const { body } = await books.post('/api/registration-portals', { name: 'Lessons', fields: names, ...form });
  return body.portal as { id: number; share_url: string; share_token: string; updated_at: string; fields: object[] };
}

/**
 * The newest registration comes first, which the tests rely on when they take the list apart.
 */
const waiting = async (books: CompanySession, status = 'pending') =>
  (await books.get(`/api/registration-submissions?status=${status}`)).body.submissions as any[];

test('three siblings register on a form with a field of its own', async () => {
  const { body: size } = await school.post('/api/custom-fields/definitions', {
    entityType: 'customer',
    fieldName: 'Shoe size',
    fieldType: 'dropdown',
    fieldOptions: ['30', '31'],
  });
  // A company's own field is addressed by cf_ and the id of its definition.
  const shoes = `cf_${size.id}`;
  await school.post('/api/customers', { customer_name: 'Ana Reyes', phone: '555 0100' });
  const form = await openForm(school, {
    name: 'Summer Dance 2027!',
    fields: [
      ...names,
      { key: 'email' },
      { key: 'phone' },
      { key: shoes, required: true, label: 'Shoes' },
      { key: 'cf_9999' },
    ],
  });
  // Creating the form has already published it, so the copy is there without a pass. Of the six
  // fields asked for, five arrive: cf_9999 doesn't exist and is dropped without an error.
  const shown = online.forms.get(form.share_token)!;
  assert.deepEqual(
    shown.fields.map(({ key, label, type, required, options }: any) => [key, label, type, required, options]),
    [
      ['first_name', 'First name', 'text', false, undefined],
      ['last_name', 'Last name', 'text', true, undefined],
      ['email', 'Email', 'email', false, undefined],
      ['phone', 'Phone', 'tel', false, undefined],
      [shoes, 'Shoes', 'select', true, ['30', '31']],
    ],
  );
  // The format is given in capitals on purpose, as drawPortalCode has to accept it in either case.
  const poster = await drawPortalCode(school.companyId, form.id, 'PDF');
  assert.equal(poster.name, 'Summer-Dance-2027-qr.pdf');
  assert.match((await readPdf(poster.content))[0]!, /Summer Dance 2027![\s\S]*Scan with your phone camera to register/);

  // is_admin isn't a field of the form. The service passes it on, and the stored answers must not
  // contain it.
  for (const first_name of ['Ana', 'Ben', 'Eva'])
    online.register(form.share_url, {
      first_name,
      last_name: 'Reyes',
      email: 'reyes@example.org',
      phone: '555 0199',
      [shoes]: '30',
      is_admin: 'yes',
    });
  // 99 hours must come back as 12 at most. The extra minute leaves room for a database clock that
  // runs ahead.
  const live = await school.post(`/api/registration-portals/${form.id}/live`, { on: true, hours: 99 });
  assert.ok(Date.parse(live.body.live_until) <= Date.now() + 12 * 3_600_000 + 60_000);
  await school.post('/api/registration-portals/sync');
  // Ana registered first and so comes last. She alone matches, because a customer of her name was
  // made above.
  const [eva, ben, ana] = await waiting(school);
  assert.deepEqual(
    [eva, ben, ana].map((each) => [each.display_name, each.matches.length]),
    [
      ['Eva Reyes', 0],
      ['Ben Reyes', 0],
      ['Ana Reyes', 1],
    ],
  );
  assert.equal(ana.answers.is_admin, undefined);

  const approve = (id: number, body = {}) => school.post(`/api/registration-submissions/${id}/approve`, body);
  // An id that can't be read is refused and must not fall back to making a new customer. Ana stays
  // pending and is merged further down.
  assert.equal((await approve(ana.id, { merge_into_customer_id: 'abc' })).status, 400);
  // Two people approve at the same moment.
  const answers = await Promise.all([approve(eva.id), approve(eva.id)]);
  // Either call may win, hence the sorting: one succeeds, and the other finds the registration
  // already handled.
  assert.deepEqual(answers.map((answer) => answer.status).sort(), [200, 400]);
  assert.equal((await approve(ben.id)).body.customer_name, 'Ben Reyes');
  const merged = await approve(ana.id, { merge_into_customer_id: ana.matches[0].id });
  assert.deepEqual([merged.body.status, merged.body.customer_id], ['merged', ana.matches[0].id]);
  // One row for each customer, with the shoe size beside it, shows both that Eva was made just
  // once and what merging did.
  const { rows } = await query(
    `SELECT customer_name, email, phone, field_value FROM customers
     LEFT JOIN custom_field_values ON entity_id = customers.id AND definition_id = $2
     WHERE customers.company_id = $1 ORDER BY customer_name`,
    [school.companyId, size.id],
  );
  const email = 'reyes@example.org';
  // Merging fills gaps and overwrites nothing: Ana keeps phone 555 0100, while the email and the
  // shoe size she lacked come from the registration.
  assert.deepEqual(rows, [
    { customer_name: 'Ana Reyes', email, phone: '555 0100', field_value: '30' },
    { customer_name: 'Ben Reyes', email, phone: '555 0199', field_value: '30' },
    { customer_name: 'Eva Reyes', email, phone: '555 0199', field_value: '30' },
  ]);
});

test('what the online service missed is told later, and old links end', async () => {
  // The first publication is answered with a 500. The form is saved regardless, and the service's
  // message reaches the caller.
  online.cloud.planned.push({ path: 'sync/portals', status: 500, body: { error: 'Busy' } });
  const { body } = await school.post('/api/registration-portals', {
    name: 'Winter',
    fields: [{ key: 'contact_name' }],
  });
  assert.deepEqual([body.published, body.publish_error], [false, 'Busy']);
  // Not forced: the mark left by the failed publication is enough for this pass to send the form
  // again.
  await processRegistrationPortals();
  assert.equal(online.forms.get(body.portal.share_token)?.name, 'Winter');

  // Registered before the link changes and not collected yet, so rotate-token has to fetch it
  // first.
  online.register(body.portal.share_url, { contact_name: 'Before the new link' });
  const path = `/api/registration-portals/${body.portal.id}`;
  const { share_url } = (await school.post(`${path}/rotate-token`)).body;
  // The old link is closed as soon as the call returns, without another pass of the poller.
  assert.throws(() => online.register(body.portal.share_url, {}), /closed/);
  online.register(share_url, { contact_name: 'Behind the new link' });
  // A change that somebody has made meanwhile isn't undone by an old page.
  assert.equal((await school.put(path, { ...body.portal, is_active: false })).status, 409);

  // Makes the last collection before the deletion fail. The deletion must go through and close the
  // link, and the forced pass then fetches the registration that was left behind.
  online.cloud.planned.push({ path: 'sync/submissions', status: 500 });
  assert.equal((await school.delete(path)).status, 200);
  assert.throws(() => online.register(share_url, {}), /closed/);
  await processRegistrationPortals({ force: true });
  assert.deepEqual(
    (await waiting(school)).map((each) => each.display_name),
    ['Behind the new link', 'Before the new link'],
  );
  // Taken after the deleted form has been collected and settled, as the base for the comparison
  // below.
  const calls = online.cloud.calls.length;
  const { rows } = await query('SELECT settled_at IS NOT NULL AS is_settled FROM registration_portals WHERE id = $1', [
    body.portal.id,
  ]);
  assert.ok(rows[0].is_settled);
  // Nothing is marked or retired, and the last collection has just run. Even live mode waits 60 -
  // 15 = 45 seconds, so the pass ends before it calls the service.
  await processRegistrationPortals();
  assert.equal(online.cloud.calls.length, calls, 'Nothing was due');
});

test('forms close with their company', async () => {
  const books = await owner.createCompany();
  const form = await openForm(books);
  await owner.put(`/api/companies/${books.companyId}/archive`, {});
  // Archiving the company just marks its forms; the copy online changes with this pass.
  await processRegistrationPortals();
  assert.equal(online.forms.get(form.share_token)!.is_active, false);
  await owner.put(`/api/companies/${books.companyId}/unarchive`, {});
  await processRegistrationPortals();
  assert.equal(online.forms.get(form.share_token)!.is_active, true);
  // Removes the company straight from the database, without deletePortal. The next pass must still
  // take its form offline.
  await query('DELETE FROM companies WHERE id = $1', [books.companyId]);
  await processRegistrationPortals();
  assert.equal(online.forms.has(form.share_token), false);
});

test('registrations become customers by themselves, unless the name is known', async () => {
  const books = await owner.createCompany();
  const form = await openForm(books, { auto_create: true, fields: [...names, { key: 'city' }] });
  const city = 'x'.repeat(60);
  // The two names differ only in their capital letter and count as the same one. The first becomes
  // a customer by itself, and the second waits for somebody to decide. The city of 60 letters must
  // not stand in the way.
  for (const first_name of ['Ida', 'ida']) online.register(form.share_url, { first_name, last_name: 'Lund', city });
  // The answer that the first collection has arrived is lost.
  online.cloud.planned.push({ path: 'sync/acknowledge', status: 0 });
  assert.equal((await books.post('/api/registration-portals/sync')).body.imported, 2);
  // Without the acknowledgement the service may offer the same two again, and neither may be
  // stored twice.
  assert.equal((await books.post('/api/registration-portals/sync')).body.imported, 0);
  assert.equal((await waiting(books, 'approved')).length, 1);
  const [second] = await waiting(books);
  const { body } = await books.post(`/api/registration-submissions/${second.id}/approve`);
  // Approving by hand settles the clash with a number: "ida Lund" becomes "ida Lund 2".
  assert.equal(body.customer_name, 'ida Lund 2');
});

test('forms that make no sense are refused', async () => {
  // Starts from a form that is valid, so that each case below is refused for the one value it
  // replaces.
  const refusal = async (form: object) =>
    (await school.post('/api/registration-portals', { name: 'A', fields: names, ...form })).body.error;
  assert.match(await refusal({ name: ' ' }), /Give the portal a name/);
  assert.match(await refusal({ fields: 'all' }), /Pick at least one field/);
  assert.match(await refusal({ fields: [{ key: 'email' }] }), /Include a name field/);
  assert.match(await refusal({ closes_at: 'soon' }), /not a valid date/);
  const [email] = [
    { key: 'email', label: 'E', type: 'email', required: false, help: null, source: 'standard' },
  ] as const;
  // Several values for one field are joined with a comma, and notes is dropped because the form
  // has no such field.
  assert.deepEqual(readAnswers([email], { email: ['a', 'b'], notes: 'x' }), { email: 'a, b' });
});

test('whatever strangers send to a form arrives once, and nobody else gets the mails of their customer', async () => {
  const form = await openForm(school, { auto_create: true, fields: [{ key: 'first_name' }, { key: 'email' }] });
  // A list nested 9000 levels deep, which must neither break the collection nor hold up the
  // registrations beside it.
  const nested = JSON.parse('['.repeat(9000) + ']'.repeat(9000));
  for (const first_name of [[{ toString: 1 }, 'Listed'], nested, 'Two\nlines \u202egpj', '\u200b'])
    online.register(form.share_url, { first_name, email: 'one@example.org, two@example.org' });
  await school.post('/api/registration-portals/sync');
  // Nothing is left at the service, so all four were acknowledged, the odd ones included.
  assert.deepEqual(online.registrations, []);
  const { rows } = await query(
    `SELECT customer_name, email, notes FROM customers JOIN registration_submissions ON customer_id = customers.id
     WHERE portal_id = $1 ORDER BY customers.id`,
    [form.id],
  );
  // The results stand in the order of sending. The list yields its readable part, the line break
  // becomes a space and the direction mark disappears. The nested list and the invisible character
  // leave no name, so a numbered "Registration" takes its place; the number is cut off here
  // because it varies.
  assert.deepEqual(
    rows.map((row) => String(row.customer_name).replace(/\d+$/, '')),
    ['Listed', 'Registration ', 'Two lines gpj', 'Registration '],
  );
  // Two addresses in one email field aren't stored as the customer's email, but what was typed
  // survives in the notes.
  assert.deepEqual([rows[0]!.email, rows[0]!.notes], [null, 'Email as it was typed: one@example.org, two@example.org']);
});
