// How long a review of the books takes with 200,000 invoices and 1,000,000 journal lines, and what it costs those who work.
import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { register } from '../testing/session.ts';
import { filledCompany } from './filled-company.ts';
import { timesWhile } from './load.ts';
import { startProcess } from './processes.ts';
import { median, medianMs, report } from './report.ts';
import { fillSales } from './sales-books.ts';

/**
 * The steps build on each other. Sound books must give no findings, or the later counts would mean
 * nothing; the usual time of a save is taken while no review runs; then the faults are planted and
 * the review is timed again, alone and beside saves.
 */
export async function run(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const { company, books } = await filledCompany(await register(addresses.url), fillSales);
  const { customerIds } = books;
  // Gives for each category its key with two numbers, the findings and how many of them can be
  // repaired. A category can fail within an answer of status 200, so the error of each one is
  // looked at too.
  const scan = async () => {
    const { status, body } = await company.get('/api/review-repair/scan');
    // An answer that failed as a whole may have no categories; the message then shows the body
    // itself.
    const failed = body.categories?.find((category: { error?: string }) => category.error);
    if (status !== 200 || failed) throw new Error(`${status}: ${JSON.stringify(failed ?? body).slice(0, 500)}`);
    return Object.fromEntries(body.categories.map((each: any) => [each.key, [each.count, each.repairable_count]]));
  };
  // The first number is the count of findings. Anything but 0 ends the run before a figure is
  // reported.
  const found = Object.entries(await scan()).filter(([, counts]) => (counts as number[])[0] !== 0);
  if (found.length > 0) throw new Error(`Found in sound books: ${JSON.stringify(found)}`);
  report({ what: 'A review that finds nothing', value: (await medianMs(5, scan)) / 1000, unit: 's', atMost: 3 });

  // Adds a new invoice with each call, for the same customer and with today's date.
  const save = () =>
    company.post('/api/invoices', {
      customer_id: customerIds[7],
      invoice_date: new Date().toISOString().slice(0, 10),
      items: [{ description: 'Membership', unit_price: 25 }],
    });
  // The yardstick for saving during a review: it sets the limit below and is printed beside the
  // result.
  const usual = await medianMs(50, save);
  await plantFaults(company.companyId);
  // Shows what the review found in each category, for comparison with the 200 planted of each
  // kind; the numbers are not checked here.
  console.log(JSON.stringify(await scan()));
  report({
    what: 'One with 200 findings of each kind',
    value: (await medianMs(3, scan)) / 1000,
    unit: 's',
    atMost: 10,
  });
  // The review is already under way when timesWhile gets its promise, whereas save is handed over
  // as a function to be called meanwhile.
  const meanwhile = median(await timesWhile(save, scan()));
  report({
    what: 'Saving an invoice meanwhile',
    value: meanwhile,
    unit: 'ms',
    beside: `usually ${usual.toFixed(1)} ms`,
    atMost: 2 * usual,
  });
  await closeDatabase();
  await stop();
}

