// Estimates, orders, credits and what is written again every month: a few of each, in each state that they can have.
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { type Cast, idOf } from './people-and-things.ts';
import type { Teller } from './teller.ts';

/**
 * Writes estimates, purchase orders, vendor credits and memorized transactions from fixed tables.
 * Each table names its customer or vendor by place, which the cast turns into an id and the
 * template into a name, so both lists must keep the same order. Where a paper needs a later state,
 * it is created first and then moved there by a second call with its id. Dates are counted from
 * the teller's today, so the papers look recent whenever the story is told.
 */
type Line = readonly [description: string, quantity: number, unit_price: number];

const linesOf = (lines: readonly Line[]) =>
  lines.map(([description, quantity, unit_price]) => ({ description, quantity, unit_price }));

/**
 * What estimates and orders have in common. The places go up to 6 among the customers and 5 among
 * the vendors, so a template needs at least seven and six of them.
 */
interface Paper {
  number: string;
  daysAgo: number;
  status: string;
  /** The place of the customer or vendor in the company's list. */
  party: number;
  lines: readonly Line[];
}

/**
 * The lines are worded for the consulting firm; offered replaces them for the others.
 */
const estimates: Paper[] = [
  {
    ...{ number: 'EST-0001', daysAgo: 30, status: 'accepted', party: 0 },
    lines: [
      ['Discovery consulting', 40, 250],
      ['Process documentation', 20, 200],
    ],
  },
  {
    ...{ number: 'EST-0002', daysAgo: 20, status: 'sent', party: 1 },
    lines: [
      ['Transformation assessment', 1, 8500],
      ['Roadmap', 1, 3500],
    ],
  },
  {
    ...{ number: 'EST-0003', daysAgo: 10, status: 'draft', party: 3 },
    lines: [['Six-month coaching program', 6, 2500]],
  },
  {
    ...{ number: 'EST-0004', daysAgo: 5, status: 'rejected', party: 6 },
    lines: [
      ['On-site training day', 3, 5000],
      ['Workbooks', 30, 75],
    ],
  },
];

/** What a firm offers that sells something else than advice: its own products for the same customers. */
function offered({ template }: Teller, { lines }: Paper): readonly Line[] {
  if (template.key === 'RIVERSTONE_CONSULTING') return lines;
  // Keeps about a third of each line's value: 40 at 250 is 10000, a third is 3333, and a product
  // at 50 gives 67 pieces. A product dearer than that third is still offered once. Firms with
  // fewer products than lines begin again at their first.
  return lines.map(([, quantity, price], index) => {
    const product = template.products[index % template.products.length]!;
    return [product.name, Math.max(1, Math.round((quantity * price) / 3 / product.price)), product.price];
  });
}

export async function writeEstimates(teller: Teller, { customers }: Cast): Promise<void> {
  for (const estimate of estimates) {
    const estimate_date = addDays(teller.today, -estimate.daysAgo);
    const answer = await teller.post('estimates', {
      customer_id: customers[estimate.party],
      estimate_number: estimate.number,
      estimate_date,
      expiration_date: addDays(estimate_date, 30),
      notes: `Estimate for ${teller.template.customers[estimate.party]!.name}`,
      items: linesOf(offered(teller, estimate)),
    });
    // The estimate is created without a status, so a draft needs no second call.
    if (estimate.status !== 'draft') await teller.put(`estimates/${idOf(answer)}/status`, { status: estimate.status });
  }
}

const orders: (Paper & { notes: string })[] = [
  {
    ...{ number: 'PO-0001', daysAgo: 25, status: 'received', party: 0, notes: 'Quarterly office supply order' },
    lines: [
      ['Paper, case', 5, 45],
      ['Ink cartridge', 4, 89],
      ['Desk organizer', 6, 28],
    ],
  },
  {
    ...{ number: 'PO-0002', daysAgo: 12, status: 'sent', party: 3, notes: 'Annual software license renewal' },
    lines: [
      ['Design software, team license', 3, 599],
      ['PDF software license', 5, 179],
    ],
  },
  {
    ...{ number: 'PO-0003', daysAgo: 3, status: 'draft', party: 5, notes: 'New hire equipment setup' },
    lines: [
      ['Office chair', 2, 450],
      ['Standing desk converter', 2, 375],
      ['Desk lamp', 2, 65],
    ],
  },
];

