// What the companies of the demo consist of, and short ways to write that down.

export interface DemoParty {
  name: string;
  email: string;
  phone: string;
  address: string;
  city: string;
  state: string;
  zip: string;
}

export interface DemoEmployee {
  first_name: string;
  last_name: string;
  email: string;
  phone: string;
  department: string;
  job_title: string;
  /** A year's. */
  pay_rate: number;
  pay_type: 'salary';
}

export interface DemoProduct {
  name: string;
  description: string;
  price: number;
  product_type: 'service' | 'inventory';
}

/** What the story of a company is like. */
export type StoryKind =
  'business' | 'nonprofit' | 'government' | 'church' | 'law' | 'travel' | 'real estate' | 'preschool' | 'construction';

/** What comes in and goes out in a usual month, by the numbers of the accounts. 3000 is what the owners take out. */
export type MonthlyFigures = Readonly<Record<string, number>>;

/** A bill that comes every month. */
export interface Purchase {
  /** The place of the vendor in the company's list. */
  vendor: number;
  day: number;
  account: string;
  description: string;
  amount: number;
}

export interface DemoTemplate {
  key: string;
  name: string;
  kind: StoryKind;
  industry: string;
  reporting_standard?: 'fasb_958' | 'gasb';
  /** Of a government's own company. */
  fund_type?: string;
  /** Its further funds, which are companies beside it. */
  funds?: readonly DemoFund[];
  /** Which accounts of its chart stand for those that firms have under these numbers. */
  usualAccounts?: Readonly<Record<string, string>>;
  /** Where it is, as `parties` takes it. */
  town: Town;
  customers: readonly DemoParty[];
  vendors: readonly DemoParty[];
  employees: readonly DemoEmployee[];
  products: readonly DemoProduct[];
  /** Absent: those of the shared company. */
  classes?: readonly string[];
  locations?: readonly string[];
  /** Other names for accounts that the company's chart begins with, by their numbers. */
  accounts?: Readonly<Record<string, string>>;
  monthly: MonthlyFigures;
  /** What it buys beside that which every company needs. */
  purchases?: readonly Purchase[];
  /** Percent on sales, except to shops that sell the goods on. */
  salesTax?: number;
  /** How much donors give, compared with a charity. */
  generosity?: number;
}

/** Kept like a company of its own, by the same people in the same town. */
export type DemoFund = Pick<
  DemoTemplate,
  'name' | 'usualAccounts' | 'employees' | 'products' | 'monthly' | 'purchases'
> & { fund_type: string };

export interface Town {
  city: string;
  state: string;
  zip: string;
  /** The first digits of its telephone numbers. */
  area: string;
}

const streets = ['Congress Ave', 'Mill Street', 'Harbor Road', 'Oak Lane', 'Market Street', 'Station Road', 'Park Row'];

const addressOf = (name: string) =>
  name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');

/** Firms and people of a town by their names. */
export function parties(town: Town, first: number, names: readonly string[]): DemoParty[] {
  return names.map((name, index) => ({
    name,
    email: `office@${addressOf(name)}.example`,
    phone: `(${town.area}) 555-0${100 + first + index}`,
    address: `${(first + index + 2) * 17} ${streets[(first + index) % streets.length]}`,
    city: town.city,
    state: town.state,
    zip: town.zip,
  }));
}

/** First name, last name, department, title and a year's pay. */
export type Person = readonly [string, string, string, string, number];

export function staff(town: Town, firm: string, people: readonly Person[]): DemoEmployee[] {
  return people.map(([first_name, last_name, department, job_title, pay_rate], index) => ({
    first_name,
    last_name,
    email: `${first_name.toLowerCase()}@${addressOf(firm)}.example`,
    phone: `(${town.area}) 555-0${160 + index}`,
    department,
    job_title,
    pay_rate,
    pay_type: 'salary',
  }));
}

export type Sold = readonly [name: string, description: string, price: number];

export const services = (list: readonly Sold[]) => list.map((sold) => product(sold, 'service'));
export const goods = (list: readonly Sold[]) => list.map((sold) => product(sold, 'inventory'));

const product = ([name, description, price]: Sold, product_type: DemoProduct['product_type']): DemoProduct => ({
  name,
  description,
  price,
  product_type,
});
