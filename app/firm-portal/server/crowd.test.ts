// The people of two companies upload, write, read and pay, while the firm lets some of them out and in again and switches what
// they see. Nobody reads anything once they are out, or of the other company, and no invoice is paid twice.
import assert from 'node:assert/strict';
import test from 'node:test';
import { letCrowdTakeSteps } from '../../../tools/testing/crowd.ts';
import { addGateways, startGateways } from '../../../tools/testing/gateways.ts';
import { randomNumbers } from '../../../tools/testing/random-numbers.ts';
import { checkReceivables } from '../../../tools/testing/receivables.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { type Answer, type Caller, type CompanySession, callerWith } from '../../../tools/testing/session.ts';
import { query } from '../../frame/server/database.ts';
import { settleOpenCharges } from '../../receivables/server/gateways/open-charges.ts';

const gateways = await startGateways();
const server = await startTestServer();
const owner = await server.register();
const portal = '/api/firm-portal';
/**
 * `below(n)` draws a whole number from 0 up to n - 1, from a fixed seed. The order in which
 * answers arrive can still differ between runs.
 */
const below = randomNumbers(20_270_103);

interface Client {
  /**
   * Finds the account again in the firm's list of users when this client is let out.
   */
  email: string;
  caller: Caller;
  token: string;
  /** Set once the firm has been told that they are out. */
  isOut: boolean;
}

interface Office {
  /**
   * Also the mark of everything the office writes: it stands in notes, file names, messages and
   * the names of clients. A leak to the other company shows up as this word in an answer.
   */
  name: string;
  books: CompanySession;
  invoices: number[];
  clients: Client[];
}

/**
 * Switches the portal on before it invites anybody, then makes four invoices and lets in four
 * clients.
 */
async function openOffice(name: string): Promise<Office> {
  const books = await owner.createCompany(name);
  await addGateways(books);
  await books.put(`${portal}/settings/${books.companyId}`, { is_portal_enabled: true });
  const customer_id = (await books.post('/api/customers', { customer_name: `Customer of ${name}` })).body.id;
  const invoices: number[] = [];
  for (let count = 0; count < 4; count += 1) {
    // Each invoice is over 100, so the amounts drawn later can pay it in full, in part, or ask for
    // more than is left.
    const invoice = { customer_id, invoice_date: '2026-03-05', notes: name, items: [{ unit_price: 100 }] };
    invoices.push((await books.post('/api/invoices', invoice)).body.id);
  }
  const office = { name, books, invoices, clients: [] as Client[] };
  for (let count = 0; count < 4; count += 1) await letIn(office, `${name}-${count}@example.org`);
  return office;
}

/**
 * Goes the way of a real person: the firm invites, and somebody without a session registers with
 * the code. It returns false if either step is refused. The newcomer is added as a new entry,
 * while one who was let out stays in the list, so that the old token goes on being tried.
 */
async function letIn(office: Office, email: string): Promise<boolean> {
  const { companyId } = office.books;
  const { body } = await office.books.post(`${portal}/invitations`, { companyId, email });
  if (!body.invitation) return false;
  const path = `${portal}/invite/${body.invitation.invitation_code}/register`;
  const answer = await callerWith(server.url).post(path, { password: 'long enough', clientName: office.name });
  if (answer.status !== 200) return false;
  const { token } = answer.body;
  const caller = callerWith(server.url, { Authorization: `Bearer ${token}` });
  office.clients.push({ email, token, caller, isOut: false });
  return true;
}

const offices = [await openOffice('Anchor'), await openOffice('Beacon')];
/**
 * Gives undefined for an empty list in spite of its type, which the step that lets people out
 * checks for.
 */
const oneOf = <T>(items: readonly T[]): T => items[below(items.length)]!;

/** Whoever was out before the request began gets nothing, and everybody else only what is their own company's. */
async function asClient(ask: (client: Client, office: Office) => Promise<Answer>): Promise<Answer> {
  const office = oneOf(offices);
  const client = oneOf(office.clients);
  // Noted before the request leaves. Somebody may be let out while it is on its way, and then both
  // an answer and a refusal are right. Read afterwards, the flag would demand a 401 of a request
  // that was answered in time.
  const wasOut = client.isOut;
  const answer = await ask(client, office);
  if (wasOut) assert.equal(answer.status, 401);
  const other = offices.find((each) => each !== office)!;
  assert.ok(!JSON.stringify(answer.body).includes(other.name), `${office.name} reads of ${other.name}`);
  return answer;
}