export async function order(teller: Teller, { vendors }: Cast): Promise<void> {
  for (const { number, daysAgo, status, party, notes, lines } of orders) {
    const po_date = addDays(teller.today, -daysAgo);
    const isReceived = status === 'received';
    // An order to be received is created as sent, because the receipt of its goods is a step of
    // its own below.
    const id = idOf(
      await teller.post('purchase-orders', {
        ...{ vendor_id: vendors[party], po_number: number, po_date, expected_date: addDays(po_date, 14), notes },
        status: isReceived ? 'sent' : status,
        items: linesOf(lines),
      }),
    );
    if (!isReceived) continue;
    // Reads the order back for the ids of its items, which the receipt has to name. Each quantity
    // is returned in full, so nothing stays outstanding.
    const { items } = await teller.get(`purchase-orders/${id}`);
    await teller.patch(`purchase-orders/${id}/receive`, {
      items: items.map((item: { id: number; quantity: string }) => ({ id: item.id, quantity_received: item.quantity })),
    });
  }
}

/** One credit waits for the next bill, the other one was taken off a bill. */
export async function creditVendors(teller: Teller, { vendors }: Cast): Promise<void> {
  const account_id = teller.account('6200');
  await teller.post('vendor-credits', {
    ...{ vendor_id: vendors[0], credit_number: 'VC-001', credit_date: addDays(teller.today, -15), amount: 125 },
    ...{ account_id, reason: 'Returned defective ink cartridges (2 units)' },
  });
  const day = addDays(teller.today, -8);
  const bill = await teller.post('bills', {
    ...{ vendor_id: vendors[5], bill_number: 'DL-2207', bill_date: day, due_date: addDays(day, 30) },
    items: [{ description: 'Display stand', quantity: 1, unit_price: 340, account_id }],
  });
  // Equals the amount applied below, so the credit is used up and 250.50 of the bill's 340 is
  // left. The bill has to exist before that.
  const credit = await teller.post('vendor-credits', {
    ...{ vendor_id: vendors[5], credit_number: 'VC-002', credit_date: day, amount: 89.5 },
    ...{ account_id, reason: 'Overcharge on last office supply order corrected' },
  });
  await teller.post(`vendor-credits/${idOf(credit)}/apply`, { bill_id: idOf(bill), amount: 89.5 });
}

/** The fifth day of the next quarter's first month. */
function nextQuarter(today: string): string {
  const month = Number(today.slice(5, 7));
  // Adds three months less the place within the quarter: May is second in its quarter, so 3 - 1 =
  // 2 leads to July 1, and the result is July 5. December adds one month and lands in January of
  // the next year.
  const first = addMonths(`${today.slice(0, 7)}-01`, 3 - ((month - 1) % 3));
  return addDays(first, 4);
}

export async function memorize(teller: Teller, { customers, vendors }: Cast): Promise<void> {
  const nextMonth = addMonths(`${teller.today.slice(0, 7)}-01`, 1);
  // Name, kind of party, its place in the list, rhythm, first date, the one line and the number of
  // its account.
  const repeated = [
    ['Monthly Retainer', 'customer', 0, 'monthly', nextMonth, ['Consulting retainer', 1, 5000], '4000'],
    ['Monthly Office Rent', 'vendor', 4, 'monthly', nextMonth, ['Office space rent', 1, 4500], '6100'],
    [
      ...(['Quarterly Software Licenses', 'vendor', 3, 'quarterly', nextQuarter(teller.today)] as const),
      ...([['Design software, team license', 3, 599], '6300'] as const),
    ],
    ['Executive Coaching', 'customer', 3, 'monthly', nextMonth, ['Monthly coaching meeting', 1, 2500], '4010'],
  ] as const;
  for (const [name, entity_type, party, frequency, start_date, line, account] of repeated) {
    const isSale = entity_type === 'customer';
    // The kind chooses the list for the name here and for the id below; both use the same place,
    // so a name cannot belong to another id.
    const { name: partyName } = (isSale ? teller.template.customers : teller.template.vendors)[party]!;
    const items = linesOf([line]).map((item) => ({ ...item, account_id: teller.account(account) }));
    await teller.post('memorized-transactions', {
      ...{ entity_type, frequency, start_date, auto_create: false },
      transaction_type: isSale ? 'invoice' : 'bill',
      entity_id: (isSale ? customers : vendors)[party],
      template_name: `${name} - ${partyName}`,
      template_data: { items, notes: `${name}, written anew each time` },
    });
  }
}
