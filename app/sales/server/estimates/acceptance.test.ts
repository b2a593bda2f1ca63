/*
 * Plays the signing of estimates through the web interface of one test server: the owner's company
 * writes quotes, and a visitor who isn't signed in answers them by link. The tests share server
 * and owner, but each opens a company of its own through `shop`, so their estimates don't mix. The
 * last test starts the signature relay and first relies on its absence, so no earlier test may
 * start it.
 */
import assert from 'node:assert/strict';
import test from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { catchMail } from '../../../../tools/testing/mail.ts';
import { readPdf } from '../../../../tools/testing/pdf.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { startRelay } from '../../../../tools/testing/signature-relay.ts';
import { query } from '../../../frame/server/database.ts';
import { DEFAULT_ACCEPTANCE_TERMS } from '../../common/acceptance.ts';

const server = await startTestServer();
const owner = await server.register();
/**
 * Begins as `readPicture` demands of a PNG. Beyond that, the check looks only at length and
 * permitted characters.
 */
const png = 'data:image/png;base64,iVBORw0KGgoAAAANSUhEUg==';

async function shop() {
  const books = await owner.createCompany('Erika & Sons');
  const customer = { customer_name: 'Harbour Hotel', email: 'office@hotel.example' };
  const { id: customer_id } = (await books.post('/api/customers', customer)).body;
  // 2 x 100 is 200.00, and 5 % tax makes 210.00, the total that the tests expect.
  const quote = async () => {
    const items = [{ description: 'Fence', quantity: 2, unit_price: 100, tax_rate: 5 }];
    const saved = await books.post('/api/estimates', { customer_id, estimate_date: '2026-03-05', items });
    return saved.body as { id: number; updated_at: string };
  };
  return { books, quote };
}

/** As a customer does, who isn't signed in. */
async function visit(path: string, body?: object): Promise<{ status: number; body: any }> {
  const headers = { 'Content-Type': 'application/json' };
  // Without a body `fetch` gets undefined as its options and makes a GET; with one it is a POST.
  const answer = await fetch(server.url + path, body && { method: 'POST', headers, body: JSON.stringify(body) });
  return { status: answer.status, body: await answer.json() };
}

/** Gives an estimate a link without sending it. */
async function openLink(id: number, expiry: string | null = null): Promise<string> {
  // The id makes the token unique across the companies of all tests. Writing it straight to the
  // table leaves the status at draft, and a null expiry means that the link doesn't run out.
  const token = `token-of-${id}`;
  await query('UPDATE estimates SET acceptance_token = $2, acceptance_token_expires_at = $3 WHERE id = $1', [
    id,
    token,
    expiry,
  ]);
  return `/api/public/estimates/by-token/${token}`;
}

