// A trade business as Jobber sees it: clients, jobs, what was billed for them and how it was paid. Records are those of its GraphQL
// schema (2025-04-16); notices name a record and say nothing of it.
import assert from 'node:assert/strict';
import type { IntegrationRelay, RelayEvent } from './integration-relay.ts';
import type { CompanySession } from './session.ts';

type Fields = Record<string, any>;

export interface NewClient {
  name: string;
  email?: string;
  postcode?: string;
  city?: string;
}

/**
 * Tests count in cents, the records of invoices and payments in units: 12345 becomes 123.45.
 */
const decimal = (cents: number) => cents / 100;

/** Connects a company with an account of its own there. */
export async function connectJobber(books: CompanySession, relay: IntegrationRelay): Promise<JobberAccount> {
  // This leaves a pending connection at the relay, which `approve` needs to find. The refresh
  // afterwards lets the company learn of the approval.
  assert.match((await books.post('/api/integrations/connect/jobber', {})).body.authorize_url, /^https:/);
  // The relay passes waiting events on to the latest connection of the same account, so each
  // company needs an account id of its own.
  const account = { account_id: `jobber of ${books.companyId}`, display_name: 'Pipes & Drains' };
  const reference = relay.approve('jobber', account);
  assert.equal((await books.post('/api/integrations/connections/refresh')).body.completed.length, 1);
  return new JobberAccount(relay, reference);
}

/** Saves what is suggested, with a clearing account of its own. Tips lie where sales tax does. */
export async function chooseJobberAccounts(books: CompanySession): Promise<Record<string, number>> {
  const clearing = (await books.post('/api/integrations/jobber/clearing-account')).body.account.id;
  const { suggested } = (await books.get('/api/integrations/jobber/mapping')).body;
  const tips = { tip_liability_account_id: suggested.tax_liability_account_id };
  // Later parts win: the tips and the new clearing account replace whatever was suggested for
  // them.
  const mapping = { ...suggested, ...tips, clearing_account_id: clearing };
  const answer = await books.put('/api/integrations/jobber/mapping', {
    mapping,
    options: { uses_jobber_payments: true },
  });
  assert.equal(answer.status, 200, JSON.stringify(answer.body));
  return mapping;
}

/**
 * Amounts come in as cents. Each method stores its record at the relay before it reports it, so
 * whoever follows a notice finds the record there.
 */
export class JobberAccount {
  private readonly relay: IntegrationRelay;
  readonly reference: string;
  private given = 0;
  /** Card money that waits for its payout. */
  private held = 0;
  /**
   * Stays complete after the relay has dropped acknowledged events, so tests can repeat or compare
   * them.
   */
  readonly reported: RelayEvent[] = [];

  constructor(relay: IntegrationRelay, reference: string) {
    this.relay = relay;
    this.reference = reference;
  }

  private add(type: string, object: string, fields: Fields): Fields {
    this.given += 1;
    // Keeps accounts at one relay apart: the fifth record of connection-3 gets 30005. This holds
    // for up to 9999 records each.
    const number = Number(this.reference.replace(/\D/g, '')) * 10_000 + this.given;
    const record = { id: Buffer.from(`gid://Jobber/${type}/${number}`).toString('base64'), number, ...fields };
    // The key has the form that the relay looks up. The record is stored itself, not as a copy, so
    // a test that changes it changes what is handed out next.
    this.relay.records.set(`jobber ${object} ${record.id}`, record);
    return record;
  }

  report(topic: string, record: Fields): void {
    const event = { topic, accountId: 'A1', itemId: record.id, occurredAt: new Date().toISOString() };
    this.reported.push(this.relay.report(this.reference, topic, event));
  }

  addClient({ name, email = '', postcode, city }: NewClient): Fields {
    const client = this.add('Client', 'client', {
      name,
      companyName: '',
      firstName: '',
      lastName: '',
      isCompany: false,
      email,
      emails: email ? [{ address: email }] : [],
      phones: [{ number: '555 0100' }],
      billingAddress: { street: '1 Pier Road', city, province: 'ME', postalCode: postcode, country: 'US' },
    });
    this.report('CLIENT_CREATE', client);
    return client;
  }

