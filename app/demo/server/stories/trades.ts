// What companies have beside the books of a firm: donors, clients' money, jobs, trips, flats, children.
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { type Cast, idOf } from './people-and-things.ts';
import { cents, dayOf, type Teller } from './teller.ts';

/**
 * Each month brings one gift from each donor, on the 4th, 10th, 16th and 22nd. With a generosity
 * of 1 they come to 2775 a month.
 */
export async function raiseMoney(teller: Teller): Promise<void> {
  const { post } = teller;
  const { generosity = 1 } = teller.template;
  for (const name of ['Food Security', 'Outreach']) await post('nonprofit-programs', { name });
  const restriction = idOf(
    await post('donor-restrictions', {
      name: 'Winter campaign',
      restriction_type: 'purpose',
      description: 'For the winter',
    }),
  );
  // A donor's position decides the day, the amount and whether the gift is restricted, so the
  // names and the amounts below must stay in step.
  const donors: number[] = [];
  for (const donor_name of ['Margaret Hill', 'Peter Sandoval', 'Lakeview Foundation', 'Anonymous friends'])
    donors.push(idOf(await post('donors', { donor_name })));
  for (const month of teller.months)
    for (const [index, donor_id] of donors.entries()) {
      const contribution_date = dayOf(month, 4 + index * 6);
      // Dates rise within a month and from month to month, so once one lies ahead the rest do too
      // and the whole function can end.
      if (contribution_date > teller.today) return;
      // The third donor's gifts carry the restriction; for the others, spreading false adds no
      // field.
      await post('contributions', {
        ...{ donor_id, contribution_date, amount: [150, 80, 2500, 45][index]! * generosity },
        ...{ deposit_account_id: teller.account('1000'), income_account_id: teller.account('4050') },
        ...(index === 2 && { donor_restriction_id: restriction }),
      });
    }
}

export async function worship(teller: Teller): Promise<void> {
  // The funds are read and not made here, and there must be at least one, since the pledge and the
  // loose cash go to the first.
  const funds: { id: number; name: string }[] = await teller.get('church/funds');
  const members: number[] = [];
  for (const donor_name of ['Ann and Joe Miller', 'Ruth Becker', 'The Nolan Family', 'David Okoye', 'Ellen Park'])
    members.push(idOf(await teller.post('church/members', { donor_name })));
  const year = teller.today.slice(0, 4);
  // The pledge covers the present calendar year, even if the story began in the one before. 2600
  // over 52 weeks is 50 a week.
  await teller.post('church/pledges', {
    ...{ donor_id: members[0], fund_id: funds[0]!.id, pledge_amount: 2600, frequency: 'weekly' },
    ...{ start_date: `${year}-01-01`, end_date: `${year}-12-31` },
  });
  // Noon in local time keeps getDay on the intended day. A bare date would be read as UTC and
  // could fall on the day before.
  const first = new Date(`${teller.months[0]}T12:00:00`);
  for (
    let sunday = addDays(teller.months[0]!, (7 - first.getDay()) % 7);
    sunday <= teller.today;
    sunday = addDays(sunday, 14)
  ) {
    const loose = { loose_cash: 1300 + teller.random(600), loose_cash_fund_id: funds[0]!.id };
    // Members are dealt out over the funds in turn, so with two funds the first, third and fifth
    // give to the first one. A gift lies between 150 and 530, in steps of 20.
    const gifts = members.map((donor_id, index) => ({
      ...{ donor_id, fund_id: funds[index % funds.length]!.id, amount: 150 + teller.random(20) * 20 },
    }));
    const offering = { batch_date: sunday, deposit_account_id: teller.account('1000'), gifts, ...loose };
    // The batch is entered first and then posted by the id that comes back.
    await teller.post(`church/batches/${idOf(await teller.post('church/batches', offering))}/post`);
  }
}

/** An account for money that belongs to others. */
async function openTrust(teller: Teller, accountName: string): Promise<number> {
  // The number is fixed, so a company can't open two of these. That holds because each kind of
  // company runs one trade, and a trade calls this once.
  const account = { accountNumber: '1060', accountName, accountType: 'Bank', isBankAccount: true };
  const account_id = idOf(await teller.post('accounts', account));
  await teller.post('trust/accounts', { account_id });
  // Callers get the account's id directly, as the teller hasn't read its accounts again and
  // wouldn't find 1060 by number.
  return account_id;
}

