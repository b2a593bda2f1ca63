/*
 * Exercises matching from end to end through the HTTP API of one test server. Each test opens a
 * review, lays down customers, documents or rules, brings in bank lines and then checks the
 * stages, accounts and links they end up with. Steps within a test build on one another, so their
 * order matters: an accepted line becomes a habit, and an undone one limits what a later run may
 * do. Exact comparisons of all states expect no lines from other tests.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openReview } from '../../../../tools/testing/bank-review.ts';
import { raiseBarrier } from '../../../../tools/testing/barrier.ts';
import { readBalances } from '../../../../tools/testing/books.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { matchNewLines } from '../../../banking/server/staging/new-lines.ts';

/**
 * Started once at the top level and shared; each test gets its review from openReview with the
 * same owner.
 */
const server = await startTestServer();
const owner = await server.register();

test('a run finds documents, habits and transfers, and leaves alone what was assigned by hand', async () => {
  const { books, accounts, bring, assign, confirm, act, post, find, states } = await openReview(owner);
  const customer_id = (await books.post('/api/customers', { customer_name: 'Harbour Cafe' })).body.id;
  const vendor_id = (await books.post('/api/vendors', { vendor_name: 'Paper Mill' })).body.id;
  // Invoice and bill are both for 80, so only the sign of a line tells which of them it can pay.
  const items = [{ description: 'Beans', quantity: 1, unit_price: 80, account_id: accounts.Travel }];
  await books.post('/api/invoices', { customer_id, invoice_date: '2027-02-01', status: 'sent', items });
  await books.post('/api/bills', { vendor_id, bill_date: '2027-02-01', bill_number: 'PM-2291', items });
  // Accepted in January, this ticket is what the habit for METRO TICKETS 002 rests on.
  await bring('Checking', [['2027-01-10', -12, 'METRO TICKETS 001']]);
  await assign('METRO TICKETS 001', 'Travel');
  await confirm('accept', ['METRO TICKETS 001']);

  // One line for each outcome: a habit, an invoice with the customer's name, a bill with its
  // number, half of a transfer, one for assigning by hand, and one that nothing is known about.
  await bring('Checking', [
    ['2027-02-10', -14, 'METRO TICKETS 002'],
    ['2027-02-10', 80, 'ZELLE HARBOUR CAFE'],
    ['2027-02-11', -80, 'ACH DEBIT PM-2291'],
    ['2027-02-12', -500, 'ONLINE TRANSFER'],
    ['2027-02-12', -7, 'METRO TICKETS 003'],
    ['2027-02-12', -9, 'SOMETHING'],
  ]);
  // The other half of ONLINE TRANSFER, a day later and on another account.
  await bring('Savings', [['2027-02-13', 500, 'INCOMING']]);
  // Assigned before the run and against the habit, which would say Travel; the run must leave Rent
  // in place.
  await assign('METRO TICKETS 003', 'Rent');
  const stats = (await post('run-matching')).body.stats;
  // The three suggestions are METRO TICKETS 002 and both halves of the transfer. The line assigned
  // by hand is still in needs_review and counts nowhere.
  assert.deepEqual(stats, { duplicates: 0, rule_matches: 0, invoice_matches: 1, bill_matches: 1, suggestions: 3 });
  assert.deepEqual(await states(), {
    'METRO TICKETS 001': 'imported',
    'METRO TICKETS 002': 'suggested',
    'ZELLE HARBOUR CAFE': 'auto_matched',
    'ACH DEBIT PM-2291': 'auto_matched',
    'ONLINE TRANSFER': 'suggested',
    'METRO TICKETS 003': 'needs_review',
    SOMETHING: 'needs_review',
    INCOMING: 'suggested',
  });
  assert.equal((await find('ONLINE TRANSFER')).assigned_account_id, accounts.Savings);
  assert.equal((await find('METRO TICKETS 002')).assigned_account_id, accounts.Travel);
  assert.equal((await find('METRO TICKETS 003')).assigned_account_id, accounts.Rent);
  // Nothing new is found, yet the three count again: without ids, a run counts all pending lines
  // that had no rule or existing entry at its start, and earlier suggestions are among them.
  assert.equal((await post('run-matching')).body.stats.suggestions, 0 + 3);

  // Looking again forgets the hand's choice, and the second question counts what the first one has found.
  const again = await act('rematch', 'METRO TICKETS 003');
  assert.deepEqual([again.body.matched, again.body.account_name], [true, 'Travel']);
  const id = (await find('METRO TICKETS 003')).id;
  assert.equal((await post('run-matching', { pending_transaction_ids: [id] })).body.stats.suggestions, 1);
  const chosen = await assign('ZELLE HARBOUR CAFE', 'Sales');
  // Assigning an account by hand takes the invoice away from the line.
  assert.deepEqual([chosen.status, (await find('ZELLE HARBOUR CAFE')).linked_documents], [200, null]);
});

