import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openBooks } from '../../../../tools/testing/books.ts';
import { startConnectionRelay } from '../../../../tools/testing/connection-relay.ts';
import { catchMail } from '../../../../tools/testing/mail.ts';
import { startPackageRelay } from '../../../../tools/testing/package-relay.ts';
import { readPdf } from '../../../../tools/testing/pdf.ts';
import { expectRefusal } from '../../../../tools/testing/refusal.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { query, transaction } from '../../../frame/server/database.ts';
import { createTransaction } from '../../../ledger/server/journal/journal.ts';
import { packageReports } from '../../common/package/package-reports.ts';

const relay = await startPackageRelay();
const server = await startTestServer();
const owner = await server.register();

/**
 * Gives each test the same small year: sales of 5000, and expenses of 1500 for rent and 500 for
 * travel. Rent is thus 1500 of 2000, the 75.0% that the build test looks for in both formats.
 */
async function newBooks(name: string) {
  const books = await owner.createCompany(name);
  const { accounts } = await openBooks(books.companyId);
  // One amount goes to both sides, so each transaction balances. The keys of accounts are names,
  // which limits the calls below to accounts that openBooks has made.
  const book = (date: string, debit: keyof typeof accounts, credit: keyof typeof accounts, amount: number) =>
    createTransaction(books.companyId, null, { transaction_date: date }, [
      { account_id: accounts[debit], debit: amount },
      { account_id: accounts[credit], credit: amount },
    ]);
  await book('2025-02-01', 'Checking', 'Sales', 5000);
  await book('2025-03-01', 'Rent', 'Checking', 1500);
  await book('2025-04-01', 'Travel', 'Card', 500);
  return books;
}

test('the package holds the chosen reports of the tax year', async () => {
  const books = await newBooks('Oak & Pine, LLC');
  // With the company on cash basis the PDF has to name both bases, since some of its reports stay
  // on accrual; the CSV check below sees that in the trial balance.
  await query("UPDATE companies SET accounting_method = 'cash' WHERE id = $1", [books.companyId]);
  // Hands back the raw response, because the test needs its status, its headers and its bytes, not
  // only a parsed body.
  const build = (reports: readonly string[], packageFormat: string) =>
    fetch(`${server.url}/api/tax/package/build`, {
      method: 'POST',
      headers: {
        Authorization: `Bearer ${owner.token}`,
        'X-Company-ID': String(books.companyId),
        'Content-Type': 'application/json',
      },
      body: JSON.stringify({ taxYear: 2025, reports, packageFormat }),
    });
  const answer = await build(packageReports, 'pdf');
  assert.match(answer.headers.get('content-disposition')!, /"Oak-Pine-LLC-tax-package-2025\.pdf"/);
  const pages = await readPdf(Buffer.from(await answer.arrayBuffer()));
  const text = JSON.stringify(pages);
  for (const expected of [
    '2025 Tax Package',
    'Net Income',
    'General Ledger',
    'Expense Breakdown',
    '75.0%',
    'Chart of Accounts',
    'Page 1 of 10',
    'December 31, 2025, cash basis',
    'December 31, 2025, accrual basis',
  ])
    assert.ok(text.includes(expected), expected);
  // The lock holds back each build that wants to read the ledger, so the first answer to arrive
  // can only be the refusal of the build that was one too many. The transaction ends then, and the
  // other two go on. The promises come back inside an array and are not awaited here: waiting for
  // all of them would never end, as two need the lock released first.
  const builds = await transaction(async (client) => {
    // Nobody gets the ledger before all have asked for it.
    await client.query('LOCK TABLE transaction_entries');
    const started = [1, 2, 3].map(() => build(packageReports, 'pdf'));
    await Promise.race(started);
    return started;
  });
  const atOnce = await Promise.all(builds);
  // Sorted, because it is open which of the three requests is turned away.
  assert.deepEqual(atOnce.map(({ status }) => status).sort(), [200, 200, 429], 'others need the database, too');
  const csv = await (await build(['trialBalance', 'expenseBreakdown'], 'csv')).text();
  // The file begins with a byte order mark, but text() drops it while decoding, so the pattern can
  // start at the title.
  assert.match(csv, /^"2025 Tax Package"\n"Oak & Pine, LLC"\n\n"Trial Balance"\n"As of .*, accrual basis"\n/);
  assert.match(csv, /\n"Rent","75.0%",1500.00\n/);
  // An unknown name is dropped from the selection, which leaves it empty, and that is what gets
  // refused.
  await expectRefusal(
    books.post('/api/tax/package/build', { reports: ['secrets'] }),
    400,
    'Please select at least one report to include',
  );
});