/**
 * The cast's customers must be in the order of the template's, as the name for the conflict check
 * comes from one list and the id from the other. Four of them are needed.
 */
export async function practiceLaw(teller: Teller, { customers }: Cast): Promise<void> {
  const { post, today } = teller;
  const trust_account_id = await openTrust(teller, 'Client Trust Account');
  const matters = ['Construction contract', 'Probate', 'Water rights', 'Lease dispute'];
  for (const [index, matter_name] of matters.entries()) {
    const customer_id = customers[index];
    const client = teller.template.customers[index]!.name;
    // The check comes before the matter, which has to name it.
    const { check } = await post('conflict-checks', { search_query: client });
    const matter_id = idOf(
      await post('matters', {
        ...{ customer_id, matter_name, conflict_check_id: check.id, opened_date: addDays(today, -90 + index * 12) },
      }),
    );
    const money = { trust_account_id, customer_id, matter_id, amount: 2500 + index * 500 };
    await post('trust/deposit', { ...money, entry_date: addDays(today, -60 + index), source_of_funds: 'Retainer' });
    // Four entries for each matter, 2, 8, 14 and 20 days ago, with one to three hours each: 320 to
    // 960 an entry.
    for (let day = 2; day <= 20; day += 6)
      await post('time-entries', {
        ...{ matter_id, entry_date: addDays(today, -day), hours: 1 + teller.random(3), hourly_rate: 320 },
        ...{ billable: true, description: 'Research and correspondence' },
      });
    // Billed after its hours are entered. The hours of the other three matters stay unbilled.
    if (index === 0) await post(`matters/${matter_id}/bill-wip`);
  }
}

export async function sellTravel(teller: Teller, { customers }: Cast): Promise<void> {
  const { post, today } = teller;
  const agents: number[] = [];
  for (const [name, initials] of [
    ['Lucia Romero', 'LR'],
    ['Brett Olsen', 'BO'],
  ])
    agents.push(idOf(await post('sales-reps', { name, initials, default_commission_percent: 70 })));
  const suppliers: number[] = [];
  for (const name of ['Blue Horizon Cruises', 'Alpine Tours', 'Island Resorts']) {
    // Bookings refer to this id, and each supplier gets its commission rate before the first
    // booking is made.
    const { supplier_value_id } = await post('travel/suppliers', { name });
    await post('travel/supplier-commission-rates', { supplier_value_id, default_commission_percent: 12 });
    suppliers.push(supplier_value_id);
  }
  // Trips start 16 days apart, from 320 days ago: trip 20 starts today and the last one in 48
  // days.
  for (let trip = 0; trip < 24; trip += 1) {
    const travel_start = addDays(today, -320 + trip * 16);
    // The remainders spread the trips over two agents, three suppliers and the first seven
    // customers. A trip costs between 3200 and 17,100.
    const { booking } = await post('travel/bookings', {
      ...{ sales_rep_id: agents[trip % 2], supplier_value_id: suppliers[trip % 3], travel_start },
      ...{ guest_name: teller.template.customers[trip % 7]!.name, customer_id: customers[trip % 7] },
      gross_trip_cost: 3200 + teller.random(140) * 100,
    });
    // Trips 19 to 23 remain bookings whose commission hasn't come. Trip 18 began 32 days ago, so
    // its money arrived 22 days ago.
    if (trip > 18) continue;
    await post(`travel/bookings/${booking.id}/receive-commission`, {
      ...{ deposit_account_id: teller.account('1000'), received_date: addDays(travel_start, 10) },
      amount_received: Number(booking.commission_amount),
    });
    // Agents are paid after trips 8 and 17, two days after that trip's commission came in. The
    // commission of trip 18 arrives after the last payout and stays owed.
    if (trip % 9 !== 8) continue;
    for (const sales_rep_id of agents) await payAgent(teller, sales_rep_id, addDays(travel_start, 12));
  }
}

/** All that suppliers have paid for the agent's trips until now. */
async function payAgent({ get, post, account }: Teller, sales_rep_id: number, payment_date: string): Promise<void> {
  const { bookings }: { bookings: { id: number }[] } = await get(`travel/payouts/preview?sales_rep_id=${sales_rep_id}`);
  // The bookings are those the preview lists for this agent, so the payout depends on the
  // commissions received before the call.
  await post('travel/payouts', {
    ...{ sales_rep_id, payment_date, bank_account_id: account('1000'), payment_method: 'Bank Transfer' },
    booking_ids: bookings.map(({ id }) => id),
  });
}