test('a transfer is found although one half came first and seemed to pay an invoice', async () => {
  const { books, accounts, bring, find, post } = await openReview(owner);
  const customer_id = (await books.post('/api/customers', { customer_name: 'Harbour Cafe' })).body.id;
  const items = [{ description: 'Beans', quantity: 1, unit_price: 300, account_id: accounts.Sales }];
  await books.post('/api/invoices', { customer_id, invoice_date: '2027-02-01', status: 'sent', items });
  // Runs matching for the new line alone, as when each account is synced by itself.
  const arrive = async (account: 'Savings' | 'Checking', amount: number, description: string) => {
    await bring(account, [['2027-02-12', amount, description]]);
    await post('run-matching', { pending_transaction_ids: [(await find(description)).id] });
  };
  await arrive('Savings', 300, 'INCOMING');
  // The description doesn't name the customer, so this link rests on nothing but the amount of
  // 300, which is what lets the transfer replace it later.
  assert.equal((await find('INCOMING')).link_type, 'invoice');
  await arrive('Checking', -300, 'OUTGOING');
  // The run was asked about OUTGOING only, but guessLines also takes in the partner of an asked
  // line. INCOMING therefore loses its invoice and gets Checking.
  const [incoming, outgoing] = [await find('INCOMING'), await find('OUTGOING')];
  assert.deepEqual([incoming.assigned_account_id, incoming.linked_documents], [accounts.Checking, null]);
  assert.equal(outgoing.assigned_account_id, accounts.Savings);

  // Without a document or a partner, the first half finds nothing; it must be picked up again when
  // the second one arrives.
  await arrive('Checking', -45, 'MOVED OUT');
  assert.equal((await find('MOVED OUT')).match_stage, 'needs_review');
  await arrive('Savings', 45, 'MOVED IN');
  assert.equal((await find('MOVED OUT')).assigned_account_id, accounts.Savings);
});

test('the lines of a statement have found their invoices before anybody looks at them', async () => {
  const { books, accounts, states } = await openReview(owner);
  const customer_id = (await books.post('/api/customers', { customer_name: 'Harbour Cafe' })).body.id;
  // Two amounts, so that each of the lines below has just one invoice it can pay in full.
  for (const unit_price of [80, 90]) {
    const items = [{ description: 'Beans', quantity: 1, unit_price, account_id: accounts.Sales }];
    await books.post('/api/invoices', { customer_id, invoice_date: '2027-02-01', status: 'sent', items });
  }
  const line = { date: '2027-02-10', description: 'ZELLE HARBOUR CAFE', amount: 80 };
  const ofPdf = { import_date: line.date, description: 'HARBOUR CAFE 2', amount: 90 };
  // Both imports run at once, each with its own field names for account and date, and their
  // answers name the count differently too.
  const imports = await Promise.all([
    books.post('/api/bank-import/import-transactions', { bankAccountId: accounts.Checking, transactions: [line] }),
    books.post('/api/bank-import/stage-teller', { bank_account_id: accounts.Checking, transactions: [ofPdf] }),
  ]);
  assert.deepEqual(
    imports.map(({ body }) => body.staged ?? body.stagedCount),
    [1, 1],
  );
  // No run was asked for in this test: the imports alone have led to these matches.
  assert.deepEqual(await states(), { 'ZELLE HARBOUR CAFE': 'auto_matched', 'HARBOUR CAFE 2': 'auto_matched' });
});