  addJob(title: string, client: Fields): Fields {
    // Read before `add` counts on, so it equals the record's place in the count. Jobs are not
    // reported; they are found through the invoices that name them.
    return this.add('Job', 'job', { jobNumber: this.given + 1, title, jobStatus: 'active', client: { id: client.id } });
  }

  bill(
    day: string,
    client: Fields,
    jobs: readonly Fields[],
    work: number,
    more: { tax?: number; tip?: number } = {},
  ): Fields {
    const { tax = 0, tip = 0 } = more;
    // Work of 10000, tax of 550 and a tip of 1000 give a total of 115.5. The issue time of 23:30
    // at -05:00 is already the next day in UTC, so a date taken in UTC would be one day late.
    const invoice = this.add('Invoice', 'invoice', {
      invoiceNumber: String(500 + this.given),
      invoiceStatus: 'AWAITING_PAYMENT',
      issuedDate: `${day}T23:30:00-05:00`,
      dueDate: day,
      amounts: {
        subtotal: decimal(work),
        taxAmount: decimal(tax),
        discountAmount: 0,
        tipsTotal: decimal(tip),
        total: decimal(work + tax + tip),
      },
      jobs: { nodes: jobs.map(({ id }) => ({ id })) },
      client: { id: client.id },
    });
    this.report('INVOICE_CREATE', invoice);
    return invoice;
  }

  pay(
    day: string,
    invoice: Fields,
    cents: number,
    type = 'JobberPaymentsCreditCardPaymentRecord',
    fields: Fields = {},
  ): Fields {
    // Only payments through Jobber wait for a payout; others, such as cheques, leave the held
    // money alone.
    if (type.startsWith('JobberPayments')) this.held += cents;
    const payment = this.add('Payment', 'payment', {
      __typename: type,
      entryDate: `${day}T10:00:00-05:00`,
      amount: decimal(cents),
      paymentType: type.startsWith('JobberPayments') ? 'JOBBER_PAYMENTS' : 'CHEQUE',
      invoice: { id: invoice.id, invoiceNumber: invoice.invoiceNumber },
      client: invoice.client,
      allocations: { nodes: [{ amount: decimal(cents), invoice: { id: invoice.id } }] },
      ...fields,
    });
    this.report('PAYMENT_CREATE', payment);
    return payment;
  }

  refund(day: string, payment: Fields, cents: number): Fields {
    const type = payment.__typename.startsWith('JobberPayments')
      ? 'JobberPaymentsRefundPaymentRecord'
      : 'RefundPaymentRecord';
    // The held money is reduced here, because `pay` is called with 0 cents below and adds nothing.
    // The negative amount reaches the record through the fields, which override that 0.
    if (type.startsWith('JobberPayments')) this.held -= cents;
    const fields = { amount: decimal(-cents), adjustmentType: 'REFUND', refundedPaymentRecord: { id: payment.id } };
    // A payment keeps only the id and number of its invoice, so the client is put back for `pay`
    // to copy.
    return this.pay(day, { ...payment.invoice, client: payment.client }, 0, type, fields);
  }

  /** Sends to the bank what waits. Answers what arrives there. */
  payOut(day: string, status = 'PAID'): { payout: Fields; net: number } {
    // The fee is taken from what is left after refunds: 10000 held less 5000 refunded costs 145,
    // and 4855 arrives.
    const fee = Math.round(this.held * 0.029);
    const net = this.held - fee;
    // Unlike invoices and payments, a payout states its amounts in cents.
    const payout = this.add('Payout', 'payout', {
      identifier: `PO-${this.given}`,
      status,
      currency: 'usd',
      created: `${day}T01:00:00Z`,
      arrivalDate: day,
      grossAmount: this.held,
      feeAmount: fee,
      netAmount: net,
    });
    // Emptied whatever the status is, so the next payout holds only later payments and refunds.
    this.held = 0;
    this.report('PAYOUT_CREATE', payout);
    return { payout, net };
  }
}
