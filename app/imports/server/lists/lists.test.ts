/*
 * Drives the list import through its HTTP routes, from the text of an exported file to the rows
 * that the company holds afterwards. The first test parses five lists, sends the records back with
 * choices made for the user, and then reads accounts, products, stock, customers and employees to
 * compare. Opening balances follow in a second phase, because stock gets its worth from both. The
 * second test stops at the parsing, where a chart with a repeated account is answered with an
 * error.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { importer } from '../../../../tools/testing/other-product.ts';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { readStock } from '../../../../tools/testing/stock.ts';

const owner = await (await startTestServer()).register();

test('lists of an online product keep their hierarchy, and what the user leaves out stays out', async () => {
  const books = await owner.createCompany();
  const { send, run } = importer(books);
  const parse = async (dataType: string, text: string) =>
    (await send('parse-master-data', `${dataType}.csv`, text, { dataType, platform: 'quickbooks-online' })).records;
  // Four of these rows are accounts. The title, the blank-celled heading and the dated footer must
  // not become records, or the counts below would be off.
  const accounts = await parse(
    'accounts',
    `Harbor Tile,,
Account List,,
Full name,Type,Detail type
Utilities,Expenses,Utilities
Utilities:Power,Expenses,Utilities
Shop:Power,Expenses,Utilities
Consulting,Income,Service
"Thursday, January 1, 2026 09:12 AM",,`,
  );
  // Advice names its income account by path, Tile names one that is not in the chart, and Ghost
  // has a quantity but no cost.
  const items = await parse(
    'items',
    `Product/Service,Type,Sales Description,Sales Price / Rate,Purchase Cost,Quantity On Hand,Income Account,Inventory Asset Account,Expense Account
Advice,Service,An hour,"1,200.00",,,Income:Consulting,,
Tile,Inventory,Red,5,2,10,Sales of Tiles,Inventory,Cost of Goods Sold
Ghost,Inventory,No cost,5,,3,Consulting,Inventory,Cost of Goods Sold`,
  );
  await books.post('/api/customers', { customerName: 'Ann' });
  const customers = await parse(
    'customers',
    'Customer full name,Email,Billing address\nANN,ann@example.com,\nBob,,"1 Oak St, Salem, OR 97301"\nCid,,',
  );
  // ANN matches Ann because names are compared without case.
  assert.deepEqual(
    customers.map((customer: any) => customer.isDuplicate),
    [true, false, false],
  );
  const employees = await parse('employees', 'Employee,Phone number\n"Rivera, Ana",1\nCher,2\nLou Ann de Vries,3');
  // The key in itemAccountMap is the account name as the items write it, in lower case. Only Bob
  // is not excluded, so one customer arrives.
  const { created, skipped, notes } = await run('execute-phase1', {
    accounts,
    items,
    employees,
    customers: customers.map((customer: any) => ({ ...customer, excluded: customer.customer_name !== 'Bob' })),
    classes: await parse('classes', 'Class full name\nEast\nEast:Boston\nWest:Boston'),
    itemAccountMap: { 'sales of tiles': 'Consulting' },
  });
  // Classes come to three because the second Boston gets a name of its own instead of being
  // dropped.
  assert.deepEqual(created, { accounts: 3, customers: 1, vendors: 0, items: 3, classes: 3, employees: 3 });
  // New companies have an account for utilities.
  assert.equal(skipped.accounts, 1);
  assert.match(notes[0], /no cost for 1 item in stock, so their quantities were left out: Ghost/);

  const chart = (await books.get('/api/accounts')).body as any[];
  const named = (name: string) => chart.filter((account) => account.account_name === name);
  const [power] = named('Power');
  // One account is called plainly Power, under Utilities. Shop is not in the chart, so Shop:Power
  // stands as "Shop - Power".
  assert.deepEqual([named('Power').length, power.parent_account_id], [1, named('Utilities')[0].id]);
  assert.equal(named('Shop - Power').length, 1);
  const products = (await books.get('/api/products')).body as any[];
  const find = (name: string) => products.find((product) => product.name === name);
  assert.deepEqual(
    [find('Advice').income_account_id, find('Tile').income_account_id, Number(find('Advice').unit_price)],
    [named('Consulting')[0].id, named('Consulting')[0].id, 1200],
  );
  // Their value is in the opening balances.
  const trialBalance = [{ accountName: 'Inventory', debit: 20, credit: 0 }];
  await run('execute-phase2', { migrationDate: '2025-12-31', trialBalance });
  // Ten tiles at a cost of 2 are worth 20, the same 20 that the trial balance gives for Inventory.
  assert.deepEqual((await readStock(books.companyId)).Tile, [10, 20]);
  const bob = (await books.get('/api/customers')).body.find((customer: any) => customer.customer_name === 'Bob');
  assert.deepEqual([bob.address, bob.city, bob.state, bob.zip], ['1 Oak St', 'Salem', 'OR', '97301']);
  const people = (await books.get('/api/employees')).body.employees as any[];
  assert.deepEqual(people.map((person) => `${person.first_name}|${person.last_name}`).sort(), [
    'Ana|Rivera',
    'Cher|-',
    'Lou|Ann de Vries',
  ]);
});

test('a chart that lists an account twice is refused before anything is written', async () => {
  const books = await owner.createCompany();
  const form = new FormData();
  form.set('dataType', 'accounts');
  form.set('file', new File(['!ACCNT\tNAME\tACCNTTYPE\nACCNT\tRent\tEXP\nACCNT\tRent\tEXP\n'], 'accounts.iif'));
  const { status, body } = await books.post('/api/qb-import/parse-master-data', form);
  // The duplicates come back as data, with one path and a count of 2, so that a client can show
  // which names clash.
  assert.deepEqual(
    [status, body.success, body.error.type, body.error.duplicates],
    [400, false, 'DUPLICATE_ACCOUNTS', [{ leafName: 'Rent', fullPaths: ['Rent'], count: 2 }]],
  );
});
