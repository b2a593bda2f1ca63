// A small church, for tests of its giving.
import type { CompanySession } from './session.ts';

/**
 * Reads the accounts and funds that the company already has and answers their ids, so that a test
 * can enter gifts at once. Nothing is added until `member` is called, which posts one member per
 * call and answers the new id.
 */
export async function openChurch(books: CompanySession, bankName = 'Business Checking') {
  const accounts = (await books.get('/api/accounts')).body as { id: number; account_name: string }[];
  // A `bankName` that no account bears fails here, on reading `id` of undefined.
  const bank = accounts.find((account) => account.account_name === bankName)!.id;
  const funds = (await books.get('/api/church/funds')).body as {
    id: number;
    name: string;
    donor_restriction_id: number;
    income_account_id: number;
  }[];
  const fund = (name: string) => funds.find((each) => each.name === name)!;
  const member = async (donor_name: string, further: object = {}) =>
    (await books.post('/api/church/members', { donor_name, ...further })).body.id as number;
  return {
    bank,
    fund,
    general: fund('General Fund').id,
    missions: fund('Missions').id,
    building: fund('Building Fund').id,
    member,
  };
}
