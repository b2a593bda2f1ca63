// How fast 1,000 due templates become invoices of ten lines each, and what is left to whoever posts meanwhile.
import { setTimeout as delay } from 'node:timers/promises';
import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { register } from '../testing/session.ts';
import { measureRate } from './load.ts';
import { startProcess } from './processes.ts';
import { report } from './report.ts';

const templateCount = 1000;

export async function run(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const company = await (await register(addresses.url)).createCompany();
  // An entry needs two different accounts. The first also goes into the items of the templates.
  const { rows: accounts } = await query<{ id: number }>(
    `SELECT id FROM accounts WHERE company_id = $1 AND account_type IN ('Income', 'Expense') ORDER BY id LIMIT 2`,
    [company.companyId],
  );
  const headers = { Authorization: `Bearer ${company.token}`, 'X-Company-ID': String(company.companyId) };
  const entries = [
    { accountId: accounts[0]!.id, debitAmount: 10 },
    { accountId: accounts[1]!.id, creditAmount: 10 },
  ];
  const body = { transactionDate: '2026-06-01', entries };
  const entry = { method: 'POST', path: '/api/transactions', headers, body };
  const rate = (seconds: number) => measureRate(addresses.url, 8, seconds, () => entry);
  // This result is dropped: the first requests also pay for connections and code that are not warm
  // yet.
  await rate(2);
  const before = await rate(3);

  // `next_date` is today, which makes each template due at once. The ten items have the quantities
  // 1 to 10 at 12.5, so an invoice comes to 687.50 before tax.
  await query(fillStatement, [company.companyId, templateCount, accounts[0]!.id]);
  const startedAt = performance.now();
  // Started without waiting, and timed when the answer arrives. An answer without a list of
  // failures counts as a failure too, so an error from the server cannot pass for a quick success.
  const processing = company.post('/api/memorized-transactions/process-now').then(({ body: answer }) => {
    if (answer.failed?.length !== 0) throw new Error(JSON.stringify(answer));
    return (performance.now() - startedAt) / 1000;
  });
  await delay(100);
  const beside = await rate(3);
  // Awaited before the rate is measured once more, so that this last measurement really is one
  // without the templates.
  report({ what: 'Invoices of 1,000 due templates, ten lines each', value: await processing, unit: 's', atMost: 15 });
  // Other work on the machine comes and goes.
  const alone = (before + (await rate(3))) / 2;
  const share = (100 * beside) / alone;
  report({ what: "Users' postings meanwhile", value: share, unit: '% of their rate', atLeast: 50 });
  // The empty select list is valid in PostgreSQL and gives rows without columns; only their number
  // matters. An invoice without a transaction has not reached the books and is not counted.
  const { rows } = await query('SELECT FROM invoices WHERE company_id = $1 AND transaction_id IS NOT NULL', [
    company.companyId,
  ]);
  if (rows.length !== templateCount) throw new Error(`${rows.length} invoices were made`);
  await closeDatabase();
  await stop();
}

/** A template for each of as many customers. */
const fillStatement = `
  WITH customer AS (
    INSERT INTO customers (company_id, customer_name)
    SELECT $1, 'Customer ' || number FROM generate_series(1, $2::integer) number RETURNING id
  )
  INSERT INTO memorized_transactions (company_id, transaction_type, template_name, entity_type, entity_id, frequency,
    next_date, auto_create, template_data)
  SELECT $1, 'invoice', 'Retainer ' || id, 'customer', id, 'monthly', current_date, TRUE, jsonb_build_object(
    'original_invoice_date', current_date, 'due_date_offset', 30, 'tax_rate', 8.25, 'items', (
      SELECT jsonb_agg(jsonb_build_object('description', 'Work ' || line, 'quantity', line, 'unit_price', 12.5, 'account_id', $3::integer))
      FROM generate_series(1, 10) line
    ))
  FROM customer`;