test('rules assign, split and accept; the first one wins and later ones fill what it leaves empty', async () => {
  const { books, companyId, accounts, bring, post, find, confirm, act, states } = await openReview(owner);
  const vendor_id = (await books.post('/api/vendors', { vendor_name: 'Landlord' })).body.id;
  // Gives back the rule or the error text, so that refusals can be checked with the same helper.
  const rule = async (name: string, description_contains: string, fields: object) => {
    const { status, body } = await books.post('/api/matching-rules', {
      name,
      conditions: { description_contains },
      ...fields,
    });
    return status === 201 ? body.rule : body.error;
  };
  // Percentages go by position to Rent, Travel and Equity.
  const split = (...percentages: number[]) =>
    percentages.map((percentage, index) => ({
      account_id: [accounts.Rent, accounts.Travel, accounts.Equity][index],
      percentage,
    }));
  // 50 and 49.9 make 99.9, so the rule is refused.
  assert.match(await rule('Odd', 'x', { split_allocations: split(50, 49.9) }), /must come to 100/);
  // Goes before Landlord by its priority, and lets later rules go on because it doesn't stop on a
  // match. It sets the split; Landlord adds the vendor and the memo.
  const thirds = await rule('Thirds', 'rent', {
    priority: 5,
    stop_on_match: false,
    auto_confirm: true,
    split_allocations: split(33.33, 33.33, 33.34),
  });
  const landlord = await rule('Landlord', 'RENT', { vendor_id, memo_template: 'Shop' });
  // Has the highest priority and would match, but is inactive; its counts below must stay at zero.
  await rule('Asleep', 'rent', { priority: 9, is_active: false, account_id: accounts.Travel });
  await bring('Checking', [
    ['2027-02-01', -100.01, 'Rent of February'],
    ['2027-02-02', -5, 'Bus'],
  ]);
  const tried = (await books.post(`/api/matching-rules/${thirds.id}/test`)).body;
  assert.deepEqual([tried.total_pending, tried.matches_count, tried.matches[0].amount], [2, 1, '-100.01']);
  const { body } = await books.post('/api/matching-rules/apply');
  assert.deepEqual(body, { rules_applied: 1, auto_confirmed: 1 });
  // 33.33 percent of 100.01 is 33.33 after rounding, twice, and 33.34 percent would be 33.34,
  // which makes only 100.00. The last part takes what is left, 100.01 - 66.66 = 33.35, so that the
  // entry balances. Equity shows a debit as a negative balance.
  assert.deepEqual(await readBalances(companyId), { Checking: -100.01, Rent: 33.33, Travel: 33.33, Equity: -33.35 });
  const { assigned_vendor_id, assigned_memo, matched_rule_name } = await find('Rent of February');
  // The line bears the name of the first rule, though its vendor and memo come from the second.
  assert.deepEqual([assigned_vendor_id, assigned_memo, matched_rule_name], [vendor_id, 'Shop', 'Thirds']);
  const listed = (await books.get('/api/matching-rules')).body;
  assert.deepEqual(
    listed.map((each: any) => [each.name, each.match_count, each.execution_stats.total_matched]),
    [
      ['Asleep', 0, 0],
      ['Thirds', 1, 1],
      ['Landlord', 1, 1],
    ],
  );

  // A line that was taken back is for a person; no rule accepts it again.
  await act('undo', 'Rent of February');
  await post('run-matching');
  // The rule still matches the line but doesn't post it, in spite of `auto_confirm`.
  assert.equal((await states())['Rent of February'], 'rule_matched');

  // A PUT replaces the rule: memo and vendor are missing from the body and become null. The PATCH
  // after it changes `account_id` and keeps the rest.
  const put = await books.put(`/api/matching-rules/${landlord.id}`, { account_id: accounts.Rent });
  const { priority, account_id, memo_template, actions } = put.body.rule;
  assert.deepEqual([priority, account_id, memo_template, actions.vendor_id], [0, accounts.Rent, null, null]);
  const patched = await books.patch(`/api/matching-rules/${landlord.id}`, { account_id: accounts.Travel });
  assert.deepEqual(
    [patched.body.rule.account_id, patched.body.rule.actions.account_id],
    [accounts.Travel, accounts.Rent],
  );
  assert.equal((await books.patch(`/api/matching-rules/${landlord.id}`, {})).body.error, 'No fields to update');
  // An unclosed bracket is no valid regular expression.
  const wrong = { conditions: { description_matches: '[a' } };
  assert.match((await books.put(`/api/matching-rules/${landlord.id}`, wrong)).body.error, /^Invalid regex: /);

  // What a rule has matched follows when the rule is changed, and counts once.
  await bring('Checking', [['2027-03-01', -100, 'Rental car']]);
  const apply = async () => (await books.post('/api/matching-rules/apply')).body.rules_applied;
  await books.patch(`/api/matching-rules/${thirds.id}`, { is_active: false });
  // Applying twice gives the same answer, and Landlord's count further down is still 2, one for
  // each line it has matched.
  assert.deepEqual([await apply(), await apply()], [1, 1]);
  await books.patch(`/api/matching-rules/${landlord.id}`, { account_id: accounts.Rent });
  assert.deepEqual([await apply(), (await find('Rental car')).assigned_account_id], [1, accounts.Rent]);
  // An empty string for the account is stored as null.
  const emptied = (await books.put(`/api/matching-rules/${landlord.id}`, { account_id: '', vendor_id })).body.rule;
  assert.deepEqual([emptied.account_id, emptied.match_count], [null, 2]);

  await books.delete(`/api/matching-rules/${thirds.id}`);
  // Deleting the rule doesn't undo what it had assigned; a person can still accept the line.
  assert.equal((await find('Rent of February')).assigned_account_id, accounts.Rent);
  assert.equal((await confirm('accept', ['Rent of February'])).body.confirmed, 1);

  // A rule for transfers holds for one half alone: the other one can't be posted to its own account.
  await rule('Saving', 'MOVED', { account_id: accounts.Savings, auto_confirm: true });
  await bring('Savings', [['2027-02-20', 60, 'MOVED IN']]);
  await bring('Checking', [['2027-02-20', -60, 'MOVED OUT']]);
  await post('run-matching');
  const { 'MOVED IN': received, 'MOVED OUT': sent } = await states();
  // MOVED OUT was posted from Checking to Savings, so MOVED IN has its entry in the books already
  // and must not be posted a second time.
  assert.deepEqual([received, sent], ['matches_existing', 'imported']);
});