test('a customer sees the estimate behind the link and signs it once, whoever else tries', async () => {
  const { books, quote } = await shop();
  const { id } = await quote();
  const link = await openLink(id);
  const token = link.split('/').at(-1)!;
  // The single estimate, the full list and the list by pages are separate answers, and each could
  // give the token away to the staff.
  for (const path of [`/api/estimates/${id}`, '/api/estimates', '/api/estimates?page=1'])
    assert.ok(!JSON.stringify((await books.get(path)).body).includes(token), 'only the customer may sign');
  await books.put('/api/acceptance-settings', {
    acceptance_terms_text: 'Half in advance',
    acceptance_default_expiry_days: '45 days',
  });
  const seen = (await visit(link)).body;
  assert.deepEqual(
    [seen.company_name, seen.customer_name, seen.total_amount, seen.items[0].amount, seen.acceptance_terms],
    ['Erika & Sons', 'Harbour Hotel', '210.00', '200.00', 'Half in advance'],
  );
  // The public view is picked by column name, so ids, internal notes and the token must not turn
  // up in it.
  assert.ok(!('id' in seen) && !('internal_notes' in seen) && !('acceptance_token' in seen));

  // The spaces around the name are there on purpose: the estimate must later show 'Ada Byron'
  // without them.
  const signature = { name: ' Ada Byron ', signature_type: 'typed', signature_data: png };
  // Each body spoils one field of a good signature. The first four fail while the body is read,
  // the last only once the estimate is held and its terms are compared. None may use up the link,
  // since the good signature has to succeed afterwards.
  const refusals = [
    [{ ...signature, name: ' ' }, 'Name is required to sign.'],
    [{ ...signature, signature_type: 'stamp' }, 'Invalid signature method.'],
    [{ ...signature, signature_data: null }, 'Signature is required.'],
    [
      { ...signature, signature_data: 'data:image/svg+xml;base64,PHN2Zz4=' },
      'The signature must be a PNG or JPEG picture of at most 300 KB.',
    ],
    [
      { ...signature, terms_text: 'All for free' },
      'These are no longer the terms of this estimate. Please load the page again and read them.',
    ],
  ] as const;
  for (const [body, sentence] of refusals)
    assert.deepEqual((await visit(`${link}/accept`, body)).body, { error: sentence });

  const agreed = { ...signature, terms_text: seen.acceptance_terms };
  // Three signers at once: the first holds the row, the others wait and then find it accepted. The
  // order of the answers is open, hence the sorting.
  const answers = await Promise.all([1, 2, 3].map(() => visit(`${link}/accept`, agreed)));
  assert.deepEqual(answers.map((answer) => answer.status).toSorted(), [200, 400, 400]);
  const signed = (await books.get(`/api/estimates/${id}`)).body;
  assert.deepEqual(
    [signed.status, signed.accepted_by_name, signed.signature_data, signed.acceptance_terms_text],
    ['accepted', 'Ada Byron', png, 'Half in advance'],
  );
  const { events } = (await books.get(`/api/estimates/${id}/acceptance-events`)).body;
  // Just one event, so the two refused signers left no trace, and its hash is the one on the
  // estimate.
  assert.deepEqual(
    events.map((event: any) => [event.event_type, event.actor_name, event.details.hash]),
    [['accepted', 'Ada Byron', signed.signature_hash]],
  );
  assert.equal((await visit(`${link}/decline`, {})).status, 400);
});

test('what was signed stays as it is until it is a draft again; a changed offer needs another signature', async () => {
  const { books, quote } = await shop();
  const { id } = await quote();
  const path = `/api/estimates/${id}`;
  const link = await openLink(id);
  // A ticked box needs no picture. As no terms are sent either, the company's count as agreed,
  // here the default ones.
  await visit(`${link}/accept`, { name: 'Ada', signature_type: 'checkbox_only' });
  const { items, acceptance_terms_text } = (await books.get(path)).body;
  assert.equal(acceptance_terms_text, DEFAULT_ACCEPTANCE_TERMS);
  // Notes may change under a signature as long as the lines stay the same; the dearer line below
  // is refused.
  assert.equal((await books.put(path, { notes: 'Call before noon', items })).body.status, 'accepted');
  // 2 x 120 is 240.00, with 5 % tax 252.00, which must only become the total once the estimate is
  // a draft again.
  const dearer = { items: [{ ...items[0], unit_price: 120 }] };
  assert.equal((await books.put(path, dearer)).status, 400);
  assert.equal((await books.get(path)).body.total_amount, '210.00');

  await books.put(`${path}/status`, { status: 'draft' });
  assert.equal((await books.put(path, dearer)).body.total_amount, '252.00');
  const changed = (await books.get(path)).body;
  // Going back to draft takes away the signature and also the link, so the old address answers
  // 404.
  assert.deepEqual([changed.status, changed.accepted_at, changed.has_link], ['draft', null, false]);
  assert.equal((await visit(link)).status, 404);
  assert.deepEqual((await books.put(`${path}/status`, { status: 'converted' })).body, { error: 'Invalid status' });
});

