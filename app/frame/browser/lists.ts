// The open company's accounts, customers, vendors and items, one shared copy each. Callers that ask in the same
// moment share one request, and a copy younger than a minute needs none.
import { unpackRows } from '../common/packed-rows.ts';
import { publish, publishValue } from './publish.ts';
import { RequestError, request } from './request.ts';
import { onCompanyChanged, state } from './state.ts';

export interface Account {
  id: number;
  account_number: string | null;
  account_name: string;
  account_type: string;
  parent_account_id: number | null;
  is_active: boolean;
  [column: string]: any;
}

export interface Customer {
  id: number;
  customer_name: string;
  [column: string]: any;
}

export interface Vendor {
  id: number;
  vendor_name: string;
  [column: string]: any;
}

export interface Item {
  id: number;
  name: string;
  [column: string]: any;
}

export const freshMs = 60_000;

interface ListAddress {
  path: string;
  /** What is asked for each time. */
  query?: string;
  /** The query that also brings inactive records. */
  inactiveQuery?: string;
  /** The member that holds the rows when the answer is no bare list. */
  member?: string;
}

export class SharedList<Row extends object> {
  /** When the list was last read, in milliseconds; 0 when it is out of date. */
  lastLoaded = 0;
  /** The request under way, for everyone who asks meanwhile. */
  loading: Promise<Row[]> | null = null;
  /** A screen shows inactive records too. */
  showsInactive = false;
  private rows: Row[] = [];
  /** Rises with each invalidation: an answer of an earlier turn is out of date. */
  private turn = 0;
  private readonly address: ListAddress;
  private readonly listeners = new Set<(rows: Row[]) => void>();

  constructor(address: ListAddress) {
    this.address = address;
    onCompanyChanged(() => this.forget());
  }

  /** False also after a refused request. */
  get isFresh(): boolean {
    return Date.now() - this.lastLoaded < freshMs;
  }

  /** The list as it stands, without a request; empty before the first one has answered. */
  current(): Row[] {
    return this.rows;
  }

  /**
   * The list, from the server when it is out of date. A refused request leaves it as it was; without any answer
   * the failure is thrown to everyone who waits.
   */
  load(forceRefresh = false): Promise<Row[]> {
    if (state.companyId === null) return Promise.resolve(this.rows);
    if (this.rows.length > 0 && this.isFresh && !forceRefresh) return Promise.resolve(this.rows);
    this.loading ??= this.read();
    return this.loading;
  }

  /**
   * Has the next `load` ask the server again. To be called by whoever creates, changes or deletes a record; a
   * request that was under way may have missed the change, so nobody joins it any more.
   */
  invalidate(): void {
    this.lastLoaded = 0;
    this.loading = null;
    this.turn += 1;
  }

  /** The list as the server has it now, after a change of its records. */
  reload(): Promise<Row[]> {
    this.invalidate();
    return this.load();
  }

  /** Takes over rows that a screen has read itself. */
  replace(rows: Row[]): void {
    this.rows = rows;
    for (const listener of [...this.listeners]) listener(rows);
  }

  /** Calls the listener after each change of the list; answers a function that ends the listening. */
  onChange(listener: (rows: Row[]) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  private async read(): Promise<Row[]> {
    const { path, query, inactiveQuery, member } = this.address;
    const turn = this.turn;
    try {
      const queries = [query, this.showsInactive && inactiveQuery].filter(Boolean);
      const answer = await request('GET', queries.length > 0 ? `${path}?${queries.join('&')}` : path);
      if (turn !== this.turn) return this.load();
      this.lastLoaded = Date.now();
      this.replace(unpackRows<Row>(answer) ?? ((member && answer?.[member]) || []));
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
    } finally {
      if (turn === this.turn) this.loading = null;
    }
    return this.rows;
  }

  /** Another company's records must never be offered, not even until the first answer for the new one. */
  private forget(): void {
    this.invalidate();
    this.replace([]);
  }
}

/** Choosing from a list needs no balances, which take longer to add up than all else. */
const withoutSums = 'brief=true';

export const accountList = new SharedList<Account>({
  path: '/api/accounts',
  query: 'packed=true',
  inactiveQuery: 'includeInactive=true',
});
export const customerList = new SharedList<Customer>({
  path: '/api/customers/summary',
  query: withoutSums,
  inactiveQuery: 'includeInactive=true',
  member: 'customers',
});
export const vendorList = new SharedList<Vendor>({
  path: '/api/vendors',
  query: withoutSums,
  inactiveQuery: 'includeInactive=true',
  member: 'vendors',
});
/** Products and services. */
export const itemList = new SharedList<Item>({ path: '/api/products', query: 'active_only=true&packed=true' });

/** Reads those of the lists that nothing is known of yet. Others are good enough to know a name by. */
export async function loadUnknown(...lists: SharedList<any>[]): Promise<void> {
  const unknown = lists.filter((list) => list.current().length === 0 && !list.isFresh);
  await Promise.all(unknown.map((list) => list.load()));
}

const dataCache = { accounts: accountList, customers: customerList, vendors: vendorList } as const;

/** Marks one list, or 'all' of them, as out of date. */
function invalidateDataCache(type: string): void {
  for (const [name, list] of Object.entries(dataCache)) {
    if (type === name || type === 'all') list.invalidate();
  }
}

/** Publishes the lists under the names by which other screens know them. */
export function publishLists(): void {
  publish({
    dataCache,
    invalidateDataCache,
    ensureAccountsLoaded: (forceRefresh?: boolean) => accountList.load(forceRefresh),
    ensureCustomersLoaded: (forceRefresh?: boolean) => customerList.load(forceRefresh),
    ensureVendorsLoaded: (forceRefresh?: boolean) => vendorList.load(forceRefresh),
  });
  publishList('Accounts', accountList);
  publishList('Customers', customerList);
  publishList('Vendors', vendorList);
}

function publishList<Row extends object>(name: string, list: SharedList<Row>): void {
  publishValue(
    `all${name}`,
    () => list.current(),
    (rows: Row[]) => list.replace(rows),
  );
  publishValue(
    `showInactive${name}`,
    () => list.showsInactive,
    (shows: boolean) => {
      list.showsInactive = shows;
      list.invalidate();
    },
  );
}
