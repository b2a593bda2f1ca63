/*
 * Drives the contact routes through a test server and checks after each change that the contact
 * list and the party's own record agree. The first test runs one long sequence for customers and
 * again for vendors, where each step builds on the state the last one left. The second covers a
 * customer who had an e-mail before any contact.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTestServer } from '../../../tools/testing/server.ts';

/**
 * Both companies belong to the same user, so the refusals at the end come from the company and not
 * from the login.
 */
const user = await (await startTestServer()).register();
const session = await user.createCompany();
const elsewhere = await user.createCompany();

for (const [path, idField, nameField, word] of [
  ['/api/customers', 'customerId', 'customerName', 'Contact'],
  ['/api/vendors', 'vendorId', 'vendorName', 'Vendor contact'],
] as const)
  test(`one contact is primary and speaks for the party: ${path}`, async () => {
    // Has a phone but no e-mail, so no contact is made from the former address and ann becomes the
    // first.
    const party = (await session.post(path, { [nameField]: 'Acme', phone: '555-0100' })).body;
    const contacts = `${path}/${party[idField]}/contacts`;
    const add = async (body: object) => (await session.post(contacts, body)).body.contact;
    /** The e-mails of the contacts, the primary one first and marked, and what the party's record repeats. */
    const state = async () => {
      const { body } = await session.get(contacts);
      const { email, phone } = (await session.get(`${path}/${party[idField]}`)).body;
      const list = body.contacts.map((contact: any) => `${contact.email}${contact.is_primary ? '*' : ''}`);
      return [list.join(' '), email, phone];
    };

    // Sent as not primary, yet becomes so as the first contact. Deliveries that are not mentioned
    // default to true.
    const ann = await add({ email: 'ann', is_primary: false, receives_invoices: false, sort_order: 5 });
    assert.deepEqual([ann.role, ann.receives_invoices, ann.receives_statements], ['Billing', false, true]);
    assert.deepEqual(await state(), ['ann*', 'ann', '555-0100']);

    const bob = await add({ email: 'bob', phone: '555-0200', is_primary: true, contact_name: 'Bob' });
    // Sort order 1 puts cid before ann with her 5; bob leads as the primary one.
    const cid = await add({ email: 'cid', sort_order: 1 });
    assert.deepEqual(await state(), ['bob* cid ann', 'bob', '555-0200']);

    // The e-mail is left out and therefore emptied, while the name stays. With bob stepping down
    // nobody is primary, so ann takes over with the lowest id; she has no phone, and the record
    // keeps 555-0200.
    const changed = await session.put(`${contacts}/${bob.id}`, { is_primary: false, phone: '555-0300' });
    const { contact_name, email, is_primary } = changed.body.contact;
    assert.deepEqual([contact_name, email, is_primary], ['Bob', null, false]);
    assert.deepEqual(await state(), ['ann* null cid', 'ann', '555-0200']);

    // Ann gives up the role but gets it straight back, again having the lowest id.
    await session.put(`${contacts}/${ann.id}`, { is_primary: false, email: 'ann2' });
    assert.deepEqual(await state(), ['ann2* null cid', 'ann2', '555-0200']);

    // Whoever changes the record itself means the person to write to.
    const name = { [nameField]: 'Acme' };
    // The e-mail reaches ann's contact, but the phone stays in the record alone, because she has
    // none to replace.
    await session.put(`${path}/${party[idField]}`, { ...name, email: 'ann@acme.example', phone: '555-0400' });
    assert.deepEqual(await state(), ['ann@acme.example* null cid', 'ann@acme.example', '555-0400']);
    await session.put(`${contacts}/${ann.id}`, { email: 'ann2' });
    assert.deepEqual(await state(), ['ann2* null cid', 'ann2', '555-0400']);

    for (const id of [ann.id, bob.id])
      assert.deepEqual((await session.delete(`${contacts}/${id}`)).body, { success: true });
    // Bob was primary between the two deletions and left his 555-0300 in the record; cid brings an
    // e-mail but no phone.
    assert.deepEqual(await state(), ['cid*', 'cid', '555-0300']);
    await session.delete(`${contacts}/${cid.id}`);
    // With no contacts left, the record keeps its last values.
    assert.deepEqual(await state(), ['', 'cid', '555-0300']);

    for (const answer of [
      await session.put(`${contacts}/${cid.id}`, {}),
      await elsewhere.delete(`${contacts}/${cid.id}`),
    ])
      assert.deepEqual([answer.status, answer.body.error], [404, `${word} not found`]);
    assert.equal((await elsewhere.post(contacts, {})).status, 404);
  });

test('an address that a customer had before its first contact stays the one that its documents go to', async () => {
  // A different address joins the old one, which stays primary. One that differs only in case is
  // the same address, so a single contact results, spelled as sent.
  for (const [email, expected] of [
    ['new@hotel.example', ['old@hotel.example', 'new@hotel.example']],
    ['OLD@hotel.example', ['OLD@hotel.example']],
  ] as const) {
    const party = { customerName: `Hotel ${email}`, email: 'old@hotel.example' };
    const { customerId } = (await session.post('/api/customers', party)).body;
    const contacts = `/api/customers/${customerId}/contacts`;
    await session.post(contacts, { email });
    const listed = (await session.get(contacts)).body.contacts;
    assert.deepEqual(
      listed.map((contact: any) => contact.email),
      expected,
    );
    assert.equal((await session.get(`/api/customers/${customerId}`)).body.email, expected[0]);
  }
});
