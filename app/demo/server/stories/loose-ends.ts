// A little of what else people find in the books of a firm: sales at the counter, a contract over a year, receipts on paper
// and what the assistant has prepared.
import { addDays, addMonths, formatDateOnPaper } from '../../../frame/common/dates.ts';
import { PdfPaper } from '../../../frame/server/pdf.ts';
import { type Cast, idOf } from './people-and-things.ts';
import type { Teller } from './teller.ts';

/**
 * Adds counter sales, a prepaid contract, two paper receipts and a staged check to books that
 * already exist. The steps hand nothing to each other, but they need the ids in the cast and the
 * accounts that the teller knows, so the company's lists must be made first. Dates count back from
 * today, except for the contract, which starts with the last of the teller's months.
 */
export async function leaveLooseEnds(teller: Teller, cast: Cast): Promise<void> {
  await sellAtTheCounter(teller, cast);
  await contractForYear(teller, cast);
  await keepReceipts(teller);
  await prepareCheck(teller);
}

async function sellAtTheCounter(teller: Teller, { customers, products, salesTax }: Cast): Promise<void> {
  // Sorts a copy, because the order of cast.products carries meaning elsewhere: the first three
  // are sold on another account.
  const cheapest = products.toSorted((one, other) => one.price - other.price)[0]!;
  // The days also pick the customer: with seven customers, 9, 6 and 2 days ago give places 2, 6
  // and 2.
  for (const daysAgo of [9, 6, 2])
    await teller.post('sales-receipts', {
      ...{ receipt_date: addDays(teller.today, -daysAgo), payment_method: 'Credit Card' },
      ...{ customer_id: customers[daysAgo % customers.length], deposit_account_id: teller.account('1000') },
      items: [{ product_id: cheapest.id, description: cheapest.name, quantity: 1, unit_price: cheapest.price }],
      ...salesTax,
    });
}

async function contractForYear(teller: Teller, { customers }: Cast): Promise<void> {
  const deferred = { accountNumber: '2450', accountName: 'Deferred Revenue', accountType: 'Other Current Liability' };
  const deferred_revenue_account_id = idOf(await teller.post('accounts', deferred));
  const start_date = teller.months.at(-1)!;
  // The whole sum is owed as service at first, so it goes to the deferred account and not to
  // income.
  await teller.post('transactions', {
    transaction_date: start_date,
    description: 'Service agreement, paid for a year',
    entries: [
      { account_id: teller.account('1000'), debit: 6000 },
      { account_id: deferred_revenue_account_id, credit: 6000 },
    ],
  });
  // Uses the same deferred account as the entry above, so that income can be drawn from it: 6000
  // over twelve months is 500 a month. A start on 2026-06-01 ends on 2027-05-31.
  await teller.post('revenue-recognition/contracts', {
    ...{ contract_name: 'Service agreement', customer_id: customers[2], contract_value: 6000 },
    ...{ recognition_method: 'straight_line', frequency: 'monthly', start_date },
    ...{ end_date: addDays(addMonths(start_date, 12), -1), deferred_revenue_account_id },
    revenue_account_id: teller.account('4010'),
  });
}

async function keepReceipts(teller: Teller): Promise<void> {
  // Totals and days equal two of the lines in bank.ts, so each receipt has a bank line that it
  // fits.
  for (const [shop, thing, total, daysAgo] of [
    ['Corner Coffee', 'Coffee and rolls', '18.40', 1],
    ['Fuel Station 88', 'Unleaded, 18.2 gallons', '64.10', 1],
  ] as const) {
    const paper = new PdfPaper({ title: shop });
    const day = formatDateOnPaper(addDays(teller.today, -daysAgo));
    paper.line(shop, 54, 54, { size: 20 });
    paper.lines([day, thing, `Total $${total}`, 'Paid by card'], 54, 96, { size: 13 });
    const form = new FormData();
    form.set(
      'receiptFile',
      new Blob([new Uint8Array(await paper.finish())], { type: 'application/pdf' }),
      `${shop}.pdf`,
    );
    await teller.post('receipts/upload', form);
  }
}

async function prepareCheck(teller: Teller): Promise<void> {
  // The third vendor is the one that people-and-things.ts calls advisers and marks for the 1099,
  // which suits a check for advice. Debit and credit must stay equal.
  const { name } = teller.template.vendors[2]!;
  await teller.post('staged-transactions', {
    ...{ action_type: 'open_check_modal', title: `Check to ${name}` },
    payload: {
      ...{ transaction_date: teller.today, vendor_name: name },
      entries: [
        { account_id: teller.account('6200'), debit: 140, credit: 0, memo: 'Advice by phone' },
        { account_id: teller.account('1000'), debit: 0, credit: 140, memo: '' },
      ],
    },
  });
}
