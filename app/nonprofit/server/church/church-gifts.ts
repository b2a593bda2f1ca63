// Gifts to the funds of a church, counted on Sunday or arriving between the services.
import { readAmount, readDate, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Runner, Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { postOnce } from '../../../ledger/server/journal/balances.ts';
import type { Fund } from '../../common/church.ts';
import type { Contribution } from '../../common/gifts.ts';
import { findDonor, type RecordedGift } from '../gifts/contributions.ts';
import { type GiftPosting, type PostedGifts, postGifts } from '../gifts/gift-writer.ts';
import { vMoney } from '../papers/org-paper.ts';
import { loadChurchFunds } from './funds.ts';

export interface FundGift {
  /** Null for loose cash. */
  donor_id: number | null;
  /**
   * Null is allowed by the type but not by the posting: requireFund refuses it.
   */
  fund_id: number | null;
  /**
   * Whole cents, so 25.50 is 2550.
   */
  cents: number;
  /** Behind the fund's name in the memo. */
  note?: string;
  details?: Partial<Contribution>;
}

/** Posts gifts to funds, active or not. */
export async function postChurchGifts(
  client: Transaction,
  author: Author,
  gifts: readonly FundGift[],
  posting: Omit<GiftPosting, 'describe'>,
): Promise<PostedGifts> {
  // Read through the caller's transaction, and once for all gifts, so that a long count doesn't
  // ask for its funds one by one.
  const funds = new Map((await loadChurchFunds(author.companyId, client)).map((fund) => [fund.id, fund]));
  const given = gifts.map(({ donor_id, fund_id, cents, note = '', details }) => {
    const fund = requireFund(funds, fund_id);
    // The given details are spread first, so the fund's id and memo set here win over any that a
    // caller passes along.
    return {
      donor_id,
      cents,
      income_account_id: fund.income_account_id!,
      restriction_id: fund.donor_restriction_id,
      purpose: fund.name,
      details: { ...details, church_fund_id: fund.id, memo: fund.name + note },
    };
  });
  return postGifts(client, author, given, {
    ...posting,
    // Only the first of the gifts handed in is looked at: without a restriction the text is
    // Unrestricted, otherwise the fund's name, set as purpose above.
    describe: ([first]) => (first!.restriction_id === null ? 'Unrestricted' : first!.purpose!),
  });
}

/**
 * Null and an unknown id get the same refusal. The check for an income account is what lets
 * postChurchGifts treat that id as present.
 */
function requireFund(funds: ReadonlyMap<number, Fund>, id: number | null): Fund {
  const fund = id === null ? undefined : funds.get(id);
  if (!fund) throw badRequest('Every gift needs a valid fund');
  if (fund.income_account_id === null) throw badRequest(`Fund "${fund.name}" has no income account`);
  return fund;
}

export async function requireBank(
  client: Runner,
  companyId: number,
  accountId: number | null,
  sentence: string,
): Promise<number> {
  // No columns are selected because only the row count matters. Null equals nothing in SQL, so a
  // missing account is refused too, and the id returned below is surely a number.
  const { rowCount } = await client.query(
    'SELECT FROM accounts WHERE id = $1 AND company_id = $2 AND is_bank_account',
    [accountId, companyId],
  );
  if (rowCount === 0) throw badRequest(sentence);
  return accountId!;
}

/** A gift that arrives by itself, such as a mailed check. */
export function recordChurchGift(author: Author, body: unknown): Promise<RecordedGift> {
  const { companyId, actor } = author;
  const fields = fieldsOf(body);
  const [donorId, fundId, accountId] = [fields.donor_id, fields.fund_id, fields.deposit_account_id].map(readId);
  if (!donorId || !fundId || !accountId) throw badRequest('Member, fund and deposit account are required');
  const cents = readAmount(fields.amount);
  if (cents === null) throw badRequest('Amount must be greater than zero');
  // Only an empty date becomes today; one that can't be read is refused, so a typing error doesn't
  // land on the wrong day.
  const day = isEmptyField(fields.gift_date) ? todayLocal() : readDate(fields.gift_date);
  if (!day) throw badRequest('A valid date is required');
  const memo = readText(fields.memo);
  const note = memo ? ` — ${memo}` : '';
  // The fields are read before this, so bad input is refused before any work in the transaction;
  // the donor and the bank account are checked inside it.
  return postOnce(companyId, body, async (client) => {
    const donor = await findDonor(client, companyId, donorId, 'Member not found');
    await requireBank(client, companyId, accountId, 'Deposit account must be one of your bank accounts');
    const gift = { donor_id: donorId, fund_id: fundId, cents, note };
    const posted = await postChurchGifts(client, author, [gift], {
      day,
      depositAccountId: accountId,
      label: `Gift — ${donor.donor_name}`,
      reference: readText(fields.check_number),
      donor: { id: donorId, name: donor.donor_name },
    });
    const contribution = posted.contributions[0]!;
    // Takes the note off again to get the fund's name: "General — Easter" has 16 characters and
    // the note 9, which leaves "General". The end is computed because slice(0, -0) would give an
    // empty text when there is no note.
    const fund = contribution.memo!.slice(0, contribution.memo!.length - note.length);
    const summary = `Gift ${vMoney(centsToDecimal(cents))} from ${donor.donor_name} to ${fund}`;
    auditChange(client, companyId, actor, 'contribution', contribution.id, 'create', summary);
    return { contribution, transaction_id: posted.entryIds[0]!, reopenedYears: posted.reopenedYears };
  });
}
