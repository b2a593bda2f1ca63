// What happens every month in a firm: it sells and is paid, and spends some of it.
import { addDays } from '../../../frame/common/dates.ts';
import type { Cast, Product } from './people-and-things.ts';
import { idOf, tagsOf } from './people-and-things.ts';
import { buy, spendByCard, takeOut } from './spending.ts';
import { payStaff, payWithheldTaxes } from './staff.ts';
import { stockUp } from './stock.ts';
import { cents, dayOf, type Teller } from './teller.ts';

interface Owed {
  id: number;
  amount: number;
  /** When the customer pays; some never have yet. */
  paid_on: string | null;
}

/** Whoever pays late pays these many days after the invoice. */
const latestPayment = 48;
/** Until then somebody has asked for the money often enough. */
const longestDebt = 130;

export async function tellYear(teller: Teller, cast: Cast): Promise<void> {
  await beginBooks(teller);
  const owed: Owed[] = [];
  for (const month of teller.months) {
    await payWithheldTaxes(teller, month);
    await paySalesTax(teller, month);
    await stockUp(teller, cast, month);
    await buy(teller, cast, month);
    await sell(teller, cast, month, owed);
    await takePayments(teller, owed, month);
    await payStaff(teller, cast, month);
    await spendByCard(teller, month);
    await takeOut(teller, month);
  }
}

/** The owner's money, a year's rent deposit and the like: what was there before the story begins. */
async function beginBooks(teller: Teller): Promise<void> {
  const { monthly } = teller.template;
  const cash = Math.round(((monthly['4000']! + monthly['4010']!) * 1.6) / 1000) * 1000;
  await teller.post('transactions', {
    transaction_date: addDays(teller.months[0]!, -1),
    description: 'Opening balances',
    entries: [
      { account_id: teller.account('1000'), debit: cash },
      { account_id: teller.account('1010'), debit: cash / 2 },
      { account_id: teller.account('3000'), credit: cash * 1.5 },
    ],
  });
}

/** How many invoices the month's sales of an account are spread over. */
const invoicesPerMonth = { '4000': 6, '4010': 2 };

async function sell(teller: Teller, cast: Cast, month: string, owed: Owed[]): Promise<void> {
  const dates = Object.entries(invoicesPerMonth).flatMap(([number, count]) =>
    Array.from({ length: count }, (_, index) => ({
      number,
      wanted: (teller.template.monthly[number]! / count) * (0.85 + teller.random(30) / 100),
      date: dayOf(month, 2 + Math.floor((index * 24) / count) + teller.random(3)),
    })),
  );
  dates.sort((one, other) => one.date.localeCompare(other.date));
  for (const { number, wanted, date } of dates) {
    if (date > teller.today) return;
    const offered = cast.products.filter((_, index) => index < 3 === (number === '4000'));
    const isShop = offered.some((product) => product.isGoods);
    const sold = isShop ? offered : [offered[teller.random(offered.length)]!];
    const quantity = Math.max(1, Math.round(wanted / sold.reduce((sum, product) => sum + product.price, 0)));
    const items = sold.map((product) => lineOf(product, quantity));
    // A shop sells most of its goods at the counter, and to other shops without tax.
    if (isShop && number === '4000') await sellOverTheCounter(teller, cast, date, items);
    else owed.push(await writeInvoice(teller, cast, date, isShop ? { items } : { items, ...cast.salesTax }));
  }
}

const lineOf = ({ id, name, price }: Product, quantity: number) => ({
  ...{ product_id: id, description: name, quantity, unit_price: price },
});

const sellOverTheCounter = (teller: Teller, { salesTax }: Cast, receipt_date: string, items: object[]) =>
  teller.post('sales-receipts', {
    ...{ receipt_date, deposit_account_id: teller.account('1000'), payment_method: 'Credit Card', items },
    ...salesTax,
  });

async function writeInvoice(teller: Teller, cast: Cast, date: string, content: object): Promise<Owed> {
  const invoice = await teller.post('invoices', {
    ...{ customer_id: cast.customers[teller.random(cast.customers.length)], status: 'sent', ...content },
    ...{ invoice_date: date, due_date: addDays(date, 30), ...tagsOf(cast, teller.random(12)) },
  });
  const pays = teller.random(12) > 0 || date < addDays(teller.today, -longestDebt);
  const paid_on = pays ? addDays(date, 12 + teller.random(latestPayment - 12)) : null;
  return { id: idOf(invoice), amount: Number(invoice.total_amount), paid_on };
}

/** Checks wait in the drawer until somebody takes them to the bank at the month's end. */
async function takePayments(teller: Teller, owed: Owed[], month: string): Promise<void> {
  const monthEnd = dayOf(month, 28);
  const [until] = [monthEnd, teller.today].toSorted() as [string, string];
  const due = owed.filter(({ paid_on }) => paid_on !== null && paid_on <= until);
  const checks: number[] = [];
  for (const invoice of due.toSorted((one, other) => one.paid_on!.localeCompare(other.paid_on!))) {
    owed.splice(owed.indexOf(invoice), 1);
    const isCheck = teller.random(3) === 0 && teller.hasAccount('1250');
    const payment = await teller.post(`invoices/${invoice.id}/payment`, {
      amount: invoice.amount,
      payment_date: invoice.paid_on,
      payment_method: isCheck ? 'Check' : 'Bank Transfer',
      deposit_account_id: teller.account(isCheck ? '1250' : '1000'),
    });
    if (isCheck) checks.push(payment.payment_id ?? idOf(payment));
  }
  if (checks.length === 0 || monthEnd > teller.today) return;
  await teller.post('bank-deposits', {
    deposit_date: monthEnd,
    bank_account_id: teller.account('1000'),
    payment_ids: checks,
    memo: 'Checks of the month',
  });
}

/** What customers have paid in the months before. */
async function paySalesTax(teller: Teller, month: string): Promise<void> {
  const transaction_date = dayOf(month, 20);
  if (!teller.template.salesTax || transaction_date > teller.today) return;
  const payable = teller.account('2200');
  const owed = Number((await teller.get(`accounts/${payable}`)).balance);
  if (owed <= 0) return;
  await teller.post('transactions', {
    ...{ transaction_date, description: 'Sales tax of last month' },
    entries: [
      { account_id: payable, debit: cents(owed) },
      { account_id: teller.account('1000'), credit: cents(owed) },
    ],
  });
}