/**
 * Uses the first three customers for the deals and the next three as tenants, and the seventh
 * vendor for a referral, so the cast must have at least that many.
 */
export async function sellAndLetHomes(teller: Teller, { customers, vendors }: Cast): Promise<void> {
  const { post, today } = teller;
  const trust_account_id = await openTrust(teller, 'Escrow Account');
  const agent = { name: 'Iris Quinn', initials: 'IQ', default_commission_percent: 65 };
  const sales_rep_id = idOf(await post('sales-reps', agent));
  for (const [index, property_address] of ['12 Warm Springs Ave', '408 Hays Street', '77 Foothills Drive'].entries()) {
    // Prices are 385,000, 447,000 and 509,000; at 3 percent the first deal brings 11,550.
    const terms = { sale_price: 385_000 + index * 62_000, commission_rate: 3, side: index === 1 ? 'seller' : 'buyer' };
    const referral = index === 0 && { referral_fee: 900, referral_vendor_id: vendors[6] };
    const deal = { ...terms, ...referral, property_address, customer_id: customers[index], sales_rep_id };
    const id = idOf(await post('realestate/deals', deal));
    // The third deal is never closed, so the firm also has one under way.
    if (index === 2) continue;
    const closed_date = addDays(today, -50 + index * 30);
    await post(`realestate/deals/${id}/close`, { closed_date });
    // The first deal closed 50 days ago and was paid 5 days later. The second closed 20 days ago
    // and its commission is still awaited.
    if (index === 0)
      await post(`realestate/deals/${id}/receive-commission`, {
        ...{ deposit_account_id: teller.account('1000'), receipt_date: addDays(closed_date, 5) },
      });
  }
  await post('pm/properties', { name: 'Maple Court', units: ['1A', '1B', '2A', '2B'] });
  // The units come into being with the property, and the leases need their ids.
  const units: { id: number }[] = await teller.get('pm/units');
  const month = teller.months.at(-1)!;
  // Three of the four units are let and one stays empty. Rents are 1250, 1340 and 1430.
  for (const [index, unit] of units.slice(0, 3).entries()) {
    const lease_start = addMonths(teller.months[0]!, 0);
    const tenant_customer_id = customers[3 + index];
    const lease = {
      unit_id: unit.id,
      tenant_customer_id,
      rent_amount: 1250 + index * 90,
      rent_due_day: 1,
      lease_start,
    };
    const id = idOf(await post('pm/leases', { ...lease, deposit_amount: 1250 }));
    // The deposit goes to the trust account and not to 1000, which keeps the tenants' money apart
    // from the firm's.
    await post(`pm/leases/${id}/collect-deposit`, { trust_account_id, entry_date: lease_start, amount: 1250 });
    // Rent is invoiced for the present month alone, though the leases begin with the story.
    await post(`pm/leases/${id}/rent-invoice`, { month: month.slice(0, 7) });
  }
}

