/*
 * Checks how outside clients and records are matched to those of the books, from the comparing of
 * names up to rows in the database. The first two tests work in memory: one normalizes names and
 * addresses, the other builds an index of customers and runs a table of contacts through the
 * decision. The third tags entries with outside jobs in a real database, and its steps build on
 * each other, so their order matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../../tools/testing/books.ts';
import { useTestDatabase } from '../../../../tools/testing/database.ts';
import { query, transaction } from '../../../frame/server/database.ts';
import { readableIdSuffix, renameValue, tagEntityWithExternalValue } from '../records/provider-dimensions.ts';
import { normalizeEmail, normalizeName } from './comparable.ts';
import { type Candidate, type Contact, CustomerIndex, decide } from './decision.ts';

// Awaited before the tests are declared, so that the database is there when the third one opens
// its books.
await useTestDatabase();

test('names are compared without what people leave out, in every script', () => {
  // Each pair covers one rule: several endings taken off in turn, accents and double blanks,
  // punctuation. The last shows that a name which is nothing but a legal form is kept, as an
  // ending goes only when something stands before it.
  const same = [
    ['Harbour Tiles Ltd Inc', 'harbour tiles'],
    ['Müller Bau', 'MULLER  BAU GmbH & Co. KG'],
    ['Smith, J.P. & Sons', 'smith j p sons'],
    ['Ltd', 'LTD.'],
  ];
  for (const [one, other] of same) assert.equal(normalizeName(one), normalizeName(other), one);
  // Accents go but letters stay, so 'muller' and 'moller' differ. The Hindi pair differs by a
  // vowel sign alone, which would be lost if marks were dropped in every script.
  const different = [
    ['Müller Bau', 'Möller Bau'],
    ['הנמל', 'המלון'],
    ['काम', 'कम'],
    ['港湾ホテル', '港湾ホステル'],
  ];
  // Two names that both came out as null would be equal, so null is ruled out separately.
  for (const [one, other] of different) {
    assert.notEqual(normalizeName(one), normalizeName(other), one);
    assert.notEqual(normalizeName(one), null, one);
  }
  assert.deepEqual([' Ann@Lee.Example ', 'n/a', 'ann@', 'a b@c.de', null].map(normalizeEmail), [
    'ann@lee.example',
    ...[null, null, null, null],
  ]);
});

test('strong evidence decides, weak or conflicting evidence is for people', async () => {
  // A customer with nothing but a name; each case adds what it needs.
  const customer = (id: number, customer_name: string, fields: Partial<Candidate> = {}): Candidate => {
    return { id, customer_name, company_name: null, email: null, zip: null, contact_emails: [], ...fields };
  };
  // Customers 3 and 4 share an address and 5 and 6 a company name, for the cases where one clue
  // leads to two people.
  const customers = await CustomerIndex.of([
    customer(1, 'Harbour Hotel', { email: 'desk@hotel.example', zip: '04101' }),
    customer(2, 'John Smith', { zip: 'LS1 4AP' }),
    customer(3, 'Ann Lee', { contact_emails: ['family@example.com'] }),
    customer(4, 'Bo Lee', { contact_emails: ['family@example.com'] }),
    customer(5, 'Tiles North', { company_name: 'Tiles' }),
    customer(6, 'Tiles South', { company_name: 'Tiles' }),
  ]);
  // 'Ann Lee' meets customers 3 and 4 by the address, but only 3 has the name too, so she is
  // linked; 'Cy Lee' has neither name, so both are offered. 'Nora Tamm' shares just a postcode
  // with customer 1, and customers aren't looked up by postcode, so she is new.
  const cases: [name: string | null, email: string | null, postcode: string | null, expected: string][] = [
    ['Harbour Hotel Inc', 'DESK@hotel.example', null, 'link 1 email_and_name'],
    ['Harbour Hotel', null, '04101-2222', 'link 1 name_and_postcode'],
    ['John Smith', 'john@example.com', 'ls14ap', 'link 2 name_and_postcode'],
    ['Ann Lee', 'family@example.com', null, 'link 3 email_and_name'],
    ['Harbour Hotel', 'desk@hotel.example', '90210', 'ask 1 name_matched_postcode_differs'],
    ['Harbour Hotel', 'else@hotel.example', '04101', 'ask 1 name_matched_email_differs'],
    ['John Smith', null, '90210', 'ask 2 name_matched_postcode_differs'],
    ['John Smith', null, null, 'ask 2 name_only'],
    ['Grand Hotel', 'desk@hotel.example', null, 'ask 1 email_only'],
    ['Cy Lee', 'family@example.com', null, 'ask 3,4 several_customers'],
    ['Tiles', null, null, 'ask 5,6 several_customers'],
    ['Nora Tamm', 'nora@example.com', '04101', 'create'],
    [null, null, null, 'create'],
  ];
  for (const [name, email, postcode, expected] of cases) {
    const person = { company_name: null, first_name: null, last_name: null, phones: [] };
    const address = { street: null, city: null, state: null, postcode, country: null };
    const contact: Contact = { id: '1', name, emails: email ? [email] : [], address, ...person };
    const decision = decide(contact, customers);
    // The decision becomes one line of text to compare. Several ids turn into '3,4', as arrays do
    // within a string.
    const told =
      decision.kind === 'create'
        ? 'create'
        : decision.kind === 'link'
          ? `link ${decision.customerId} ${decision.basis}`
          : `ask ${decision.candidates.map(({ id }) => id)} ${decision.basis}`;
    assert.equal(told, expected, `${name} ${email} ${postcode}`);
  }
});

test('outside records are values of a dimension of their own, found by their link', async () => {
  // An id that hides its number in Base64: the readable part is the 77 at its end.
  const global = Buffer.from('gid://Jobber/Job/77').toString('base64');
  assert.deepEqual(['1042', global, 'short', `${'x'.repeat(32)}abcdefgh`, ''].map(readableIdSuffix), [
    ...['1042', '77', 'short', '…abcdefgh', null],
  ]);
  const { companyId } = await openBooks();
  const { rows } = await query<{ id: number }>(
    "INSERT INTO integration_connections (company_id, provider_slug) VALUES ($1, 'jobber') RETURNING id",
    [companyId],
  );
  const spec = { key: 'jobber_job', label_singular: 'Jobber Job', label_plural: 'Jobber Jobs' };
  // Tags in a transaction of its own and gives back the id and name of the value, or the reason
  // why nothing was tagged.
  const tag = async (externalId: string, entityId: number) => {
    const value = { companyId, connectionId: rows[0]!.id, externalType: 'job', externalId, fallbackLabel: 'Job' };
    const tagged = await transaction((client) =>
      tagEntityWithExternalValue(client, spec, value, 'transaction', entityId),
    );
    if (!tagged.tagged) return tagged.reason;
    const { rows: named } = await query('SELECT name FROM tracking_dimension_values WHERE id = $1', [tagged.value_id]);
    return [tagged.value_id, named[0].name];
  };
  const [id, name] = (await tag('1042', 1)) as [number, string];
  assert.equal(name, 'Job 1042');
  // A value of the same name without a link to any outside job, as if somebody had typed it.
  await query(
    `INSERT INTO tracking_dimension_values (company_id, dimension_id, name)
     SELECT company_id, dimension_id, 'Job 7' FROM tracking_dimension_values WHERE id = $1`,
    [id],
  );
  // Job 7 goes by the name of the typed value without a number added. The encoded id also reads as
  // 1042, but is another outside id than the plain '1042', so its value needs a name of its own
  // and gets '(2)'.
  const [typed, taken] = [await tag('7', 2), await tag(Buffer.from('gid://Jobber/Job/1042').toString('base64'), 3)];
  assert.deepEqual([typed[1], taken[1]], ['Job 7', 'Job 1042 (2)']);
  // The name is taken, and the blanks around it don't make it another one.
  assert.equal(await transaction((client) => renameValue(client, id, ' Job 7 ')), false);
  assert.equal(await transaction((client) => renameValue(client, id, 'Gutter')), true);
  // The link finds the value by its outside id, so the new name stays and no second 'Job 1042' is
  // made.
  assert.deepEqual(await tag('1042', 4), [id, 'Gutter']);
  await query('UPDATE tracking_dimensions SET is_enabled = FALSE WHERE company_id = $1', [companyId]);
  assert.equal(await tag('8', 5), 'dimension_disabled');
});
