// A law firm as Clio sees it: bills with their client, matter and payments, in the form of its interface, version 4.
import assert from 'node:assert/strict';
import type { IntegrationRelay } from './integration-relay.ts';
import type { CompanySession } from './session.ts';

/**
 * Plays a law firm at Clio whose bills the company's books are to take in. `connectClio` has to
 * come first, since the approval at the relay gives the reference under which the firm then
 * reports. Bills and payments are plain objects; a bill goes into the relay's records, while
 * clients and matters exist there only as parts of a bill.
 */
type Fields = Record<string, any>;

export async function connectClio(books: CompanySession, relay: IntegrationRelay): Promise<ClioFirm> {
  assert.match((await books.post('/api/integrations/connect/clio', {})).body.authorize_url, /^https:/);
  const reference = relay.approve('clio', { account_id: `clio of ${books.companyId}`, display_name: 'Reed & Stone' });
  // Asking for the connection, approving it and refreshing have to follow in this order, and the
  // refresh must complete exactly one connection.
  assert.equal((await books.post('/api/integrations/connections/refresh')).body.completed.length, 1);
  return new ClioFirm(relay, reference);
}

/**
 * Takes cents and gives text with two places: 12345 becomes '123.45'.
 */
const decimal = (cents: number) => (cents / 100).toFixed(2);

export class ClioFirm {
  private readonly relay: IntegrationRelay;
  readonly reference: string;
  private given = 0;

  constructor(relay: IntegrationRelay, reference: string) {
    this.relay = relay;
    this.reference = reference;
  }

  /** A number that Clio gives once. */
  id(): number {
    this.given += 1;
    // Keeps the ids of several firms apart: with the digits 12 in the reference, the first id is
    // 120001. This holds while the digits differ and a firm gives fewer than 10,000 ids.
    return Number(this.reference.replace(/\D/g, '')) * 10_000 + this.given;
  }

  matter(display_number: string | null, description: string | null): Fields {
    return { id: this.id(), display_number, description };
  }

  client(name: string, primary_email_address: string | null = null): Fields {
    return { id: this.id(), name, primary_email_address };
  }

  /**
   * Fees and costs are in cents: 50000 and 2500 give a total of '525.00', of which '500.00' is for
   * services. `fields` is spread last and so replaces any of the values set here.
   */
  bill(day: string, client: Fields, matters: readonly Fields[], fees: number, costs = 0, fields: Fields = {}): Fields {
    const id = this.id();
    const bill = {
      id,
      number: `B${id}`,
      state: 'awaiting_payment',
      issued_at: day,
      created_at: `${day}T09:00:00+00:00`,
      total: decimal(fees + costs),
      balance: decimal(fees + costs),
      sub_total: decimal(fees + costs),
      services_sub_total: decimal(fees),
      tax_sum: '0.0',
      secondary_tax_sum: '0.0',
      client,
      matters,
      allocations: [] as Fields[],
      ...fields,
    };
    // Stored before it is reported, so that the record is there for whoever follows the report.
    this.relay.records.set(`clio bill ${id}`, bill);
    this.report('bill.created', bill);
    return bill;
  }

  /** Part of a bill is paid, from the client's own account or from what the firm holds in trust. */
  pay(day: string, bill: Fields, cents: number, from: 'Operating' | 'Trust' | null = 'Operating'): Fields {
    // The length of the word serves as the account's id, 9 for Operating and 5 for Trust, so
    // payments from the same kind of account share one. Null stays null.
    const source_account = from && { id: from.length, name: `${from} account`, type: from.toUpperCase() };
    const allocation = {
      id: this.id(),
      amount: decimal(cents),
      date: day,
      parent: { type: 'Bill', id: bill.id },
      source_account,
    };
    bill.allocations.push(allocation);
    this.report('bill.updated', bill);
    return allocation;
  }

  /**
   * Tells only the bill's id, so the amounts have to be read from the record.
   */
  report(type: string, bill: Fields): void {
    this.relay.report(this.reference, type, { data: { id: bill.id } });
  }
}
