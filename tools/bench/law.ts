// How fast a law firm works with 20,000 matters, 500,000 hours and 300,000 movements of clients' money.
import { todayLocal } from '../../app/frame/common/local-dates.ts';
import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { type CompanySession, register } from '../testing/session.ts';
import { startProcess } from './processes.ts';
import { medianMs, report } from './report.ts';
import { settleBooks } from './settle.ts';

/**
 * Sets up a firm with two bank accounts through the API, fills its tables with SQL, and then times
 * requests to a server in a process of its own. The order matters: the trust account has to exist
 * before the fill writes movements on it, and the books are settled before the first measurement.
 * The measured requests post for real, so each one leaves its rows behind for those that follow.
 */
const clientCount = 5000;
const matterCount = 20_000;
const openMatterCount = 3000;
const hourCount = 500_000;
const movementCount = 300_000;
const runs = 15;

export async function run(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const firm = await (await register(addresses.url)).createCompany();
  // A body makes it a POST, none a GET. Any status from 300 up throws, so that a quick refusal is
  // not counted as a quick answer.
  const send = async (path: string, body?: object) => {
    const answer = body ? await firm.post(path, body) : await firm.get(path);
    if (answer.status >= 300) throw new Error(`${path}: ${answer.status} ${JSON.stringify(answer.body)}`);
    return answer.body;
  };
  const bank = async (accountName: string) =>
    (await send('/api/accounts', { accountName, accountType: 'Bank', isBankAccount: true })).id;
  const [trust_account_id, operating_account_id] = [await bank('IOLTA'), await bank('Operating')];
  await send('/api/trust/accounts', { account_id: trust_account_id });
  const customers = await fillFirm(firm, trust_account_id);
  await settleBooks();

  const measure = async (what: string, atMost: number, work: () => Promise<unknown>) =>
    report({ what, value: await medianMs(runs, work), unit: 'ms', atMost });
  let turn = 0;
  // One counter serves the deposits, the refunds and the invoices, so each takes the next client
  // and starts over after 5,000. A refund therefore does not rest on a deposit made just before it
  // but on the fill: each client has 60 movements of 100, 40 in and 20 out, which leaves 2,000.
  const nextClient = () => customers[turn++ % customers.length]!;
  const money = () => ({ trust_account_id, customer_id: nextClient(), amount: 10 });
  await measure('Deposit to trust', 20, () => send('/api/trust/deposit', money()));
  await measure('Refund from trust', 20, () => send('/api/trust/refund', money()));
  const unpaid: number[] = [];
  // Makes 16 invoices, one more than the counted runs, because every transfer below takes one off
  // the list and none can be paid twice. Client and invoice are ready beforehand, so that making
  // them is not part of the time.
  for (let made = 0; made <= runs; made += 1)
    unpaid.push(
      (
        await send('/api/invoices', {
          customer_id: nextClient(),
          invoice_date: todayLocal(),
          items: [{ unit_price: 10 }],
        })
      ).id,
    );
  await measure('Invoice paid from trust', 40, () =>
    send('/api/trust/transfer-to-operating', {
      ...{ trust_account_id, operating_account_id, invoice_id: unpaid.pop(), amount: 10 },
    }),
  );
  // Of the three statuses the fill writes only 'active', and that for exactly 3,000 matters.
  const open = '/api/matters?status=prospective,active,on_hold';
  await measure(`The ${openMatterCount} open matters`, 100, () => send(open));
  const preview = `/api/trust/three-way-rec/preview?trust_account_id=${trust_account_id}`;
  await measure('Preview of the three-way reconciliation', 250, () => send(preview));
  await closeDatabase();
  await stop();
}

/** Past the posting core, but with all that it would have left behind. Answers the clients. */
async function fillFirm({ companyId, userId }: CompanySession, accountId: number): Promise<number[]> {
  const { rows: customers } = await query<{ id: number }>(
    `INSERT INTO customers (company_id, customer_name)
     SELECT $1, 'Client ' || number FROM generate_series(1, $2::integer) number RETURNING id`,
    [companyId, clientCount],
  );
  const ids = customers.map(({ id }) => id);
  // Arrays in PostgreSQL start at 1, hence 1 + number % 5000, which gives each client four
  // matters. Numbers above 20,000 - 3,000 = 17,000 are active, the others closed. Matter 1 was
  // opened 1,999 days ago and the last one today; matter 28 is called 2001-28, and the running
  // number at the end keeps these names distinct.
  await query(
    `INSERT INTO matters (company_id, customer_id, matter_number, matter_name, status, opened_date)
     SELECT $1, ($2::integer[])[1 + number % $3], '20' || lpad((number % 27)::text, 2, '0') || '-' || number, 'Matter ' || number,
       CASE WHEN number > $4::integer - $5 THEN 'active' ELSE 'closed' END, current_date - ($4 - number) / 10
     FROM generate_series(1, $4::integer) number`,
    [companyId, ids, clientCount, matterCount, openMatterCount],
  );
  // Both arrays are gathered in one pass over the matters, so the same position in each means the
  // same matter, and an entry's client is the client of its matter. Each matter gets 25 hours. One
  // hour in ten is not invoiced, and as 20,000 is a multiple of ten, these fall together: 2,000
  // matters have all of their 25 hours open, the others none.
  await query(
    `WITH matter AS (SELECT array_agg(id) AS ids, array_agg(customer_id) AS customers FROM matters WHERE company_id = $1)
     INSERT INTO time_entries (company_id, user_id, customer_id, matter_id, entry_date, hours, hourly_rate, total_amount, invoiced)
     SELECT $1, $2, customers[1 + number % $4], ids[1 + number % $4], current_date - number % 1800, 1, 300, 300, number % 10 > 0
     FROM generate_series(1, $3::integer) number, matter`,
    [companyId, userId, hourCount, matterCount],
  );
  // Of three movements two bring money in, half of them for a matter.
  await query(
    `WITH movement AS MATERIALIZED (
       SELECT number, nextval('transactions_id_seq') AS entry_id, nextval('trust_ledger_entries_id_seq') AS id,
         ($2::integer[])[1 + number % $3] AS customer_id, current_date - 1800 + (number / ($4::integer / 1800 + 1)) AS day, number % 3 < 2 AS is_in
       FROM generate_series(1, $4::integer) number
     ), entry AS (
       INSERT INTO transactions (id, company_id, transaction_date, total_amount, owner_type, owner_id)
       SELECT entry_id, $1, day, 100, 'trust posting', id FROM movement
     ), line AS (
       INSERT INTO transaction_entries (company_id, transaction_id, transaction_date, account_id, debit, credit)
       SELECT $1, entry_id, day, account_id, CASE WHEN is_in = is_bank THEN 100 ELSE 0 END, CASE WHEN is_in = is_bank THEN 0 ELSE 100 END
       FROM movement, (
         SELECT id AS account_id, TRUE AS is_bank FROM accounts WHERE id = $5
         UNION ALL
         SELECT trust_liability_account_id, FALSE FROM accounts WHERE id = $5
       ) account
     )
     INSERT INTO trust_ledger_entries (
       id, company_id, posting_id, trust_account_id, customer_id, entry_date, entry_type, amount, related_transaction_id
     )
     SELECT id, $1, id, $5, customer_id, day, CASE WHEN is_in THEN 'deposit' ELSE 'disbursement' END, 100, entry_id FROM movement`,
    [companyId, ids, clientCount, movementCount, accountId],
  );
  // The caller picks clients from these ids, the same ones that matters and movements were spread
  // over.
  return ids;
}
