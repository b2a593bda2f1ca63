// How soon the assistant's words reach people who ask at the same time, and what it reads of large books.
import { setTimeout as delay } from 'node:timers/promises';
import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { startLanguageModel } from '../testing/language-model.ts';
import { type CompanySession, register } from '../testing/session.ts';
import { fillBooks } from './books.ts';
import { startProcess } from './processes.ts';
import { median, medianMs, report } from './report.ts';

const runs = 9;
const askers = 20;
const pieces = 50;
const pieceEveryMs = 40;

export async function run(): Promise<void> {
  const model = await startLanguageModel();
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  try {
    const owner = await register(addresses.url);
    await owner.post('/api/ai/agent-config', { byo_enabled: true, api_key: 'sk-bench' });
    const books = await owner.createCompany();
    // A function, because a generator can be read only once: each question needs one of its own.
    model.answer = () => ({ text: tellTime() });
    // All ask at the same moment, so the delays show what the server does to one answer while it
    // passes on the others.
    const delays = await Promise.all(Array.from({ length: askers }, () => measureWords(addresses.url, books)));
    report({
      what: `From a word of the model to whoever asks, with ${askers} people asking`,
      value: median(delays.flat()),
      unit: 'ms',
      atMost: 50,
    });
    // Filled only after the delays were measured; the tools below are the ones that have to cope
    // with large books.
    await fillBooks(books.companyId);
    await fillParties(books.companyId);
    await measureTools(books);
  } finally {
    // Also after a failure, or the open connections and the server's process would outlive the
    // measurement.
    await closeDatabase();
    await stop();
  }
}

/**
 * Each piece is the time at which it was made. The model answers from this process, so the reader
 * can subtract that time from its own clock. The 50 pieces, 40 ms apart, keep an answer open for
 * about two seconds, long enough for the 20 answers to overlap.
 */
async function* tellTime(): AsyncGenerator<string> {
  for (let piece = 0; piece < pieces; piece += 1) {
    yield `${performance.now()} `;
    await delay(pieceEveryMs);
  }
}

/** How old each piece is when it arrives. */
async function measureWords(url: string, { token, companyId }: CompanySession): Promise<number[]> {
  const answer = await fetch(`${url}/api/ai/agent-turn`, {
    method: 'POST',
    headers: {
      Accept: 'application/x-ndjson',
      'Content-Type': 'application/json',
      Authorization: `Bearer ${token}`,
      'X-Company-ID': String(companyId),
    },
    body: JSON.stringify({ messages: [{ role: 'user', content: 'What time is it?' }] }),
  });
  // A piece that says 1000.5 and is read at 1012.5 is 12 ms old. Lines of the stream that carry no
  // such number are passed over.
  const ages: number[] = [];
  for await (const part of answer.body!.pipeThrough(new TextDecoderStream()))
    for (const [, told] of part.matchAll(/^\{"text":"([\d.]+) "\}$/gm)) ages.push(performance.now() - Number(told));
  // A median of fewer pieces would look like a result although part of the answer was not
  // measured.
  if (ages.length < pieces) throw new Error(`Only ${ages.length} pieces arrived`);
  return ages;
}

/** 100,000 customers, of whom each fifth owes an invoice, and 5,000 vendors with a bill. */
async function fillParties(companyId: number): Promise<void> {
  // `id % 60` spreads the due dates from 30 days ago into the coming weeks. Of the invoices, whose
  // ids are multiples of 5, it gives 0, 5 and so on up to 55: those below 30 are overdue, the
  // others are not, so the search for overdue ones has something to leave out.
  await query(
    `WITH customer AS (
       INSERT INTO customers (company_id, customer_name)
       SELECT $1, 'Customer ' || number FROM generate_series(1, 100000) number RETURNING id
     )
     INSERT INTO invoices (company_id, customer_id, invoice_number, invoice_date, due_date, total_amount, status)
     SELECT $1, id, 'I' || id, current_date - 60, current_date - 30 + id % 60, 100, 'sent' FROM customer WHERE id % 5 = 0`,
    [companyId],
  );
  await query(
    `WITH vendor AS (
       INSERT INTO vendors (company_id, vendor_name)
       SELECT $1, 'Vendor ' || number FROM generate_series(1, 5000) number RETURNING id
     )
     INSERT INTO bills (company_id, vendor_id, bill_number, bill_date, due_date, total_amount, status)
     SELECT $1, id, 'B' || id, current_date - 60, current_date - 30 + id % 60, 100, 'unpaid' FROM vendor`,
    [companyId],
  );
  // Gives the planner the new sizes of the tables; with the old statistics it could choose plans
  // made for nearly empty ones.
  await query('VACUUM ANALYZE');
}

async function measureTools(books: CompanySession): Promise<void> {
  const inputs: [name: string, input: object][] = [
    ['get_financial_summary', {}],
    ['get_account_balance', { name_query: 'expenses 19' }],
    ['find_party', { kind: 'customer', name_query: 'customer 9999' }],
    ['find_party', { kind: 'vendor', name_query: 'vendor 499' }],
    ['query_books', { kind: 'overdue_invoices' }],
    ['query_books', { kind: 'unpaid_bills' }],
    ['query_books', { kind: 'recent_transactions' }],
  ];
  for (const [name, input] of inputs) {
    // The status is checked in each run, as a refused request would otherwise count as a very fast
    // one.
    const use = async () => {
      const { status, body } = await books.post('/api/ai/agent-tool', { name, input });
      if (status !== 200) throw new Error(`${status}: ${JSON.stringify(body)}`);
    };
    // The values of the input tell apart the runs of one tool, as in "find_party vendor vendor
    // 499".
    const what = `The assistant's ${[name, ...Object.values(input)].join(' ')}`;
    report({ what, value: await medianMs(runs, use), unit: 'ms', atMost: 150 });
  }
}
