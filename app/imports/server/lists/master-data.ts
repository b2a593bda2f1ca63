// The first phase of a migration: the lists, of which the user has left out what shall not come.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { countOf } from '../../../frame/common/words.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest, forbidden } from '../../../frame/server/refusal.ts';
import { seesPay } from '../../../ledger/common/pay-readers.ts';
import { lockHierarchies } from '../../../ledger/server/hierarchy.ts';
import { invalidateReportCache } from '../../../ledger/server/journal/balances.ts';
import { type ListName, type ListRecord, listNames } from '../../common/master-lists.ts';
import type { ImportedLists } from '../../common/migration-answers.ts';
import { readHistoryStart } from '../batches/migration-date.ts';
import { keepRecords, runPhase } from '../batches/runs.ts';
import { settleDocuments } from '../documents/settling.ts';
import { readAccountFinder } from '../finders/accounts.ts';
import { alignControlAccounts } from '../finders/control-accounts.ts';
import { createAccounts } from './account-paths.ts';
import { openShelves } from './opening-stock.ts';
import { employeesRefusal } from './parse-list.ts';
import { createClasses, createEmployees, createParties, kindOfList } from './parties.ts';
import { createGroups, createProducts } from './products.ts';

/**
 * Takes the records as the client sends them back after the preview. The checks on them come
 * before runPhase, so a request that is refused here starts no batch. Everything that is written
 * happens in the callback, on the one transaction client it is given.
 */
export async function executePhase1(author: Author, role: string, body: unknown): Promise<ImportedLists> {
  const fields = fieldsOf(body);
  // Each list name gets an array, even when the body lacks it, so the code below can index and
  // count without asking.
  const lists = Object.fromEntries(listNames.map((name) => [name, includedOf(fields[name], name)])) as Lists;
  if (listNames.every((name) => lists[name].length === 0)) throw badRequest('Nothing was chosen to be imported');
  // Looks at what is left after the exclusions: a user who may not see pay can still send
  // employees that are all excluded. The preview has the same check, but this body need not come
  // from a preview.
  if (lists.employees.length > 0 && !seesPay(role)) throw forbidden(employeesRefusal);
  // Keys are trimmed and put in lower case, values stay as written: " Sales of Tiles" with
  // "Consulting" becomes "sales of tiles" with "Consulting". If two keys fall together, the later
  // one wins.
  const choices = new Map(
    Object.entries(fieldsOf(fields.itemAccountMap)).map(([name, account]) => [
      name.trim().toLowerCase(),
      String(account),
    ]),
  );
  const batch = { name: `Lists - ${todayLocal()}`, platform: String(fields.platform ?? '') || null, phase: 1 };
  return runPhase(author, batch, async (client, batchId) => {
    // Must stay ahead of createLists, which reads the trees of accounts, products and classes and
    // then adds to them from what it has read.
    await lockHierarchies(client, author.companyId);
    const { ids, notes } = await createLists(client, author, batchId, lists, choices, fields.itemGroupMembers);
    await invalidateReportCache(author.companyId, client);
    // Names that the history has brought before belong to somebody now.
    if (ids.customers.length + ids.vendors.length > 0) await settleDocuments(client, author);
    const created = countsOf(ids);
    const records = Object.values(created).reduce((sum, count) => sum + count, 0);
    // Skipped counts what was chosen but not created, such as names that the company has already:
    // four accounts sent and three created leave one. Excluded records were dropped before and
    // count nowhere.
    const skipped = Object.fromEntries(listNames.map((name) => [name, lists[name].length - created[name]])) as Counts;
    const summary = `Imported lists: ${
      listNames
        .filter((name) => created[name])
        .map((name) => `${created[name]} ${name}`)
        .join(', ') || 'nothing new'
    }`;
    auditChange(client, author.companyId, author.actor, 'import', batchId, 'create', summary);
    // The batch keeps separate counts for three lists, while records is the sum over all: 3
    // accounts, 1 customer, 3 items, 3 classes and 3 employees give 13.
    const { accounts, customers, vendors } = created;
    return {
      counts: { accounts, customers, vendors, records },
      outcome: { success: true as const, created, skipped, ...(notes.length > 0 && { notes }) },
    };
  });
}

type Lists = Record<ListName, ListRecord[]>;
type Counts = Record<ListName, number>;

/**
 * A list that is missing or null counts as empty, but another value that is not an array is
 * refused instead of being read as nothing.
 */
function includedOf(value: unknown, name: string): ListRecord[] {
  if (value === undefined || value === null) return [];
  if (!Array.isArray(value)) throw badRequest(`${name} must be a list`);
  return value.map((record) => fieldsOf(record) as ListRecord).filter((record) => !record.excluded);
}

const countsOf = (ids: Record<ListName, number[]>): Counts =>
  Object.fromEntries(listNames.map((name) => [name, ids[name].length])) as Counts;

/**
 * The order matters: accounts come before the items that point to them, items before the groups
 * made of them, and stock after the products that it belongs to.
 */
async function createLists(
  client: Transaction,
  author: Author,
  batchId: number,
  lists: Lists,
  accountChoices: ReadonlyMap<string, string>,
  groupMembers: unknown,
): Promise<{ ids: Record<ListName, number[]>; notes: string[] }> {
  const { companyId } = author;
  // Notes the new ids under the batch as soon as a list is done, and passes them on unchanged.
  const keep = async (type: string, created: number[]) => {
    await keepRecords(client, companyId, batchId, type, created);
    return created;
  };
  // One finder serves both the accounts and the items, so an item can name an account that this
  // same run has created.
  const finder = await readAccountFinder(client, companyId);
  const accounts = await keep('account', await createAccounts(client, companyId, finder, lists.accounts));
  await alignControlAccounts(client, companyId);
  const customers = await keep(
    'customer',
    await createParties(client, companyId, kindOfList.customers, lists.customers),
  );
  const vendors = await keep('vendor', await createParties(client, companyId, kindOfList.vendors, lists.vendors));
  const products = await createProducts(client, companyId, finder, lists.items, accountChoices);
  const items = await keep('product', products.ids);
  // Adds no ids to the batch, since it only fills groups that are products already.
  await createGroups(client, companyId, groupMembers);
  // Stock is dated at the start of the history if the company has one, else today.
  const day = (await readHistoryStart(client, companyId)) ?? todayLocal();
  await openShelves(client, author, batchId, day, products.goods);
  const classes = await keep('class', await createClasses(client, companyId, lists.classes));
  const employees = await keep('employee', await createEmployees(client, companyId, lists.employees));
  const { withoutCost } = products;
  const notes =
    withoutCost.length === 0
      ? []
      : [
          `The list has no cost for ${countOf(withoutCost.length, 'item')} in stock, so their quantities were left out: ${withoutCost.slice(0, 10).join(', ')}${withoutCost.length > 10 ? ' …' : ''}`,
        ];
  return { ids: { accounts, customers, vendors, items, classes, employees }, notes };
}