test('nobody reads what is not theirs, and nothing is paid twice, whatever the firm changes meanwhile', async () => {
  gateways.cards = { pm_bad: 'declined' };
  // About one payment call in twelve meets this fate, so that charges with an unclear outcome come
  // up too.
  gateways.fate = ({ path }) => (path.includes('payment_intents') && below(12) === 0 ? 'late' : undefined);
  // Returns a step and does not run it: client and office are drawn anew each time the step is
  // taken.
  const read = (path: string) => () => asClient(({ caller }) => caller.get(`${portal}/${path}`));
  await letCrowdTakeSteps(12, {
    upload: () =>
      asClient(({ caller }, { name }) =>
        caller.post(`${portal}/client/documents`, { fileName: `${name}.txt`, fileData: btoa(name) }),
      ),
    write: () => asClient(({ caller }, { name }) => caller.post(`${portal}/client/messages`, { message: name })),
    'read documents': read('client/documents'),
    'read messages': read('client/messages'),
    'read invoices': read('client/invoices'),
    'read a report': read('reports/balance-sheet'),
    'read an invoice': () =>
      asClient(async ({ caller }, office) => {
        // Half of the requests ask for an invoice of the other company with a valid session of
        // this one. Those must not succeed, whichever refusal they get.
        const isOwn = below(2) === 0;
        const { invoices } = isOwn ? office : offices.find((each) => each !== office)!;
        const answer = await caller.get(`${portal}/client/invoices/${oneOf(invoices)}`);
        assert.ok(isOwn || answer.status !== 200);
        return answer;
      }),
    pay: async () => {
      // Whoever waits for minutes here would be a test that does.
      await query('DELETE FROM attempt_counters');
      return asClient(async ({ caller }, { invoices }) => {
        // Drawn once for both sendings below, so that a repeated payment carries the same key and
        // the same amount.
        const body = { amount: oneOf(['100.00', '40.00', '25.00']), request_key: `key-${below(1_000_000_000)}` };
        const path = `${portal}/client/invoices/${oneOf(invoices)}/pay`;
        // The card is drawn for each sending, so a repeat under the same key may come with another
        // one. Two of three draws are the good card.
        const pay = () => caller.post(path, { ...body, payment_method_id: oneOf(['pm_good', 'pm_good', 'pm_bad']) });
        // In one case of three the payment is sent twice at the same moment. Only the first answer
        // goes on to the checks; that the pair took the money once is shown at the end.
        const [answer] = await Promise.all(below(3) ? [pay()] : [pay(), pay()]);
        // With late gateways a 502 is an expected outcome here, so it is passed on as an ordinary
        // refusal.
        return answer.status === 502 ? { ...answer, status: 409 } : answer;
      });
    },
    'let out and in': async () => {
      const office = oneOf(offices);
      // Only those who are still in are drawn, and there may be none.
      const client = oneOf(office.clients.filter(({ isOut }) => !isOut));
      if (!client) return false;
      const { users } = (await office.books.get(`${portal}/users/${office.books.companyId}`)).body;
      const user = users.find((each: { email: string }) => each.email === client.email);
      // Another step may have let out the same person since the draw. Then the user is missing or
      // the deletion is refused, and this step ends without changing the flag.
      if (!user || (await office.books.delete(`${portal}/users/${user.id}`)).status !== 200) return false;
      // Set only after the server has confirmed, and before the next await: a request that begins
      // from here on must get a 401.
      client.isOut = true;
      return letIn(office, client.email);
    },
    switch: () => {
      const { books } = oneOf(offices);
      // Documents and reports are each off in about one switch of three, independently of each
      // other.
      const settings = { is_portal_enabled: true, show_documents: below(3) > 0, show_financials: below(3) > 0 };
      return books.put(`${portal}/settings/${books.companyId}`, settings);
    },
  });

  // The gateway answers normally again, so that what was left open can be settled.
  gateways.fate = () => undefined;
  // Unsettled charges are made five minutes older, so that settling meets them as old ones without
  // a wait.
  await query("UPDATE gateway_charges SET created_at = created_at - interval '5 minutes' WHERE settled_at IS NULL");
  await settleOpenCharges();
  const { rows: surplus } = await query('SELECT invoice_number FROM invoices WHERE amount_paid > total_amount');
  assert.deepEqual(surplus, []);
  for (const { books } of offices) await checkReceivables(books.companyId);
  // What the gateway itself says it has taken, which is then held against the books.
  const taken = [...gateways.things.values()].filter(
    ({ id, status }) => id.startsWith('pi_') && status === 'succeeded',
  );
  // UNION ALL keeps duplicates, and the check needs them: a payment booked twice makes this list
  // longer than the gateway's, and one that got lost makes it shorter. Money that could not be
  // booked on an invoice counts as well, as long as it is recorded.
  const { rows: booked } = await query<{ id: string }>(
    `SELECT gateway_transaction_id AS id FROM customer_payments WHERE gateway_transaction_id IS NOT NULL
     UNION ALL
     SELECT gateway_transaction_id FROM gateway_payments_unbooked`,
  );
  assert.deepEqual(booked.map(({ id }) => id).toSorted(), taken.map(({ id }) => id).toSorted());
});
