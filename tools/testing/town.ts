// A small government with its funds, for tests.
import type { CompanySession, Session } from './session.ts';

/**
 * Sets up a general fund and further funds, each a company of its own, and books entries in them
 * by account name. The general company comes first, then the group that names it as parent, and
 * only then can funds be added through it. Accounts are read once, when a fund is opened, so later
 * ones are missing from the map.
 */
export interface TownFund {
  books: CompanySession;
  /** By their names. */
  accounts: Record<string, number>;
  /** Posts an entry and fails if it is refused. */
  book(date: string, debit: string, credit: string, amount: number): Promise<number>;
}

export async function openTown(owner: Session, name = 'Harbour Town') {
  const general = await owner.createCompany(name, { reporting_standard: 'gasb' });
  const group = { name: `${name} — Funds`, parent_company_id: general.companyId, group_type: 'government_entity' };
  await expect201(general.post('/api/consolidation-groups', { ...group, fund_accounting_enabled: true }));
  const add = async (fund: string, fund_type: string) =>
    openFund(owner.inCompany((await expect201(general.post('/api/funds', { name: fund, fund_type }))).id));
  return { general: await openFund(general), add };
}

async function openFund(books: CompanySession): Promise<TownFund> {
  const rows = (await books.get('/api/accounts')).body as { id: number; account_name: string }[];
  // Of two accounts with one name, the later in the answer wins.
  const accounts = Object.fromEntries(rows.map((account) => [account.account_name, account.id]));
  const book = async (transaction_date: string, debit: string, credit: string, amount: number) => {
    // Both lines carry the same amount, so 50 gives debit 50 and credit 50.
    const entries = [
      { account_id: accounts[debit], debit: amount },
      { account_id: accounts[credit], credit: amount },
    ];
    return (await expect201(books.post('/api/transactions', { transaction_date, entries }))).id as number;
  };
  return { books, accounts, book };
}

async function expect201(call: Promise<{ status: number; body: any }>) {
  const { status, body } = await call;
  // Even a 200 throws, so setup stops at the first step that created nothing.
  if (status !== 201) throw new Error(`${status}: ${JSON.stringify(body)}`);
  return body;
}