test('a package is sent behind a link that can be taken back', async () => {
  const books = await newBooks('Acme');
  const base = '/api/tax/package';
  const readContext = async () => (await books.get(`${base}/send-context`)).body;
  assert.equal((await readContext()).unavailable, null);
  await books.put(`/api/companies/${books.companyId}/email-settings`, { email_method: 'mailto' });
  assert.match((await readContext()).unavailable, /mail server/);
  // The callback below reads this flag for each mail, so setting it later makes the mail server
  // refuse from then on.
  let refuses = false;
  const mails = await catchMail(books, () => (refuses ? 'No such user' : undefined));
  // The stated size is wrong on purpose: eight Base64 characters with one padding sign are 5
  // bytes, and the link is expected to carry 5.
  const file = {
    filename: 'package.pdf',
    label: 'Tax Package',
    content_type: 'application/pdf',
    data: 'JVBERi0=',
    size_bytes: 999_999,
  };
  // The tag in the name has to come out escaped in the mail, and the address trimmed and in lower
  // case.
  const body = {
    taxYear: 2025,
    accountantName: 'Erika <b>Mustermann',
    accountantEmail: ' Erika@Books.example ',
    personalMessage: 'See you soon.\nBest',
    fileNames: ['Income Statement', 'Balance Sheet'],
    packageFormat: 'pdf',
    files: [file],
  };
  await expectRefusal(
    books.post(`${base}/prepare`, { ...body, accountantEmail: 'erika@books' }),
    400,
    'Enter a valid email address for your accountant.',
  );
  const prepared = (await books.post(`${base}/prepare`, body)).body;
  assert.equal(prepared.recipient, 'erika@books.example');
  assert.match(prepared.html, /Erika &lt;b&gt;Mustermann,.*Included: Income Statement, Balance Sheet/s);
  assert.equal(relay.links.size + mails.length, 0, 'A preview sends nothing');

  const request = { ...body, subject: 'Our taxes', request_key: 'first-package' };
  const sent = await books.post(`${base}/send`, request);
  // The same request key sent twice must yield the first answer again, without a second link or
  // mail.
  assert.deepEqual([sent.status, (await books.post(`${base}/send`, request)).body], [200, sent.body]);
  await expectRefusal(
    books.post(`${base}/send`, { ...request, accountantEmail: 'erik@books.example' }),
    409,
    /^The package for 2025 has gone to erika@books.example already/,
  );
  // Puts the send into the state where the link exists but no mail is recorded. A repeat is then
  // refused, since sending again could deliver the mail twice.
  await query('UPDATE tax_package_sends SET mailed_at = NULL');
  await expectRefusal(books.post(`${base}/send`, request), 400, /not known whether the e-mail has left/);
  const [[token, link]] = [...relay.links] as [[string, any]];
  // Four requests with the same key have been made by now, and there is still one link.
  assert.deepEqual([relay.links.size, link.content.files[0].size_bytes], [1, 5]);
  assert.deepEqual(
    mails.map((mail) => [mail.to, mail.subject]),
    [[['erika@books.example'], 'Our taxes']],
  );
  assert.match(mails[0]!.part('text/html').toString(), /href="https:\/\/packages\.example\/1"/);

  link.counts = { open_count: 2, last_opened_at: '2026-02-01T10:00:00Z' };
  const viewer = await books.addMember('viewer');
  const history = await viewer.get(`${base}/sends`);
  assert.deepEqual(
    history.body.sends.map(({ status, open_count, accountant_email }: any) => [status, open_count, accountant_email]),
    [['sent', 2, 'erika@books.example']],
  );
  // Read after the history was fetched, which is what brought the relay's count of 2 into the
  // table.
  const { rows } = await query('SELECT access_token, open_count FROM tax_package_sends');
  assert.equal(rows[0].open_count, 2);
  assert.ok(!`${JSON.stringify(history.body)}${rows[0].access_token}`.includes(token), 'The key is no one’s to see');

  const revoke = `${base}/sends/${sent.body.id}/revoke`;
  // The id exists, but for another company it has to look as if it did not.
  await expectRefusal((await owner.createCompany()).post(revoke), 404, 'Send not found');
  // While the relay cannot be reached the link cannot be withdrawn, so the send must keep its
  // status instead of claiming to be revoked.
  relay.isDown = true;
  await expectRefusal(books.post(revoke), 502, /link is still active/);
  assert.equal((await books.get(`${base}/sends`)).body.sends[0].status, 'sent', 'The list does without the relay');
  relay.isDown = false;
  assert.deepEqual((await books.post(revoke)).body, { success: true });
  assert.deepEqual((await books.post(revoke)).body, { success: true, alreadyRevoked: true });
  assert.ok(link.isWithdrawn);

  // The link is made before the mail goes out. When the mail is refused, the new link has to be
  // withdrawn and its send listed as revoked, beside the one revoked above.
  refuses = true;
  await expectRefusal(
    books.post(`${base}/send`, { ...request, request_key: 'second-package' }),
    400,
    /The e-mail was not sent. The documents were taken down again/,
  );
  assert.deepEqual(
    [...relay.links.values()].map((each) => each.isWithdrawn),
    [true, true],
  );
  assert.deepEqual(
    (await books.get(`${base}/sends`)).body.sends.map((each: any) => each.status),
    ['revoked', 'revoked'],
  );
  assert.equal((await books.get(`${base}/send-context`)).body.lastAccountant.accountant_email, 'erika@books.example');
});