/** The invoices of each kind are 200 numbers of their own. */
async function plantFaults(companyId: number): Promise<void> {
  // Turns a first number into 200 invoice numbers: 1001 gives INV-1001 to INV-1200. The blocks
  // below start 1,000 apart, so no invoice gets two kinds of fault.
  const numbers = (first: number) =>
    `IN (SELECT 'INV-' || number FROM generate_series(${first}, ${first + 199}) number)`;
  // Finds entries by their reference number and not through the invoice, so it still works for
  // block 4001 after its invoices are deleted. The $1 in it is the company's id, which each
  // statement is run with.
  const entries = (first: number) =>
    `(SELECT id FROM transactions WHERE company_id = $1 AND reference_number ${numbers(first)})`;
  // Picks one line of an entry, the first with a credit of exactly 10, so that one fault is made
  // for each entry. In block 3001 this line goes from 10 to 11, which puts the entry out of
  // balance by 1.
  const lineOf = `id IN (SELECT min(id) FROM transaction_entries WHERE credit = 10 GROUP BY transaction_id)`;
  // Order matters in block 4001: the invoices are deleted, their entries lose their owner, and
  // then the log gets a record of each deletion. A new statement must mention $1 as well, because
  // PostgreSQL rejects a parameter that the statement does not use.
  const statements = [
    `UPDATE transaction_entries SET memo = 'Sales tax - State' WHERE transaction_id IN ${entries(1001)} AND ${lineOf}`,
    `WITH allowance AS (
       INSERT INTO accounts (company_id, account_name, account_type)
       VALUES ($1, 'Allowance for Doubtful Accounts', 'Accounts Receivable') RETURNING id
     ) UPDATE transaction_entries SET account_id = allowance.id FROM allowance
     WHERE transaction_id IN ${entries(2001)} AND debit > 0`,
    `UPDATE transaction_entries SET credit = 11 WHERE transaction_id IN ${entries(3001)} AND ${lineOf}`,
    `WITH entry AS (
       INSERT INTO transactions (company_id, transaction_date) SELECT $1, current_date FROM generate_series(1, 200) RETURNING *
     ) INSERT INTO transaction_entries (company_id, transaction_id, transaction_date, account_id, debit)
     SELECT $1, entry.id, transaction_date, (SELECT min(id) FROM accounts WHERE company_id = $1), 5 FROM entry`,
    `DELETE FROM invoices WHERE company_id = $1 AND invoice_number ${numbers(4001)}`,
    `UPDATE transactions SET owner_type = NULL, owner_id = NULL WHERE id IN ${entries(4001)}`,
    `INSERT INTO accounting_audit_log (company_id, entity_type, action, changes)
     SELECT $1, 'invoice', 'delete', jsonb_build_object('summary', 'Invoice INV-' || number || ' deleted')
     FROM generate_series(4001, 4200) number`,
    `WITH entry AS (
       INSERT INTO transactions (company_id, transaction_date, reference_number, transaction_type, total_amount)
       SELECT company_id, transaction_date, reference_number, 'invoice', total_amount FROM transactions WHERE id IN ${entries(5001)}
       RETURNING *
     ) INSERT INTO transaction_entries (company_id, transaction_id, transaction_date, account_id, debit, credit)
     SELECT $1, entry.id, entry.transaction_date, account_id, debit, credit
     FROM entry JOIN invoices ON invoices.company_id = $1 AND invoice_number = reference_number
     JOIN transaction_entries line ON line.transaction_id = invoices.transaction_id`,
    `INSERT INTO payment_refunds (company_id, invoice_id, gateway_provider, gateway_payment_id, gateway_refund_id, refund_amount, gateway_status)
     SELECT $1, id, 'stripe', 'pi_' || id, 're_' || id, 5, 'succeeded' FROM invoices WHERE company_id = $1 AND invoice_number ${numbers(6001)}`,
    `INSERT INTO gateway_payments_unbooked (company_id, invoice_id, amount, gateway_provider, gateway_transaction_id)
     SELECT $1, id, 5, 'stripe', 'pi_' || id FROM invoices WHERE company_id = $1 AND invoice_number ${numbers(7001)}`,
    `UPDATE invoices SET payment_status = 'partial' WHERE company_id = $1 AND invoice_number ${numbers(8001)}`,
    `WITH paid AS (
       SELECT * FROM invoices WHERE company_id = $1 AND invoice_number ${numbers(9001)}
     ), older AS (
       INSERT INTO invoice_payments (company_id, invoice_id, amount, payment_date) SELECT $1, id, 5, invoice_date FROM paid
     ), payment AS (
       INSERT INTO customer_payments (company_id, customer_id, payment_number, payment_date, payment_amount, base_currency_amount, deposited_amount)
       SELECT $1, customer_id, 'OLD-' || id, invoice_date, 5, 5, 5 FROM paid RETURNING id, payment_number
     ) INSERT INTO customer_payment_applications (company_id, payment_id, invoice_id, amount_applied, base_currency_amount)
     SELECT $1, payment.id, paid.id, 5, 5 FROM payment JOIN paid ON payment_number = 'OLD-' || paid.id`,
    `INSERT INTO accounts (company_id, account_name, account_type, balance)
     SELECT $1, 'Drifted ' || number, 'Expense', 5 FROM generate_series(1, 200) number`,
  ];
  // One after the other, so that each statement sees what those before it have changed.
  for (const statement of statements) await query(statement, [companyId]);
  // Renews the planner's statistics, so the review is planned for the tables as they are now and
  // not as they were before the faults.
  await query('ANALYZE');
}