export async function careForChildren(teller: Teller, { customers }: Cast): Promise<void> {
  const { post } = teller;
  // The settings are in place before the first tuition run.
  await teller.put('preschool/settings', { sibling_discount_percent: 10, registration_fee: 75, invoice_due_day: 5 });
  const classroom_ids: number[] = [];
  for (const name of ['Butterflies', 'Caterpillars'])
    classroom_ids.push(idOf(await post('preschool/classrooms', { name, capacity: 12 })));
  const tuition_plan_id = idOf(await post('preschool/plans', { name: 'Full day', monthly_amount: 1180 }));
  const children = ['Lucia Alvarez', 'Finn Brennan', 'Mina Cho', 'Max Daniels', 'Ida Engel', 'Sira Fofana', 'Leo Cho'];
  for (const [index, child] of children.entries()) {
    // Each name must be exactly two words; a third would be lost.
    const [first_name, last_name] = child.split(' ');
    // The seventh child belongs to the third family, which so has two children and a case for the
    // sibling discount. That leaves the customer at position 6 without a child, free to be the
    // agency that pays 400 a month for the sixth one.
    await post('preschool/children', {
      ...{ first_name, last_name, tuition_plan_id, classroom_id: classroom_ids[index % 2], status: 'enrolled' },
      ...{ family_customer_id: customers[index === 6 ? 2 : index], start_date: teller.months[0] },
      ...(index === 5 && { subsidy_agency_customer_id: customers[6], subsidy_monthly_amount: 400 }),
    });
  }
  for (const month of teller.months) {
    const { created } = await post('preschool/tuition-run', {
      month: month.slice(0, 7),
      preview: false,
      status: 'unpaid',
    });
    const payment_date = dayOf(month, 6);
    // The invoices of the present month exist even when their payment day hasn't come; they are
    // left unpaid.
    if (payment_date > teller.today) continue;
    for (const { invoice_id } of created) {
      // One family is always late.
      if (month === teller.months.at(-2) && invoice_id === created[0].invoice_id) continue;
      // The total is read back from the invoice, because discounts and subsidies make it differ
      // from the plan's 1180.
      const amount = Number((await teller.get(`invoices/${invoice_id}`)).total_amount);
      const payment = {
        amount,
        payment_date,
        payment_method: 'Bank Transfer',
        deposit_account_id: teller.account('1000'),
      };
      await post(`invoices/${invoice_id}/payment`, payment);
    }
  }
}

/**
 * Each of the three jobs takes the customer, vendor and cost code at its own position, so at least
 * three of each are needed.
 */
export async function build(teller: Teller, { customers, vendors }: Cast): Promise<void> {
  const { post, today } = teller;
  // The codes must be seeded before they are read, as the bills refer to them by id.
  await post('construction/cost-codes/seed-defaults');
  const codes: { id: number }[] = await teller.get('construction/cost-codes');
  for (const [index, job_name] of [
    'Larimer Lofts renovation',
    'Dental office build-out',
    'Garden pavilion',
  ].entries()) {
    // Contracts of 180,000, 125,000 and 70,000.
    const contract_amount = 180_000 - index * 55_000;
    const job = { job_name, customer_id: customers[index], contract_amount, retainage_percent: 10 };
    const id = idOf(await post('construction/jobs', { ...job, start_date: addDays(today, -70) }));
    const bill_date = addDays(today, -20 - index * 5);
    // Lumber is 12 percent of the contract, 21,600 for the first job, and carries the job and cost
    // code on its line. Nothing here pays these bills.
    await post('bills', {
      ...{ vendor_id: vendors[index], bill_number: `L-${index + 1}`, bill_date, due_date: addDays(bill_date, 30) },
      items: [
        {
          ...{ description: 'Lumber and fittings', quantity: 1, unit_price: cents(contract_amount * 0.12) },
          ...{ account_id: teller.account('5000'), job_id: id, cost_code_id: codes[index]!.id },
        },
      ],
    });
    // The third job has costs but no application for payment yet.
    if (index === 2) continue;
    // The scheduled values add up to the contract. For the first job, site work is done in full
    // with 54,000 and framing has reached 36,000 of 126,000, so 90,000 is claimed, of which 10
    // percent is retainage.
    const lines = [
      { description: 'Site work', scheduled_value: contract_amount * 0.3, this_period: contract_amount * 0.3 },
      { description: 'Framing and finish', scheduled_value: contract_amount * 0.7, this_period: contract_amount * 0.2 },
    ];
    await post(`construction/jobs/${id}/pay-apps`, { period_to: addDays(today, -5), lines });
  }
}

/** Further funds of a government: companies beside it, which one group holds together. */
export async function openFunds(teller: Teller): Promise<Teller[]> {
  const { post, template } = teller;
  // Companies without funds get an empty list, and tellStory then tells one set of books.
  if (!template.funds) return [];
  const group = { name: `${template.name} — Funds`, parent_company_id: teller.companyId };
  await post('consolidation-groups', { ...group, group_type: 'government_entity', fund_accounting_enabled: true });
  const funds: Teller[] = [];
  for (const fund of template.funds) {
    const id = idOf(await post('funds', { name: fund.name, fund_type: fund.fund_type }));
    // The fund's own fields replace those of the government's template, and what it doesn't set is
    // inherited. Clearing funds keeps the list from being passed down to a company that is itself
    // a fund.
    funds.push(await teller.inCompany(id, { ...template, ...fund, funds: undefined }));
  }
  return funds;
}
