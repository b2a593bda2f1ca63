// Whoever tells a story enters it as a user does at the pages: through the routes, with their checks, in the name of the
// user whose session this is.
import { addDays, addMonths } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { askOwnRoutes, type OwnRequest } from '../../../frame/server/own-routes.ts';
import type { DemoTemplate } from '../templates/template.ts';

export interface Teller {
  companyId: number;
  template: DemoTemplate;
  today: string;
  /** The first days of the months that the story tells, up to the present one. */
  months: readonly string[];
  get(path: string): Promise<any>;
  post(path: string, body?: object): Promise<any>;
  put(path: string, body?: object): Promise<any>;
  patch(path: string, body?: object): Promise<any>;
  /** The same sequence in each telling. */
  random(limit: number): number;
  /** The account's id, by the number that firms have for it. */
  account(number: string): number;
  hasAccount(number: string): boolean;
  /** To be called after accounts were added. */
  readAccounts(): Promise<void>;
  /** The same in another company of the same user. */
  inCompany(companyId: number, template: DemoTemplate): Promise<Teller>;
}

export interface Telling {
  token: string;
  monthCount: number;
  /** Where the sequence of chance begins. */
  seed: number;
}

export async function openTeller(telling: Telling, companyId: number, template: DemoTemplate): Promise<Teller> {
  const headers = { authorization: `Bearer ${telling.token}`, 'x-company-id': String(companyId) };
  const ask = async (method: OwnRequest['method'], path: string, body?: object) => {
    const answer = await askOwnRoutes({ method, path: `/api/${path}`, headers, body });
    if (answer.status < 300) return answer.body;
    const refusal = answer.body?.error ?? answer.body;
    throw new Error(`${template.name}: ${method} ${path} answered ${answer.status}: ${refusal}`);
  };
  const accounts = new Map<string, number>();
  const today = todayLocal();
  const thisMonth = `${today.slice(0, 7)}-01`;
  const teller: Teller = {
    companyId,
    template,
    today,
    months: Array.from({ length: telling.monthCount }, (_, index) =>
      addMonths(thisMonth, index + 1 - telling.monthCount),
    ),
    get: (path) => ask('GET', path),
    post: (path, body = {}) => ask('POST', path, body),
    put: (path, body = {}) => ask('PUT', path, body),
    patch: (path, body = {}) => ask('PATCH', path, body),
    random: randomNumbers(telling.seed),
    account(number) {
      const id = accounts.get(template.usualAccounts?.[number] ?? number);
      if (id === undefined) throw new Error(`${template.name} has no account ${number}`);
      return id;
    },
    hasAccount: (number) => accounts.has(number),
    async readAccounts() {
      for (const { id, account_number } of await ask('GET', 'accounts')) accounts.set(account_number, id);
    },
    // From another place on, or all books would look the same.
    inCompany: (otherId, other) => openTeller({ ...telling, seed: telling.seed + other.name.length }, otherId, other),
  };
  await teller.readAccounts();
  return teller;
}

function randomNumbers(seed: number): (limit: number) => number {
  let state = seed;
  return (limit) => {
    state = (state * 1_103_515_245 + 12_345) % 2_147_483_648;
    return Math.floor((state / 2_147_483_648) * limit);
  };
}

/** The nth day of the month that begins with that date. */
export const dayOf = (month: string, day: number): string => addDays(month, day - 1);

export const cents = (amount: number): number => Math.round(amount * 100) / 100;