test('a declined estimate can only be signed when it is sent again; an old link is refused', async () => {
  const { books, quote } = await shop();
  const { id } = await quote();
  const link = await openLink(id);
  await visit(`${link}/decline`, { reason: 'Too high' });
  const declined = (await books.get(`/api/estimates/${id}`)).body;
  // The customer's 'declined' is stored as the status 'rejected'.
  assert.deepEqual([declined.status, declined.decline_reason], ['rejected', 'Too high']);
  const signature = { name: 'Ada', signature_type: 'checkbox_only' };
  const refused = await visit(`${link}/accept`, signature);
  assert.deepEqual(refused.body, { error: 'This estimate was already declined.' });

  // Needs a fresh estimate, so that the expiry is the only ground for refusal. Reading, signing
  // and declining must all answer 410, which tells an expired link from an unknown one.
  const expired = await openLink((await quote()).id, '2026-01-01');
  for (const answer of [
    await visit(expired),
    await visit(`${expired}/accept`, signature),
    await visit(`${expired}/decline`, {}),
  ])
    assert.deepEqual([answer.status, answer.body.error], [410, 'This link has expired.']);
});

test('an estimate goes out through the relay, and the signature comes back from it', async () => {
  const { books, quote } = await shop();
  // One to be signed, one to be declined and one whose link gets lost at the relay.
  const estimates = [await quote(), await quote(), await quote()];
  const send = (id: number) => books.post(`/api/estimates/${id}/send-for-acceptance`, {});
  assert.match((await send(estimates[0]!.id)).body.error, /ADMIN_PANEL_URL/);
  const links = await startRelay();

  // The relay runs now, but the company can't mail yet: the user gets a mailto link with the
  // signing address, and the estimate stays a draft.
  const unsent = await send(estimates[0]!.id);
  assert.equal(unsent.status, 400);
  assert.match(unsent.body.mailto, /^mailto:office%40hotel\.example\?subject=Estimate%20EST-0001.*sign\.example/);
  assert.equal((await books.get(`/api/estimates/${estimates[0]!.id}`)).body.status, 'draft');

  const mails = await catchMail(books);
  for (const { id } of estimates) assert.equal((await send(id)).body.recipient, 'office@hotel.example');
  assert.equal(mails[0]!.subject, 'Estimate EST-0001 from Erika & Sons');
  // The relay's first link stems from the attempt without mail, so it is skipped. The other three
  // follow in the order of sending.
  const [signed, declined, lost] = [...links.keys()].slice(1) as [string, string, string];
  assert.equal(links.get(signed)!.published.estimate.total_amount, '210.00');
  assert.equal((await books.get(`/api/estimates/${estimates[0]!.id}`)).body.status, 'sent');

  const check = async (estimateId?: number) =>
    (await books.post('/api/estimates/check-acceptances', { estimateId })).body;
  assert.deepEqual(await check(), { checked: 3, updated: [] });
  links.get(signed)!.state = { status: 'accepted', signer_name: 'Ada', signature_type: 'drawn', signature_data: png };
  links.get(declined)!.state = { status: 'declined', signer_name: 'Bo', reason: 'Too late' };
  links.delete(lost);
  // Two checks run at once, and either may pick up an answer. Merged, they must report each answer
  // exactly once, and the lost link not at all.
  const [first, second] = await Promise.all([check(), check()]);
  const news = [...first.updated, ...second.updated].toSorted((a, b) => a.estimate_id - b.estimate_id);
  assert.deepEqual(
    news.map(({ estimate_number, status, signer }) => [estimate_number, status, signer]),
    [
      ['EST-0001', 'accepted', 'Ada'],
      ['EST-0002', 'declined', 'Bo'],
    ],
  );
  // An answered estimate is no longer asked about, so not even one is checked.
  assert.deepEqual(await check(estimates[0]!.id), { checked: 0, updated: [] });
  assert.equal((await books.get(`/api/estimates/${estimates[0]!.id}`)).body.signature_data, png);
  assert.equal((await send(estimates[0]!.id)).body.error, 'This estimate was already accepted.');

  // The signed copy goes out after the commit without anyone waiting for it. It is the fourth
  // mail, after the three that carried the links.
  while (mails.length < 4) await delay(5);
  const copy = mails[3]!;
  assert.deepEqual([copy.subject, copy.to], ['Signed estimate EST-0001 from Erika & Sons', ['office@hotel.example']]);
  const [page] = await readPdf(copy.part('application/pdf'));
  assert.match(page!, /Ada/);
});