test('the e-mail can offer direct access, with the code that was read in the preview', async () => {
  await startConnectionRelay();
  const books = await newBooks('Bakery');
  const mails = await catchMail(books);
  const file = { filename: 'package.pdf', label: 'Tax Package', content_type: 'application/pdf', data: 'JVBERi0=' };
  const body = { taxYear: 2025, accountantEmail: 'Erika@Books.example', offerConnect: true, files: [file] };
  const bookkeeper = await books.addMember('bookkeeper');
  // The role is checked at the preview already, not only when the mail is sent.
  await expectRefusal(
    bookkeeper.post('/api/tax/package/prepare', body),
    403,
    'Only an administrator can offer access to the books.',
  );
  const prepared = (await books.post('/api/tax/package/prepare', body)).body;
  assert.ok(prepared.relayReady && prepared.html.includes(prepared.connectCode));
  const invitations = async () => (await books.get('/api/accountant-access/invitations')).body.invitations;
  assert.deepEqual(await invitations(), [], 'A preview invites nobody');

  const { connectCode } = prepared;
  // The code from the preview goes back with the request, so the mail and the invitation carry the
  // one that was read.
  const request = { ...body, connectCode, request_key: 'package-with-access' };
  assert.equal((await books.post('/api/tax/package/send', request)).status, 200);
  assert.deepEqual(
    (await invitations()).map((each: any) => [each.invitation_code, each.accountant_email, each.status]),
    [[connectCode, 'erika@books.example', 'pending']],
  );
  assert.ok(mails[0]!.part('text/html').toString().includes(connectCode));
  // A further preview for the same accountant finds the pending invitation and shows its code
  // instead of a new one.
  assert.equal((await books.post('/api/tax/package/prepare', body)).body.connectCode, connectCode, 'One code for each');
  const { sends } = (await bookkeeper.get('/api/tax/package/sends')).body;
  assert.equal(sends[0].connect_invitation_code, null, 'Codes are for administrators');
});
