// Turns what was given on a church's page into its books and its members' giving records. It runs again and again over the same
// days at Stripe, also twice at once: the payment's id decides what is new.
import type Stripe from 'stripe';
import { addDays } from '../../../frame/common/dates.ts';
import { localDateStr } from '../../../frame/common/local-dates.ts';
import { centsToDecimal, toCents } from '../../../frame/common/money.ts';
import { type Author, actAs } from '../../../frame/server/audit.ts';
import { query, type Runner, type Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { ensureVerticalAccount } from '../../../ledger/server/accounts/posting-accounts.ts';
import { saveTags } from '../../../ledger/server/dimensions/tags.ts';
import { journalTransaction } from '../../../ledger/server/journal/balances.ts';
import { postEntry } from '../../../ledger/server/journal/journal.ts';
import { isDateInClosedYear } from '../../../ledger/server/year-end/closings.ts';
import { openPostingDate } from '../../../ledger/server/year-end/period-lock.ts';
import { authorOfCompany } from '../../../receivables/server/company-author.ts';
import { findUndepositedFunds } from '../../../receivables/server/deposits/undeposited-funds.ts';
import type { GatewayRow } from '../../../receivables/server/gateways/gateway-row.ts';
import { fromMinorUnits } from '../../../receivables/server/gateways/minor-units.ts';
import { feeCentsOf, type StripeGateway } from '../../../receivables/server/gateways/stripe-client.ts';
import type { GivingSync } from '../../common/online-giving.ts';
import { postChurchGifts } from '../church/church-gifts.ts';
import { vMoney } from '../papers/org-paper.ts';
import { type FoundGift, findNewGifts } from './gifts-at-stripe.ts';
import { findMonthlyGiver, matchOrCreateDonor } from './giver.ts';
import { askStripe, getGivingConfig, readLiveCompanies, stripeForCompany } from './giving-config.ts';

/** Read again each time: payments that take days to arrive keep the day on which they began. */
const overlapMs = 14 * 86_400_000;

/**
 * Records gifts first and refunds second. The refund search looks only among recorded gifts, so
 * one given and paid back between two runs has to be in the table before its refund is looked for.
 * Single failures are collected in errors; a failure to reach the lists at Stripe ends the run.
 */
export async function syncOnlineGiving(author: Author): Promise<GivingSync> {
  const { companyId } = author;
  const stripe = await stripeForCompany(companyId);
  const config = await getGivingConfig(companyId);
  // Taken before Stripe is asked, so payments that arrive during the run lie after the stored
  // mark.
  const startedAt = new Date();
  const { id: account } = await askStripe(() => stripe.client.accounts.retrieveCurrent());
  // The mark counts only for the Stripe account it was reached on. After a change of account, or
  // before the first complete run, reading starts from the creation of the settings.
  const readUpTo = (account === config.stripe_account_id && config.read_up_to) || config.created_at;
  // Stripe counts in whole seconds. A mark of 1,800,000,000,000 ms less the overlap of
  // 1,209,600,000 ms gives 1,798,790,400 s.
  const since = Math.floor((readUpTo.getTime() - overlapMs) / 1000);
  const errors: string[] = [];
  const found = await askStripe(() => findNewGifts(stripe.client, companyId, since));
  const recorded = await eachOf(found, errors, (gift) => recordGift(author, stripe, gift));
  const refunds = await askStripe(() => findRefundedGifts(stripe.client, companyId, since));
  const refunded = await eachOf(refunds, errors, (paymentId) => recordRefund(author, stripe, paymentId));
  // What failed is looked for until it succeeds.
  if (errors.length === 0)
    await query('UPDATE ch_giving_config SET stripe_account_id = $2, read_up_to = $3 WHERE company_id = $1', [
      companyId,
      account,
      startedAt,
    ]);
  return { recorded, refunded, errors };
}

/** Answers how many of them were new. One that fails keeps none of the others. */
async function eachOf<Item>(
  items: readonly Item[],
  errors: string[],
  work: (item: Item) => Promise<boolean>,
): Promise<number> {
  let count = 0;
  for (const item of items) {
    try {
      // False is no failure: the gift or refund was already recorded, or its fee is not known yet.
      if (await work(item)) count += 1;
    } catch (error) {
      errors.push((error as Error).message);
    }
  }
  return count;
}

/**
 * Without the expansion latest_charge would be a bare id, and the casts to Stripe.Charge in
 * recordGift and recordRefund would be wrong. The balance transaction shows whether the fee is
 * known.
 */
const readPayment = (client: Stripe, id: string) =>
  client.paymentIntents.retrieve(id, { expand: ['latest_charge.balance_transaction'] });

/**
 * One lock per company, held until the transaction ends. A second run waits here and then finds
 * the rows the first has committed, which is why both callers take it before they look at
 * ch_online_gifts.
 */
const holdOnlineGifts = (client: Transaction, companyId: number) =>
  client.query("SELECT pg_advisory_xact_lock(hashtext('online gifts'), $1)", [companyId]);

/**
 * Reads the payment at Stripe before the transaction opens, so the lock is not held during that
 * call. Donor, booking and gift row are then written together or not at all.
 */
async function recordGift(author: Author, stripe: StripeGateway, found: FoundGift): Promise<boolean> {
  const { companyId } = author;
  const payment = await readPayment(stripe.client, found.paymentId);
  const charge = payment.latest_charge as Stripe.Charge | null;
  // Stripe tells its fee a moment after the payment: the next run has it.
  if (!charge?.balance_transaction) return false;
  const cents = fromMinorUnits(payment.amount_received, payment.currency);
  // What the search found comes first, then the billing details of the charge. Either may stay
  // null; the donor is then matched on what is left.
  const name = found.name || charge.billing_details?.name || null;
  const email = found.email || charge.billing_details?.email || payment.receipt_email;
  // The day of the charge, not of this run. Stripe gives seconds while Date takes milliseconds.
  const givenOn = localDateStr(new Date(charge.created * 1000));
  try {
    return await journalTransaction(async (client) => {
      await holdOnlineGifts(client, companyId);
      const { rowCount } = await client.query(
        'SELECT FROM ch_online_gifts WHERE company_id = $1 AND stripe_payment_id = $2',
        [companyId, found.paymentId],
      );
      // Leaves before a donor is made or anything is posted, so reading the same days again
      // changes nothing.
      if (rowCount > 0) return false;
      const { depositId, feeId } = await givingAccounts(client, companyId, stripe.gateway);
      // The giver of the subscription takes precedence; email and name are compared only if none
      // is found. isNew later sets needs_donor_review, which puts the gift before the office.
      const { donorId, isNew } =
        (await findMonthlyGiver(client, companyId, found.subscriptionId)) ??
        (await matchOrCreateDonor(client, companyId, email, name));
      const donors = await client.query<{ donor_name: string }>('SELECT donor_name FROM donors WHERE id = $1', [
        donorId,
      ]);
      const donor = { id: donorId, name: donors.rows[0]!.donor_name };
      const fee = feeCentsOf(charge);
      // Two days are passed on: givenOn stays the day of the gift, while day, the one for the
      // books, may be later if that period is closed. The gift is posted in full, with the fee
      // handed over separately.
      const posted = await postChurchGifts(
        client,
        author,
        [{ donor_id: donorId, fund_id: found.fundId || null, cents }],
        {
          day: await findOpenDay(client, companyId, givenOn),
          givenOn,
          depositAccountId: depositId,
          label: `Online gift — ${donor.name}`,
          reference: found.paymentId,
          donor,
          linesNameDonor: true,
          fee: { cents: fee, accountId: feeId },
        },
      );
      // Keeps the name and email that came with the payment, not those of the matched donor, so
      // the office can compare them. The ids of the entry and the contribution are what
      // recordRefund and assignDonor later use to find what was booked.
      await client.query(
        `INSERT INTO ch_online_gifts (company_id, stripe_payment_id, stripe_invoice_id, fund_id, donor_id, donor_name,
           donor_email, gross, fee, fee_covered, kind, subscription_id, occurred_at, needs_donor_review, transaction_id,
           contribution_detail_id)
         VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10, $11, $12, to_timestamp($13), $14, $15, $16)`,
        [
          companyId,
          found.paymentId,
          found.invoiceId,
          found.fundId,
          donorId,
          name,
          email,
          centsToDecimal(cents),
          centsToDecimal(fee),
          found.feeCovered,
          found.subscriptionId ? 'recurring' : 'one_time',
          found.subscriptionId,
          charge.created,
          isNew,
          posted.entryIds[0],
          posted.contributions[0]!.id,
        ],
      );
      return true;
    });
  } catch (error) {
    // The message ends up in a list of errors from many gifts, so it has to say by itself which
    // one failed.
    const whose = name || email || 'somebody';
    throw new Error(`${vMoney(centsToDecimal(cents))} from ${whose} on ${givenOn}: ${(error as Error).message}`);
  }
}

/** Where online gifts go, and what Stripe keeps of them. */
export async function givingAccounts(
  client: Transaction,
  companyId: number,
  gateway: Pick<GatewayRow, 'deposit_to_account_id' | 'fee_expense_account_id'>,
): Promise<{ depositId: number; feeId: number }> {
  // The gateway's own setting wins, then undeposited funds, then a bank account. Only when all
  // three are missing is the booking refused.
  const depositId =
    gateway.deposit_to_account_id ??
    (await findUndepositedFunds(client, companyId)) ??
    (await findFirstBank(client, companyId));
  if (depositId === null) throw badRequest('No deposit account: set one on the Stripe gateway or add a bank account.');
  const feeId =
    gateway.fee_expense_account_id ??
    (await ensureVerticalAccount(client, companyId, 'Merchant Processing Fees', 'Expense', 6190));
  return { depositId, feeId };
}

/**
 * Takes the lowest id so that each run picks the same account. IS NOT FALSE also lets in accounts
 * whose is_active is null.
 */
async function findFirstBank(client: Runner, companyId: number): Promise<number | null> {
  const { rows } = await client.query<{ id: number }>(
    'SELECT id FROM accounts WHERE company_id = $1 AND is_bank_account AND is_active IS NOT FALSE ORDER BY id LIMIT 1',
    [companyId],
  );
  return rows[0]?.id ?? null;
}

/** Nobody is here to be asked whether a closed year may open again. */
async function findOpenDay(client: Runner, companyId: number, day: string): Promise<string> {
  // Two hurdles: the period lock may move the day, and the day it yields may lie in a closed year.
  // Then the day after that year's end is tried, through both checks again. For a closed year
  // ending 31 December that is 1 January, and so on until a year is open.
  const { date } = await openPostingDate(companyId, day, client);
  const closed = await isDateInClosedYear(client, companyId, date);
  return closed ? findOpenDay(client, companyId, addDays(closed.fiscalYearEnd, 1)) : date;
}

/** The payments of recorded gifts of which something was paid back since that moment. */
async function findRefundedGifts(client: Stripe, companyId: number, since: number): Promise<string[]> {
  // A set, because several partial refunds name the same payment.
  const ids = new Set<string>();
  // The window goes by when the refund was made, so an old gift is found when its refund is
  // recent. The loop fetches further pages by itself.
  for await (const { payment_intent: intent } of client.refunds.list({ created: { gte: since }, limit: 100 }))
    if (intent) ids.add(typeof intent === 'string' ? intent : intent.id);
  // The Stripe account may hold refunds of other payments; only recorded gifts are kept. Those
  // already paid back in full drop out, while partly refunded ones come up again and recordRefund
  // finds nothing new in them.
  const { rows } = await query<{ id: string }>(
    `SELECT stripe_payment_id AS id FROM ch_online_gifts
     WHERE company_id = $1 AND refunded < gross AND stripe_payment_id = ANY ($2)`,
    [companyId, [...ids]],
  );
  return rows.map((row) => row.id);
}

/**
 * The gift row joined with its fund and donor. gross and refunded are decimal text and go through
 * toCents before any arithmetic; is_booked is false once the entry is voided or gone.
 */
interface RefundedGift {
  id: number;
  fund_id: number;
  donor_id: number;
  donor: string;
  gross: string;
  refunded: string;
  contribution_detail_id: number | null;
  donor_restriction_id: number | null;
  income_account_id: number;
  is_booked: boolean;
}

async function recordRefund(author: Author, stripe: StripeGateway, paymentId: string): Promise<boolean> {
  const { companyId } = author;
  const payment = await readPayment(stripe.client, paymentId);
  // Stripe's running total of everything paid back on the charge, not the latest refund alone.
  const back = fromMinorUnits((payment.latest_charge as Stripe.Charge).amount_refunded, payment.currency);
  return journalTransaction(async (client) => {
    await holdOnlineGifts(client, companyId);
    const { rows } = await client.query<RefundedGift>(
      `SELECT gift.*, donor.donor_name AS donor, donor_restriction_id, income_account_id,
         EXISTS (SELECT FROM transactions WHERE id = gift.transaction_id AND NOT is_voided) AS is_booked
       FROM ch_online_gifts gift JOIN ch_funds fund ON fund.id = fund_id JOIN donors donor ON donor.id = donor_id
       WHERE gift.company_id = $1 AND stripe_payment_id = $2`,
      [companyId, paymentId],
    );
    const gift = rows[0]!;
    // Only the part not yet recorded is booked. If 20.00 of a gift of 100.00 was recorded as
    // refunded and Stripe now says 50.00, that is 5000 - 2000 = 3000 cents. Reading the same
    // refund again gives 0 and ends at the next line.
    const cents = back - toCents(gift.refunded)!;
    if (cents <= 0) return false;
    // Somebody may have taken the gift out of the books before.
    if (gift.is_booked) await bookRefund(client, author, stripe.gateway, gift, cents, paymentId);
    const isWhole = back >= toCents(gift.gross)!;
    // Stores the total, not the difference, since the next run subtracts this value. A partly
    // refunded gift keeps the status 'recorded' and so still counts in the statistics.
    await client.query('UPDATE ch_online_gifts SET refunded = $2, status = $3 WHERE id = $1', [
      gift.id,
      centsToDecimal(back),
      isWhole ? 'refunded' : 'recorded',
    ]);
    // A partial refund lowers the contribution by the new part: 80.00 less 30.00 leaves 50.00. A
    // whole refund voids it instead and leaves its amount standing. A contribution voided earlier
    // stays voided, and a null id matches no row.
    await client.query(
      `UPDATE contribution_details SET updated_at = now(), is_voided = is_voided OR $3,
         amount = CASE WHEN $3 THEN amount ELSE amount - $2 END
       WHERE id = $1`,
      [gift.contribution_detail_id, centsToDecimal(cents), isWhole],
    );
    return true;
  });
}

/**
 * Takes the refund out of the fund's income account and the deposit account. There is no line for
 * the fee, so the fee booked with the gift stays an expense. The entry is dated today, or the next
 * open day, not the day of the gift.
 */
async function bookRefund(
  client: Transaction,
  { companyId, userId }: Author,
  gateway: GatewayRow,
  gift: RefundedGift,
  cents: number,
  reference_number: string,
): Promise<void> {
  const { depositId } = await givingAccounts(client, companyId, gateway);
  const party = { entity_type: 'donor', entity_id: gift.donor_id };
  const description = `Refund of online gift — ${gift.donor}`;
  const amount = centsToDecimal(cents);
  const { id } = await postEntry(client, {
    companyId,
    userId,
    header: {
      transaction_date: await findOpenDay(client, companyId, localDateStr(new Date())),
      description,
      reference_number,
      transaction_type: 'Journal Entry',
      ...party,
    },
    lines: [
      { account_id: gift.income_account_id, debit: amount, memo: description, ...party, entity_name: gift.donor },
      { account_id: depositId, credit: amount, memo: description },
    ],
  });
  // Carries the fund's restriction onto the refund's entry; it is null for a fund without one.
  const tags = { donor_restriction_id: gift.donor_restriction_id };
  await saveTags(client, companyId, 'transaction', id, tags, 'create', 'program');
}

/** Reads what was given on all pages that are live. */
export async function sweepAllOnlineGiving(): Promise<void> {
  // The companies are taken one after another, each in its own try, so trouble with one does not
  // keep the others from being read.
  for (const companyId of await readLiveCompanies()) {
    try {
      const author = await authorOfCompany(companyId);
      // Without a user there is nobody to book as, so the company is passed over without a log
      // line.
      if (author.userId === null) continue;
      const { recorded, refunded, errors } = await actAs(author.actor, () => syncOnlineGiving(author));
      if (recorded + refunded > 0)
        console.log(`✓ Online giving sweep (company ${companyId}): ${recorded} gift(s), ${refunded} refund(s)`);
      // Comes after the success line, so gifts recorded beside failed ones are still reported. The
      // errors then join into one line in the catch below.
      if (errors.length > 0) throw new Error(errors.join('; '));
    } catch (error) {
      console.log(`Online giving sweep skipped for company ${companyId}: ${(error as Error).message}`);
    }
  }
}
