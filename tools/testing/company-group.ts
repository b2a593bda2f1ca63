// Two companies of one owner that trade with each other and with others, for tests and screens of consolidated books.
import { query } from '../../app/frame/server/database.ts';
import type { Answer, CompanySession, Session } from './session.ts';

export interface TradingCompany extends CompanySession {
  name: string;
  /** By the name of the account. */
  accounts: Record<string, number>;
  /** Bills somebody: the sister company, or else a customer of that name. Answers the invoice's id. */
  sell(to: TradingCompany | string, date: string, amount: number, more?: object): Promise<number>;
  /** Enters a bill, on the account that is named. */
  buy(from: TradingCompany | string, date: string, amount: number, account: string, more?: object): Promise<number>;
}

export async function openTradingCompany(owner: Session, name: string): Promise<TradingCompany> {
  const session = await owner.createCompany(name);
  const { rows } = await query<{ id: number; account_name: string }>(
    'SELECT id, account_name FROM accounts WHERE company_id = $1',
    [session.companyId],
  );
  const accounts = Object.fromEntries(rows.map((account) => [account.account_name, account.id]));
  const parties = new Map<string, Promise<number>>();
  const party = (kind: 'customer' | 'vendor', other: TradingCompany | string): Promise<number> => {
    const [called, partner] = typeof other === 'string' ? [other, null] : [other.name, other.companyId];
    const known = parties.get(kind + called);
    if (known) return known;
    const body = { [`${kind}Name`]: called, intercompanyPartnerCompanyId: partner };
    const added = session.post(`/api/${kind}s`, body).then((answer) => done(answer).id as number);
    parties.set(kind + called, added);
    return added;
  };
  return Object.assign(session, {
    name,
    accounts,
    sell: async (to: TradingCompany | string, invoice_date: string, amount: number, more = {}) => {
      const customer_id = await party('customer', to);
      const items = [{ description: 'Flour', unit_price: amount }];
      return done(await session.post('/api/invoices', { customer_id, invoice_date, items, ...more })).id;
    },
    buy: async (from: TradingCompany | string, bill_date: string, amount: number, account: string, more = {}) => {
      const vendor_id = await party('vendor', from);
      const items = [{ description: 'Flour', unit_price: amount, account_id: accounts[account] }];
      return done(await session.post('/api/bills', { vendor_id, bill_date, items, ...more })).id;
    },
  });
}

/** The body of an answer that has to be a good one. */
export function done({ status, body }: Answer): any {
  if (status < 300) return body;
  throw new Error(`The server answered ${status}: ${JSON.stringify(body)}`);
}
