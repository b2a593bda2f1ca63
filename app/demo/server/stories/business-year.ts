// What happens every month in a firm: sales and what customers pay, bills, wages, the card, deposits and what is written off.
import { addDays } from '../../../frame/common/dates.ts';
import type { Cast } from './people-and-things.ts';
import { idOf } from './people-and-things.ts';
import { cents, dayOf, type Teller } from './teller.ts';

interface Owed {
  id: number;
  customer_id: number;
  amount: number;
  /** When the customer pays; some never have yet. */
  paid_on: string | null;
}

/** Whoever pays late pays these many days after the invoice. */
const latestPayment = 48;

export async function tellYear(teller: Teller, cast: Cast): Promise<void> {
  await beginBooks(teller);
  const owed: Owed[] = [];
  for (const month of teller.months) {
    await buy(teller, cast, month);
    await sell(teller, cast, month, owed);
    await takePayments(teller, owed, month);
    await payStaff(teller, cast, month);
    await spendByCard(teller, month);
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

async function sell(teller: Teller, { customers, products }: Cast, month: string, owed: Owed[]): Promise<void> {
  const goods = products.filter((product) => product.isGoods);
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
    const offered = products.filter((_, index) => index < 3 === (number === '4000'));
    const product = offered[teller.random(offered.length)]!;
    const quantity = Math.max(1, Math.round(wanted / product.price));
    const customer_id = customers[teller.random(customers.length)]!;
    const line = { product_id: product.id, description: product.name, quantity, unit_price: product.price };
    // A shop sells most of its goods at the counter.
    if (goods.length > 0 && number === '4000') {
      await teller.post('sales-receipts', {
        receipt_date: date,
        deposit_account_id: teller.account('1000'),
        payment_method: 'Credit Card',
        items: [line],
      });
      continue;
    }
    const id = idOf(
      await teller.post('invoices', {
        customer_id,
        invoice_date: date,
        due_date: addDays(date, 30),
        status: 'sent',
        items: [line],
      }),
    );
    const pays = teller.random(12) > 0;
    const paid_on = pays ? addDays(date, 12 + teller.random(latestPayment - 12)) : null;
    owed.push({ id, customer_id, amount: cents(quantity * product.price), paid_on });
  }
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

/** Which vendor sends the bill for what, on which day, and from which account of the month's figures. */
const bills = [
  { vendor: 4, day: 1, account: '6100', description: 'Office space rent' },
  { vendor: 3, day: 3, account: '6300', description: 'Software licenses' },
  { vendor: 0, day: 6, account: '6200', description: 'Supplies' },
  { vendor: 1, day: 9, account: '6150', description: 'Power and internet' },
  { vendor: 5, day: 14, account: '6600', description: 'Advertising' },
];
const utilities = 380;

async function buy(teller: Teller, cast: Cast, month: string): Promise<void> {
  await stockUp(teller, cast, month);
  for (const { vendor, day, account, description } of bills) {
    const bill_date = dayOf(month, day);
    if (bill_date > teller.today) return;
    const isFixed = account === '6100';
    const usual = teller.template.monthly[account] ?? utilities;
    const unit_price = isFixed ? usual : cents(usual * (0.9 + teller.random(20) / 100));
    const vendor_id = cast.vendors[vendor]!;
    const items = [{ description, quantity: 1, unit_price, account_id: teller.account(account) }];
    const bill_id = idOf(
      await teller.post('bills', {
        ...{ vendor_id, bill_date, due_date: addDays(bill_date, 20), items },
        bill_number: `${month.slice(2, 7).replace('-', '')}-${vendor + 1}`,
      }),
    );
    await pay(teller, vendor_id, bill_id, unit_price, addDays(bill_date, 15));
  }
}

async function pay(teller: Teller, vendor_id: number, bill_id: number, amount: number, date: string): Promise<void> {
  if (date > teller.today) return;
  await teller.post('bill-payments/batch', {
    vendor_id,
    payment_date: date,
    payment_account_id: teller.account('1000'),
    payment_method: 'Check',
    allocations: [{ bill_id, amount }],
  });
}

/** What a shop sells it has bought before: each month as much as it expects to sell. */
async function stockUp(teller: Teller, { vendors, products }: Cast, month: string): Promise<void> {
  const goods = products.filter((product) => product.isGoods);
  if (goods.length === 0 || month > teller.today) return;
  const { monthly } = teller.template;
  const isFirst = month === teller.months[0];
  const items = goods.map((product, index) => {
    const sales = monthly[index < 3 ? '4000' : '4010']! / 3;
    const quantity = Math.ceil((sales / product.price) * (isFirst ? 1.8 : 1));
    return { product_id: product.id, description: product.name, quantity, unit_price: cents(product.price * 0.6) };
  });
  const total = cents(items.reduce((sum, item) => sum + item.quantity * item.unit_price, 0));
  const vendor_id = vendors[0]!;
  const bill = await teller.post('bills', {
    ...{ vendor_id, bill_date: month, due_date: addDays(month, 30), items },
    bill_number: `G-${month.slice(2, 7).replace('-', '')}`,
  });
  await pay(teller, vendor_id, idOf(bill), total, addDays(month, 25));
}

const withheld = { federal: 0.11, social_security: 0.062, medicare: 0.0145, state: 0.03 };
const ofEmployer = { social_security_company: 0.062, medicare_company: 0.0145 };

async function payStaff(teller: Teller, { employees }: Cast, month: string): Promise<void> {
  const pay_date = dayOf(month, 28);
  if (pay_date > teller.today) return;
  for (const [index, employee_id] of employees.entries()) {
    const gross = cents(teller.template.employees[index]!.pay_rate / 12);
    const part = (kind: string) => (line: [string, number]) => ({
      ...{ kind, key: line[0], label: '', account_id: null },
      amount: cents(gross * line[1]),
    });
    await teller.post('payroll/paycheck', {
      ...{ employee_id, pay_date, gross, bank_account_id: teller.account('1000') },
      wage_account_id: teller.account('6000'),
      lines: [
        ...Object.entries(withheld).map(part('withholding')),
        ...Object.entries(ofEmployer).map(part('employer')),
      ],
    });
  }
}

const cardPurchases = [
  { day: 5, account: '6550', description: 'Lunch with a customer', share: 0.1 },
  { day: 12, account: '6500', description: 'Flight and hotel', share: 0.7 },
  { day: 19, account: '6500', description: 'Train tickets', share: 0.3 },
  { day: 24, account: '6850', description: 'Card fee', share: 0.02 },
];

async function spendByCard(teller: Teller, month: string): Promise<void> {
  const usual = teller.template.monthly['6500'] ?? 400;
  let spent = 0;
  for (const { day, account, description, share } of cardPurchases) {
    const transaction_date = dayOf(month, day);
    if (transaction_date > teller.today) return;
    const amount = cents(usual * share * (0.8 + teller.random(40) / 100));
    spent = cents(spent + amount);
    await book(teller, transaction_date, description, 'Expense', account, '2100', amount);
  }
  const paidOn = dayOf(month, 27);
  if (paidOn <= teller.today) await book(teller, paidOn, 'Credit card payment', 'Transfer', '2100', '1000', spent);
}

async function book(
  teller: Teller,
  transaction_date: string,
  description: string,
  transaction_type: string,
  debited: string,
  credited: string,
  amount: number,
): Promise<void> {
  await teller.post('transactions', {
    ...{ transaction_date, description, transaction_type },
    entries: [
      { account_id: teller.account(debited), debit: amount },
      { account_id: teller.account(credited), credit: amount },
    ],
  });
}
