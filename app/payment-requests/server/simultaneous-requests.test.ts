// Payees submit, several windows fetch, people approve, change whom to pay, record payments and send money, all at once, while
// the cloud service loses answers. Nothing is paid twice, and nothing that an approver hasn't seen.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startBankCloud } from '../../../tools/testing/bank-cloud.ts';
import { letCrowdWork } from '../../../tools/testing/crowd.ts';
import { PayeePortal } from '../../../tools/testing/payee-portal.ts';
import { randomNumbers } from '../../../tools/testing/random-numbers.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';

const clients = 8;
/**
 * Each call of work takes this many random steps, so eight of them make 200.
 */
const stepsEach = 25;

/**
 * Server, cloud and portal are started once for the module. The portal is built on the same cloud
 * object from which the server pulls, so what it submits can arrive in the books.
 */
const owner = await (await startTestServer()).register();
const cloud = await startBankCloud();
const portal = new PayeePortal(cloud);

// Workers pick random actions on the same few requests, and the test judges the end state, not the
// single answers. The workers share the counters and sets below, which need no locking because
// they all run in one JavaScript thread.
test('whatever many people do at once, each request is paid once at most, as it was approved', async () => {
  const books = await owner.createCompany('Crowd');
  const manager = await books.addMember('manager');
  const accounts = (await books.get('/api/accounts')).body;
  const source_account_id = accounts.find((each: any) => each.account_name === 'Business Checking').id;
  const account_id = accounts.find((each: any) => each.account_type === 'Expense').id;
  // Connection 7 and acc_1 must agree with the mapping below and with the teller_account_id that
  // the pay step sends.
  cloud.connections = [{ id: 7, accounts: [{ id: 'acc_1' }] }];
  await books.post('/api/bank-sync/mappings', {
    localAccountId: source_account_id,
    tellerAccountId: 'acc_1',
    connectionId: 7,
  });
  // As the default chain has the manager as its one approver, the approve step acts through the
  // manager's login, while the other steps use the owner's.
  await books.post('/api/tamrix/approval-chains', {
    name: 'All',
    is_default: true,
    steps: [{ approver_user_id: manager.userId }],
  });
  const { profile } = (await books.post('/api/tamrix/portal-profiles', { name: 'Link', access_mode: 'link' })).body;

  // Counts submissions and also makes their titles and phone numbers distinct, which the check for
  // lost or doubled arrivals relies on.
  let submitted = 0;
  // Names of the steps that have succeeded at least once. Without it, a run in which every payment
  // was refused would pass without having tested anything.
  const outcomes = new Set<string>();
  /** What the manager has seen when they approved: request, payee's number and amount. */
  const seen = new Set<string>();
  // Requests for which a further transfer was asked for on purpose. They are exempt from the check
  // for several live transfers.
  const askedAgain = new Set<number>();

  const work = async (seed: number) => {
    const random = randomNumbers(seed);
    // Reads the list anew and takes one of up to 20 requests. Others may change that request
    // before the caller acts on it, so steps regularly work with stale data. An empty list gives
    // undefined, which the callers take as nothing to do.
    const pick = async (status = 'all') => {
      const { requests } = (await books.get(`/api/tamrix/requests?limit=20&status=${status}`)).body;
      return requests[random(requests.length)];
    };
    const pathOf = (id: number) => `/api/tamrix/requests/${id}`;
    const steps: Record<string, () => Promise<{ status: number } | undefined>> = {
      submit: async () => {
        // Raised before use, so the first submission is S1 with the phone number 555 000 1001.
        submitted += 1;
        const files = { 'receipt.png': Buffer.from('picture') };
        const contact = { pay_to_zelle_phone: `555 000 ${1000 + submitted}` };
        portal.submit(
          'Crowd',
          { share_token: profile.share_token, title: `S${submitted}`, amount: 10, ...contact },
          files,
        );
        // The portal gives no server answer to pass on, so this one is made up and the step counts
        // as succeeded.
        return { status: 200 };
      },
      pull: () => books.post('/api/tamrix/sync/pull'),
      approve: async () => {
        const each = await pick();
        if (!each) return undefined;
        // Noted before the decision is sent, because another worker may pay as soon as the server
        // has approved, before this answer is back. Refused decisions are noted too. Number turns
        // an amount such as "10.00" into 10, so that it matches the form used in the final check.
        seen.add(`${each.id} ${each.pay_to_zelle_phone} ${Number(each.amount)}`);
        // The version is the one read together with the payee and amount, which ties the decision
        // to the terms the manager saw.
        const decision = { status: 'approved', terms_version: each.terms_version };
        return manager.patch(`${pathOf(each.id)}/status`, decision);
      },
      changePayee: async () => {
        const each = await pick();
        // Changes phone and amount together, so an approval of the earlier terms no longer fits.
        // It also sets the expense account.
        const change = { pay_to_zelle_phone: `555 ${seed} ${random(100_000)}`, amount: 5 + random(20), account_id };
        return each && books.patch(pathOf(each.id), change);
      },
      // Books the payment as an entry without sending money, and so competes with pay for the same
      // request.
      record: async () => {
        const each = await pick();
        const entry = { debit_account_id: account_id, credit_account_id: source_account_id };
        return each && books.post(`${pathOf(each.id)}/convert`, { ...entry, transaction_date: '2026-12-05' });
      },
      pay: async () => {
        const each = await pick('approved');
        if (!each) return undefined;
        // About one payment in ten insists on paying despite open transfers. The id is noted
        // before the request goes out, so it is exempt whatever the answer is.
        const isAgain = random(10) === 0;
        if (isAgain) askedAgain.add(each.id);
        const source = { teller_account_id: 'acc_1', source_account_id };
        const body = { amount: Number(each.amount), ...source, ...(isAgain && { despite_open_transfers: true }) };
        return books.post(`${pathOf(each.id)}/pay-via-zelle`, body);
      },
      comeBack: async () => {
        // The database picks the transfer with its own random(), so the seed doesn't determine
        // this choice.
        const { rows } = await query<{ id: number; teller_transfer_id: string }>(
          "SELECT id, teller_transfer_id FROM bank_transfers WHERE status = 'pending' AND is_booked ORDER BY random() LIMIT 1",
        );
        if (!rows[0]) return undefined;
        // The return happens at the cloud first; the check-status call then makes the server look
        // at that transfer.
        Object.assign(cloud.transfers.get(rows[0].teller_transfer_id)!, { status: 'returned' });
        return books.post(`/api/bank-transfers/${rows[0].id}/check-status`, {});
      },
      loseAnswers: async () => {
        const paths = ['/api/bank/transfer', '/acknowledge', '/submissions', '/sync/files'];
        const path = paths[random(paths.length)]!;
        // Plans a disturbance half the time, and none while another still waits, so they don't
        // pile up.
        if (random(2) === 0 && cloud.planned.length === 0) cloud.planned.push({ path, status: 0, isDone: true });
        return { status: 200 };
      },
    };
    const names = Object.keys(steps);
    for (let step = 0; step < stepsEach; step += 1) {
      const name = names[random(names.length)]!;
      const answer = await steps[name]!();
      // Refusals in the 400 range are expected when workers get in each other's way, but a server
      // error isn't. Pull is exempt, since it depends on a cloud whose answers are being lost. A
      // step that found nothing to do counts as 200 here.
      assert.ok((answer?.status ?? 200) < 500 || name === 'pull', `${name}: ${JSON.stringify(answer)}`);
      if (answer && answer.status < 300) outcomes.add(name);
    }
  };
  // The steps that must have succeeded at least once. The callback returns those still lacking,
  // for instance comeBack as long as no booked transfer has been returned. Losing answers isn't
  // among them.
  const kinds = ['submit', 'pull', 'approve', 'changePayee', 'record', 'pay', 'comeBack'];
  await letCrowdWork(clients, work, () => kinds.filter((name) => !outcomes.has(name)));

  // Planned disturbances are dropped first, so that the last pull can fetch whatever is still
  // waiting.
  cloud.planned.length = 0;
  await books.post('/api/tamrix/sync/pull');
  const { rows: arrived } = await query('SELECT title FROM tamrix_requests WHERE company_id = $1', [books.companyId]);
  // The first number shows losses, and the two together show duplicates: with 40 submissions, one
  // that arrived twice would give 41 and 40 instead of 40 and 40.
  assert.deepEqual([arrived.length, new Set(arrived.map((each) => each.title)).size], [submitted, submitted]);

  // Entries are called like their request. Those that a transfer has taken back no longer count.
  const { rows: paidTwice } = await query(
    `SELECT description, count(*) FROM transactions entry
     WHERE company_id = $1 AND NOT is_voided AND description NOT LIKE 'Transfer %'
       AND NOT EXISTS (SELECT FROM bank_transfers WHERE transaction_id = entry.id AND reversal_transaction_id IS NOT NULL)
     GROUP BY description HAVING count(*) > 1`,
    [books.companyId],
  );
  assert.deepEqual(paidTwice, []);
  // Failed and returned transfers moved no money for good, so a request may have any number of
  // them beside one that counts.
  const { rows: transfers } = await query(
    `SELECT owner_id, count(*)::integer AS count FROM bank_transfers
     WHERE company_id = $1 AND status NOT IN ('failed', 'returned') GROUP BY owner_id HAVING count(*) > 1`,
    [books.companyId],
  );
  assert.deepEqual(
    transfers.filter(({ owner_id: id }) => !askedAgain.has(id)),
    [],
  );
  const { rows: numbers } = await query('SELECT id, request_number FROM tamrix_requests WHERE company_id = $1', [
    books.companyId,
  ]);
  // Goes through all transfers the cloud has, returned ones included. The request is found by its
  // number in the memo; the parentheses keep a number from matching as part of a longer one.
  for (const { memo, recipient, amount } of cloud.transfers.values()) {
    const { id } = numbers.find((each) => memo.includes(`(${each.request_number})`))!;
    // The key must be built just as in the approve step: request id, phone and amount. A payment
    // to a changed phone number or of a changed amount fails here unless the manager had those
    // very terms in view.
    assert.ok(seen.has(`${id} ${recipient.phone} ${Number(amount)}`), `Nobody approved ${memo}`);
  }
});
