// How fast contract revenue reaches the books, and how fast the disclosures of 10,000 contracts with three years of monthly
// entries are.
import { setTimeout as delay } from 'node:timers/promises';
import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { type CompanySession, register } from '../testing/session.ts';
import { measureRate } from './load.ts';
import { startProcess } from './processes.ts';
import { medianMs, report } from './report.ts';

const runs = 9;
const disclosures = [
  'revenue-waterfall',
  'remaining-performance-obligations',
  'contract-asset-liability-rollforward',
  'deferred-revenue-rollforward',
];

export async function run(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const company = await (await register(addresses.url)).createCompany();
  // Eighteen months are behind each contract and seventeen lie ahead after the one that is due, so
  // the reports have both past and future to add up.
  await fillContracts(company.companyId, 10_000, 18);
  for (const name of disclosures) {
    // What a page does with the answer is its own time.
    const read = async () => {
      const headers = { Authorization: `Bearer ${company.token}`, 'X-Company-ID': String(company.companyId) };
      const answer = await fetch(`${addresses.url}/api/reports/${name}`, { headers });
      if (answer.status !== 200) throw new Error(await answer.text());
      // The time ends when the whole answer has arrived, not with its headers, but without parsing
      // it.
      await answer.arrayBuffer();
    };
    report({ what: `${name} of 10,000 contracts`, value: await medianMs(runs, read), unit: 'ms', atMost: 200 });
  }
  // A second company, so that posting does not meet the recognized months of the first. With none
  // recognized, one entry of each contract is due: 10,000 in all.
  const other = await (await register(addresses.url)).createCompany();
  await fillContracts(other.companyId, 10_000, 0);
  await measurePosting(addresses.url, other);
  await closeDatabase();
  await stop();
}

/** 10,000 entries that are due, while somebody else posts to the same books. */
async function measurePosting(url: string, company: CompanySession): Promise<void> {
  // Any two accounts will do, as the entry only has to balance: 10 on each side.
  const { rows } = await query<{ id: number }>('SELECT id FROM accounts WHERE company_id = $1 ORDER BY id LIMIT 2', [
    company.companyId,
  ]);
  const headers = { Authorization: `Bearer ${company.token}`, 'X-Company-ID': String(company.companyId) };
  const entries = [
    { accountId: rows[0]!.id, debitAmount: 10 },
    { accountId: rows[1]!.id, creditAmount: 10 },
  ];
  const entry = {
    method: 'POST',
    path: '/api/transactions',
    headers,
    body: { transactionDate: '2026-06-01', entries },
  };
  // The usual rate has to be taken before the posting begins, as the later one is judged by it.
  const alone = await measureRate(url, 8, 3, () => entry);
  const startedAt = performance.now();
  // Not awaited here, so that the users can post meanwhile. The time is taken in `then`, when the
  // answer arrives; taken after the `await` below, it would include the two seconds of the other
  // measurement.
  const posting = company.post('/api/revenue-recognition/post', { post_all: true }).then((answer) => {
    // If fewer were posted, the time would be that of a smaller job.
    if (answer.body.posted !== 10_000) throw new Error(JSON.stringify(answer.body));
    return performance.now() - startedAt;
  });
  // Lets the posting get under way before the others are measured.
  await delay(100);
  const beside = await measureRate(url, 8, 2, () => entry);
  const seconds = (await posting) / 1000;
  report({ what: 'Posting 10,000 due revenue entries', value: seconds, unit: 's', atMost: 10 });
  // With 500 postings a second alone and 300 beside, this is 60 %.
  const share = (100 * beside) / alone;
  report({ what: "Users' postings meanwhile", value: share, unit: '% of their rate', atLeast: 50 });
}

/** Each contract runs for 36 months, of which so many are recognized; one more is due. */
async function fillContracts(companyId: number, count: number, recognized: number): Promise<void> {
  // A contract of 3600 over 36 months makes 100 a month, so 18 recognized months are 1800. The
  // first day lies one month further back than the recognized ones: in the middle of June, 18 of
  // them put the start on 1 November, period 18 ends on 30 April, and period 19, the due one, on
  // 31 May.
  await query(
    `WITH account AS (
       INSERT INTO accounts (company_id, account_name, account_type)
       VALUES ($1, 'Deferred revenue of contracts', 'Other Current Liability'), ($1, 'Revenue of contracts', 'Income')
       RETURNING id, account_type
     )
     INSERT INTO revenue_contracts (company_id, contract_name, contract_value, recognition_method, start_date, end_date,
       recognized_amount, periods_recognized, deferred_revenue_account_id, revenue_account_id)
     SELECT $1, 'Contract ' || number, 3600, 'straight_line', first_day, first_day + interval '36 months - 1 day',
       $3 * 100, $3, (SELECT id FROM account WHERE account_type <> 'Income'), (SELECT id FROM account WHERE account_type = 'Income')
     FROM generate_series(1, $2) number,
       LATERAL (SELECT (date_trunc('month', now()) - $3 * interval '1 month' - interval '1 month')::date AS first_day) term`,
    [companyId, count, recognized],
  );
  // One obligation holds the whole value of its contract. This and the following statements take
  // all contracts of the company, so the function must be called only once for each.
  await query(
    `INSERT INTO performance_obligations (company_id, contract_id, holds_rest, name, allocated_amount, recognition_method,
       recognized_amount)
     SELECT company_id, id, TRUE, contract_name, 3600, 'ratable', recognized_amount FROM revenue_contracts WHERE company_id = $1`,
    [companyId],
  );
  // 36 entries for each contract, 360,000 for 10,000 of them. Inserted month by month, the entries
  // of one contract lie apart in the table, as they would after years of use. Those up to the
  // recognized number carry their date; the others are pending without one.
  await query(
    `INSERT INTO revenue_recognition_entries (company_id, contract_id, obligation_id, period_number, period_end,
       recognition_amount, status, recognized_date)
     SELECT $1, contract.id, obligation.id, number, day, 100,
       CASE WHEN number <= $2 THEN 'recognized' ELSE 'pending' END, CASE WHEN number <= $2 THEN day END
     FROM revenue_contracts contract JOIN performance_obligations obligation ON contract_id = contract.id,
       generate_series(1, 36) number, LATERAL (SELECT (contract.start_date + number * interval '1 month' - interval '1 day')::date AS day) due
     WHERE contract.company_id = $1 ORDER BY number, contract.id`,
    [companyId, recognized],
  );
  // `RETURNING` gives only columns of the new invoices, so the contract's id travels in the
  // invoice number: "B-17" becomes 17 again from its third character on.
  await query(
    `WITH invoice AS (
       INSERT INTO invoices (company_id, invoice_number, invoice_date, status, total_amount)
       SELECT company_id, 'B-' || id, start_date, 'sent', 1200 FROM revenue_contracts WHERE company_id = $1
       RETURNING id, invoice_number
     )
     INSERT INTO contract_invoice_links (contract_id, invoice_id, amount)
     SELECT substr(invoice_number, 3)::integer, id, 1200 FROM invoice`,
    [companyId],
  );
  // Without fresh statistics the reports could be measured with plans made for empty tables.
  await query(
    'VACUUM ANALYZE revenue_contracts, performance_obligations, revenue_recognition_entries, invoices, contract_invoice_links',
  );
}