test('a rule accepts no line that somebody assigns while it is at work', async () => {
  const { books, companyId, accounts, bring, assign, states } = await openReview(owner);
  const conditions = { description_contains: 'coffee' };
  await books.post('/api/matching-rules', { name: 'C', conditions, account_id: accounts.Travel, auto_confirm: true });
  await bring('Checking', [['2027-02-01', -4, 'Coffee']]);
  // Whoever accepts a line waits for the others.
  const barrier = await raiseBarrier(`SELECT pg_advisory_xact_lock(hashtextextended('bank review', ${companyId}))`);
  const applied = books.post('/api/matching-rules/apply');
  // Without this wait, the assignment could come before the rule has matched, and the test would
  // prove nothing.
  await barrier.reachedBy(applied);
  await assign('Coffee', 'Rent');
  await barrier.lift();
  // The rule did match the line, but after the wait it found it changed and left it unposted.
  assert.deepEqual((await applied).body, { rules_applied: 1, auto_confirmed: 0 });
  assert.deepEqual(await states(), { Coffee: 'rule_matched' });
});

test('habits become rules once, and feeds are matched by them as they come', async () => {
  const { books, companyId, accounts, bring, assign, confirm, find } = await openReview(owner);
  // The names differ only in their last digits, which the suggested pattern must leave out.
  const names = [1, 2, 3].map((month) => `HARBOUR CAFE 00${month}`);
  await bring(
    'Checking',
    names.map((name, index) => [`2027-0${index + 1}-05`, -4 - index, name]),
  );
  for (const name of names) await assign(name, 'Travel');
  await confirm('accept', names);
  const analyze = async () => (await books.post('/api/suggested-rules/analyze')).body.suggestionsGenerated;
  // The second analysis finds the same habit and must not suggest it again.
  assert.deepEqual([await analyze(), await analyze()], [1, 0]);
  const [suggestion] = (await books.get('/api/suggested-rules')).body.suggestions;
  assert.deepEqual([suggestion.pattern_value, suggestion.account_name], ['HARBOUR CAFE', 'Travel']);
  const approve = () => books.post(`/api/suggested-rules/${suggestion.id}/approve`);
  // Two approvals at the same time must end in one rule, and both must answer with its id.
  const ids = (await Promise.all([approve(), approve()])).map(({ body }) => body.ruleId);
  assert.equal(ids[0], ids[1]);
  assert.equal((await books.get('/api/matching-rules')).body.length, 1);

  const { stagedIds } = await bring('Checking', [['2027-04-05', -8, 'HARBOUR CAFE 004']]);
  // Calls the entry point for new lines directly, with no user, as when a feed brings them by
  // itself.
  assert.equal((await matchNewLines(companyId, null, stagedIds)).rule_matches, 1);
  assert.equal((await find('HARBOUR CAFE 004')).assigned_account_id, accounts.Travel);
  const { match_type_stats } = (await books.get('/api/transaction-matching/confidence-stats')).body;
  assert.deepEqual([match_type_stats[0].match_type, match_type_stats[0].suggested_threshold], ['rule', 0.5]);
});
