/*
 * Runs the model-backed routes against a test server, with a small local HTTP server in the place
 * of the language model. A test sets `answer` before it posts, and the local server returns that
 * text in the shape the SDK expects. The first test follows lines from proposal through correction
 * to acceptance; the second checks how documents are shared out among lines. Both use the same
 * user, and each opens books of its own.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';
import { openReview } from '../../../../tools/testing/bank-review.ts';
import { releaseAfterTests } from '../../../../tools/testing/release.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { saveAgentConfig } from '../../../frame/server/language-model.ts';

const server = await startTestServer();
const owner = await server.register();

/** Stands in for the model: answers whatever the test wants for a prompt. */
let answer: (prompt: string) => string | Promise<string> = () => '';
/**
 * Reads only the first message, which is enough because the routes send their whole prompt as a
 * single user message.
 */
const model = createServer(async (request, response) => {
  const [message] = JSON.parse(await text(request)).messages;
  response.setHeader('Content-Type', 'application/json');
  response.end(JSON.stringify({ type: 'message', content: [{ type: 'text', text: await answer(message.content) }] }));
}).listen(0, '127.0.0.1');
// The port is picked by the system (0 was asked for), so `address()` below has it only once the
// server listens.
await once(model, 'listening');
releaseAfterTests(() => {
  model.closeAllConnections();
  model.close();
});
// The SDK takes its base address from this variable, so it has to be set before a client is made.
process.env.ANTHROPIC_BASE_URL = `http://127.0.0.1:${(model.address() as AddressInfo).port}`;

test('the model proposes, people decide, and what they correct is learnt', async () => {
  const { books, accounts, bring, assign, post, find, confirm } = await openReview(owner);
  await bring('Checking', [
    ['2027-01-04', -9, 'POS DEBIT 1234 STARBUCKS #123 SEATTLE WA'],
    ['2027-01-05', -8, 'Changed meanwhile'],
    ['2027-01-06', -7, '***'],
  ]);
  // Looked up before the model runs, because the fake answer has to name the lines by their ids.
  const [coffee, changed, stars] = [
    await find('POS DEBIT 1234 STARBUCKS #123 SEATTLE WA'),
    await find('Changed meanwhile'),
    await find('***'),
  ];
  // Has to come before the key is saved: this is the case of a company that asks without one.
  assert.match((await post('categorize-ai')).body.error, /No AI key/);
  await saveAgentConfig({ byo_enabled: true, api_key: 'sk-test' });

  const stranger = await openReview(owner);
  // Changes a line by hand while the request is under way, so the proposal for it arrives for a
  // version that is out of date. The text around the array checks that the records are found
  // inside chatter.
  answer = async () => {
    await assign('Changed meanwhile', 'Rent');
    const record = (id: number, account_id: number, fields = {}) => ({ transaction_id: id, account_id, ...fields });
    return `Here you are: ${JSON.stringify([
      record(coffee!.id, accounts.Travel, { confidence: '1.5', reasoning: 'Coffee on the way', vendor_id: 1 }),
      record(changed!.id, accounts.Travel),
      record(stars!.id, stranger.accounts.Travel),
    ])} Good luck!`;
  };
  // One of three: the second line was changed meanwhile, and the third was given an account from
  // other books.
  assert.deepEqual((await post('categorize-ai')).body, { categorized: 1, total: 3 });
  const proposed = await find(coffee!.source_description);
  // The confidence of 1.5 is cut to 0.99, and the proposed vendor isn't taken over.
  assert.deepEqual(
    [proposed.match_stage, proposed.match_confidence, proposed.assigned_memo, proposed.assigned_vendor_id],
    ['ai_suggested', '0.9900', 'AI: Coffee on the way', null],
  );
  assert.equal((await find('Changed meanwhile')).assigned_account_id, accounts.Rent);

  const learn = (id: number, account: number) =>
    post('ai-feedback', { transaction_id: id, correct_account_id: account });
  // The # is dropped, and the pattern ends after five words, so the city isn't part of it.
  assert.equal((await learn(coffee!.id, accounts.Travel)).body.pattern, 'POS DEBIT 1234 STARBUCKS 123');
  assert.equal((await learn(coffee!.id, accounts.Rent)).status, 200);
  assert.equal((await learn(stars!.id, accounts.Rent)).body.message, 'No pattern to learn from');
  assert.equal((await learn(coffee!.id, stranger.accounts.Rent)).status, 404);
  const { feedback_patterns } = (await books.get('/api/transaction-matching/confidence-stats')).body;
  // Both lessons for the coffee line share one pattern: one row, used twice, now with Rent in
  // place of Travel.
  assert.deepEqual(feedback_patterns, { total: 1, total_uses: 2, avg_uses: 2 });

  let prompt = '';
  answer = (asked) => {
    prompt = asked;
    return 'I would rather not.';
  };
  // An answer without brackets holds no array, which counts as no answer at all.
  assert.match((await post('ai-enhanced-match')).body.error, /did not answer/);
  assert.match(prompt, new RegExp(`STARBUCKS 123: account ${accounts.Rent}`));
  // Without a useful answer, fixed rules clean the descriptions; the entry is called like that.
  assert.equal((await post('ai-clean-descriptions')).body.cleaned, 1);
  // The cleaned text must reach the entry that accepting creates, not just the review screen.
  await confirm('accept', [coffee!.source_description]);
  const { imported_transaction_id } = await find(coffee!.source_description);
  const entry = (await books.get(`/api/transactions/${imported_transaction_id}`)).body;
  assert.match(JSON.stringify(entry), /"STARBUCKS #123 SEATTLE WA"/);
});

test('the model gives a line one document at most, and none that another waiting line is to pay', async () => {
  await saveAgentConfig({ byo_enabled: true, api_key: 'sk-test' });
  const { books, accounts, bring, post, find } = await openReview(owner);
  const customer_id = (await books.post('/api/customers', { customer_name: 'Harbour Cafe' })).body.id;
  const items = [{ description: 'Beans', quantity: 1, unit_price: 80, account_id: accounts.Sales }];
  const invoices: { id: number; invoice_number: string }[] = [];
  // Three invoices of 80 each, so the amount alone can't tell which one a deposit pays.
  for (const invoice_date of ['2027-01-02', '2027-01-03', '2027-01-04'])
    invoices.push((await books.post('/api/invoices', { customer_id, invoice_date, status: 'sent', items })).body);
  await bring('Checking', [
    ['2027-01-05', 80, 'Deposit'],
    ['2027-01-06', 80, 'Another deposit'],
  ]);
  // Links the first invoice by hand to the other deposit, which is still waiting.
  const allocations = [{ invoice_id: invoices[0]!.id, amount: 80 }];
  await post('link-invoices', { pending_transaction_id: (await find('Deposit')).id, allocations });
  const { id } = await find('Another deposit');
  // Proposes all three invoices for one line. The first is spoken for, the second is taken, and
  // the third comes too late because the line has its document by then.
  answer = () => JSON.stringify(invoices.map((invoice) => ({ transaction_id: id, document_id: invoice.id })));
  assert.equal((await post('ai-enhanced-match')).body.matched, 1);
  const { linked_documents, linked_amount } = await find('Another deposit');
  assert.deepEqual([linked_documents, linked_amount], [invoices[1]!.invoice_number, '80.00']);
});
