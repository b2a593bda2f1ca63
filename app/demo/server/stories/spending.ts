// What a firm spends each month: bills that it pays two weeks later, small things by card, and what its owners take out.
import { addDays } from '../../../frame/common/dates.ts';
import type { Purchase } from '../templates/template.ts';
import { advisers, type Cast, idOf, tagsOf } from './people-and-things.ts';
import { cents, dayOf, type Teller } from './teller.ts';

/** What every firm needs, from which account of the month's figures. */
const usualBills = [
  { vendor: 4, day: 1, account: '6100', description: 'Office space rent' },
  { vendor: 3, day: 3, account: '6300', description: 'Software licenses' },
  { vendor: 0, day: 6, account: '6200', description: 'Supplies' },
  { vendor: 1, day: 9, account: '6150', description: 'Power and internet' },
  { vendor: 5, day: 14, account: '6600', description: 'Advertising' },
  { vendor: advisers, day: 18, account: '6700', description: 'Professional advice' },
];
/**
 * Used for a usual bill whose account has no figure in the template's monthly; a figure of 0 is
 * kept as 0.
 */
const utilities = 380;

export async function buy(teller: Teller, cast: Cast, month: string): Promise<void> {
  const { monthly, purchases = [] } = teller.template;
  const usual = usualBills.map((bill): Purchase => ({ ...bill, amount: monthly[bill.account] ?? utilities }));
  // The index runs through both lists, so the usual bills are numbered 1 to 6 and the template's
  // own purchases go on from 7.
  for (const [index, bill] of [...usual, ...purchases].entries()) {
    const bill_date = dayOf(month, bill.day);
    // The joined list isn't sorted by day, so a bill of a later day is skipped and the loop goes
    // on.
    if (bill_date > teller.today) continue;
    const isRent = bill.account === '6100';
    // Rent is the same each month. Other bills vary from 90 to 109 percent, as random(20) gives 0
    // to 19: a figure of 1000 becomes 900 to 1090.
    const unit_price = isRent ? bill.amount : cents(bill.amount * (0.9 + teller.random(20) / 100));
    const vendor_id = cast.vendors[bill.vendor]!;
    const account_id = teller.account(bill.account);
    const id = idOf(
      await teller.post('bills', {
        ...{ vendor_id, bill_date, due_date: addDays(bill_date, 20), ...tagsOf(cast, index) },
        items: [{ description: bill.description, quantity: 1, unit_price, account_id }],
        bill_number: `${month.slice(2, 7).replace('-', '')}-${index + 1}`,
      }),
    );
    // One of them has slipped behind the desk.
    const isForgotten = bill.account === '6150' && month === teller.months.at(-2);
    // Payment comes 15 days after the bill, five before it is due. In a story of one month there
    // is no month before the present, so no bill is forgotten.
    if (!isForgotten) await payBill(teller, vendor_id, id, unit_price, addDays(bill_date, 15));
  }
}

/**
 * Also pays for the goods in stock.ts. The amount is taken as given, so callers pass the bill's
 * whole total to settle it.
 */
export async function payBill(
  teller: Teller,
  vendor_id: number,
  bill_id: number,
  amount: number,
  payment_date: string,
): Promise<void> {
  // A payment that lies ahead is dropped without an error, which leaves recent bills open.
  if (payment_date > teller.today) return;
  await teller.post('bill-payments/batch', {
    ...{ vendor_id, payment_date, payment_account_id: teller.account('1000'), payment_method: 'Check' },
    allocations: [{ bill_id, amount }],
  });
}

/**
 * Shares of the monthly figure for 6500. The days must rise and stay before the 27th, because
 * spendByCard stops at the first one that hasn't come and pays the card on that day.
 */
const cardPurchases = [
  { day: 5, account: '6550', description: 'Lunch with a customer', share: 0.1 },
  { day: 12, account: '6500', description: 'Flight and hotel', share: 0.7 },
  { day: 19, account: '6500', description: 'Train tickets', share: 0.3 },
  { day: 24, account: '6850', description: 'Card fee', share: 0.02 },
];

export async function spendByCard(teller: Teller, month: string): Promise<void> {
  const usual = teller.template.monthly['6500'] ?? 400;
  let spent = 0;
  for (const { day, account, description, share } of cardPurchases) {
    const transaction_date = dayOf(month, day);
    if (transaction_date > teller.today) return;
    // The factor runs from 0.80 to 1.19: with a figure of 400, the flight costs between 224 and
    // 333.20.
    const amount = cents(usual * share * (0.8 + teller.random(40) / 100));
    // Rounded at each step, so that the payment on the 27th equals to the cent what this month put
    // on 2100.
    spent = cents(spent + amount);
    await book(teller, { transaction_date, description, transaction_type: 'Expense' }, [account, '2100', amount]);
  }
  const transaction_date = dayOf(month, 27);
  if (transaction_date > teller.today) return;
  const payment = { transaction_date, description: 'Credit card payment', transaction_type: 'Transfer' };
  await book(teller, payment, ['2100', '1000', spent]);
}

export async function takeOut(teller: Teller, month: string): Promise<void> {
  const transaction_date = dayOf(month, 26);
  const amount = teller.template.monthly['3000'];
  // A template without a figure for 3000, or with 0, has no such entry.
  if (!amount || transaction_date > teller.today) return;
  await book(teller, { transaction_date, description: 'Taken out by the owners' }, ['3000', '1000', amount]);
}

/**
 * One amount serves both sides, so the entry balances.
 */
async function book(
  teller: Teller,
  header: object,
  [debited, credited, amount]: readonly [string, string, number],
): Promise<void> {
  await teller.post('transactions', {
    ...header,
    entries: [
      { account_id: teller.account(debited), debit: amount },
      { account_id: teller.account(credited), credit: amount },
    ],
  });
}
