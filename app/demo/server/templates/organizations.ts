// The organisations of the demo that have no owner: non-profits, an association, districts, towns and schools.
import {
  type DemoFund,
  type DemoTemplate,
  type Person,
  type Purchase,
  parties,
  type Sold,
  services,
  staff,
  type Town,
} from './template.ts';

const madison = { city: 'Madison', state: 'WI', zip: '53703', area: '608' };
const eugene = { city: 'Eugene', state: 'OR', zip: '97401', area: '541' };
const lakeside = { city: 'Lakeside', state: 'MN', zip: '55044', area: '952' };
const cedar = { city: 'Cedar Valley', state: 'ID', zip: '83616', area: '208' };
const hollow = { city: 'Pine Hollow', state: 'NC', zip: '28786', area: '828' };
/**
 * Two templates share this town, the town government and the school district, so a change here
 * reaches both. The zip must stay a string to keep its leading zero.
 */
const maplewood = { city: 'Maplewood', state: 'VT', zip: '05851', area: '802' };
const riverdale = { city: 'Riverdale', state: 'IL', zip: '60827', area: '708' };

/**
 * Purchases name their vendor by position in this list: 0 is office products, 4 building
 * management, 6 fleet service. Names that a template adds after the spread start at 7. A new entry
 * here would push those back by one and make every purchase with vendor 7 or 8 point to the wrong
 * firm, so extend the templates' own lists instead.
 */
const usualVendors = (area: string) => [
  `${area} Office Products`,
  `${area} Power & Water`,
  `${area} Audit Partners`,
  `${area} Data Services`,
  `${area} Building Management`,
  `${area} Print Shop`,
  `${area} Fleet Service`,
];

/**
 * Spread at the top of a template, so a key written further down wins over it. The const assertion
 * keeps the exact literals as types; without it both fields would widen to plain string.
 */
const nonprofit = { kind: 'nonprofit', reporting_standard: 'fasb_958' } as const;

/**
 * Vendor 7 is 'Dane County Growers', the first name after the seven usual ones, and its purchase
 * is booked on 5000, which accounts names 'Cost of Food'. With these 2,600 added to the 18,250 of
 * the 6000s, 2,150 of the 23,000 income is left, so there is little room for a larger purchase.
 * The 13,500 under 6000 is the payroll of 162,000 a year.
 */
export const COMMUNITY_FOOD_BANK: DemoTemplate = {
  ...nonprofit,
  key: 'COMMUNITY_FOOD_BANK',
  name: 'Community Food Bank',
  industry: 'Nonprofit food bank',
  town: madison,
  customers: parties(madison, 0, [
    'Dane County Human Services',
    'Capitol Square Churches',
    'Eastside Schools',
    'Lake Mendota Senior Center',
    'Northside Shelter',
    'University Dining',
    'Willy Street Neighbors',
  ]),
  vendors: parties(madison, 20, [...usualVendors('Madison'), 'Dane County Growers']),
  employees: staff(madison, 'Community Food Bank', [
    ['Grace', 'Olson', 'Programs', 'Executive Director', 72_000],
    ['Miguel', 'Santos', 'Warehouse', 'Warehouse Manager', 48_000],
    ['Ruth', 'Keller', 'Programs', 'Volunteer Coordinator', 42_000],
  ]),
  products: services([
    ['Food boxes', 'Packed for partner agencies, each', 24],
    ['Delivery route', 'A day of deliveries', 310],
    ['Cooking class', 'For up to 12 people', 180],
    ['Warehouse storage', 'Per pallet and month', 35],
  ]),
  classes: ['Programs', 'Administration', 'Fundraising'],
  locations: ['Main Warehouse', 'Southside Pantry'],
  accounts: { 4000: 'Program Service Fees', 4010: 'Storage Fees', 5000: 'Cost of Food' },
  monthly: { 4000: 19_000, 4010: 4000, 6000: 13_500, 6100: 2900, 6200: 600, 6300: 300, 6500: 450, 6600: 500 },
  purchases: [{ vendor: 7, day: 10, account: '5000', description: 'Food from growers', amount: 2600 }],
};

/**
 * Vendor 6 is 'Eugene Fleet Service', which fits the minibuses. Account 6800 appears only in the
 * purchase: it has neither a name in accounts nor an amount in monthly, so the 2,100 comes on top
 * of the 11,400 there. Of 16,500 income that leaves 3,000. Payroll is 105,000 a year, or 8,750 a
 * month.
 */
export const YOUTH_MENTORSHIP_NETWORK: DemoTemplate = {
  ...nonprofit,
  key: 'YOUTH_MENTORSHIP_NETWORK',
  name: 'Youth Mentorship Network',
  industry: 'Nonprofit youth services',
  town: eugene,
  customers: parties(eugene, 0, [
    'Eugene School District',
    'Lane County Youth Office',
    'Oregon Arts Council',
    'River Road Community Center',
    'Springfield Library',
    'University of the Valley',
    'Whiteaker Youth House',
  ]),
  vendors: parties(eugene, 20, usualVendors('Eugene')),
  employees: staff(eugene, 'Youth Mentorship Network', [
    ['Amara', 'Lewis', 'Programs', 'Program Director', 61_000],
    ['Jonas', 'Hale', 'Programs', 'Mentor Coordinator', 44_000],
  ]),
  products: services([
    ['Mentoring group', 'A term for ten pupils', 2400],
    ['Summer workshop', 'A week', 1800],
    ['School visit', 'A morning', 220],
    ['Mentor training', 'Per person', 65],
  ]),
  classes: ['Mentoring', 'Workshops', 'Administration'],
  locations: ['Youth House', 'Schools'],
  accounts: { 4000: 'Program Service Fees', 4010: 'Training Fees' },
  monthly: { 4000: 14_000, 4010: 2500, 6000: 8750, 6100: 1500, 6200: 250, 6300: 200, 6500: 400, 6600: 300 },
  purchases: [{ vendor: 6, day: 10, account: '6800', description: 'Minibuses for workshops', amount: 2100 }],
};

/**
 * The only template here that sets generosity. The single employee still needs the double
 * brackets, as staff takes a list of people and each person is a list too. His 39,000 a year gives
 * the 3,250 under 6000. Vendor 4, 'Lakeside Building Management', does the mowing, on account 6800
 * as an outside purchase and not as payroll.
 */
export const LAKESIDE_HOA: DemoTemplate = {
  ...nonprofit,
  key: 'LAKESIDE_HOA',
  name: 'Lakeside Homeowners Association',
  industry: 'Homeowners association',
  town: lakeside,
  customers: parties(lakeside, 0, [
    'Anderson, 1 Shore Drive',
    'Bakker, 3 Shore Drive',
    'Chen, 5 Shore Drive',
    'Dorsey, 7 Shore Drive',
    'Eriksen, 9 Shore Drive',
    'Flores, 11 Shore Drive',
    'Gupta, 13 Shore Drive',
    'Hughes, 15 Shore Drive',
  ]),
  vendors: parties(lakeside, 20, usualVendors('Lakeside')),
  employees: staff(lakeside, 'Lakeside HOA', [['Paul', 'Bergman', 'Grounds', 'Caretaker', 39_000]]),
  products: services([
    ['Quarterly dues', 'Of one home', 780],
    ['Dock slip', 'A season', 650],
    ['Special assessment', 'Road resurfacing', 1200],
    ['Clubhouse rental', 'A day', 150],
  ]),
  classes: ['Operations', 'Reserves'],
  locations: ['Common Grounds', 'Clubhouse'],
  accounts: { 4000: 'Member Dues', 4010: 'Rentals' },
  monthly: { 4000: 9500, 4010: 700, 6000: 3250, 6100: 400, 6200: 150, 6300: 100, 6500: 100, 6600: 100 },
  purchases: [{ vendor: 4, day: 10, account: '6800', description: 'Mowing, snow and the docks', amount: 1700 }],
  generosity: 0.1,
};

/** Where the accounts of a fund stand that other companies have under their usual numbers. */
const governmental = {
  ...{ 1000: '1010', 1400: '1600', 1500: '1700', 2100: '2150', 2700: '2600', 3000: '3900', 4010: '4300' },
  ...{ 6000: '5000', 6100: '5000', 6150: '5200', 6200: '5000', 6300: '5000', 6400: '5000', 6500: '5100' },
  ...{ 6550: '5000', 6600: '5400', 6700: '5000', 6850: '5000', 7000: '5600' },
};

/**
 * Differs from the governmental map in nine places, for example 4010, which goes to 4100 instead
 * of 4300, and 6500, which goes to 5300 instead of 5100. Account 4000 is in neither map and so
 * keeps its number. Several keys share one target, six of them 5400, so the map cannot be read
 * backwards. No target is itself a key, so looking a number up twice changes nothing, and accounts
 * such as '5100' in purchases are already in the numbering of the fund.
 */
const enterprise = {
  ...{ 1000: '1010', 1400: '1600', 1500: '1700', 2100: '2150', 2700: '2600', 3000: '3900', 4010: '4100' },
  ...{ 6000: '5000', 6100: '5400', 6150: '5200', 6200: '5100', 6300: '5400', 6400: '5400', 6500: '5300' },
  ...{ 6550: '5100', 6600: '5400', 6700: '5400', 6850: '5400', 7000: '5600' },
};

/**
 * The short form in which a template tells about one of its funds. It holds a single worker and a
 * single purchase, which fundOf wraps into the lists that a fund has.
 */
interface FundStory {
  sold: readonly Sold[];
  /**
   * The fifth entry, the pay for a year, also sets the fund's payroll, so it must be a number of
   * the same kind as in the staff lists.
   */
  worker: Person;
  /** A month's, on its two accounts of income. */
  sales: readonly [number, number];
  /**
   * The vendor is a position, and fundOf gives the fund no vendors of its own, so count in the
   * vendor list of the template around it.
   */
  purchase: Purchase;
}

/**
 * Only 'enterprise' gets the enterprise map; every other type, such as 'capital_projects' or
 * 'special_revenue', and a misspelled one too, falls to the governmental map. Payroll is derived
 * here, not typed in as in the templates: a worker at 48,000 puts 4,000 on account 6000, and one
 * at 41,000 puts 3,416.67 there, unrounded. The two sales become accounts 4000 and 4010 in that
 * order, and other costs come only through the purchase.
 */
const fundOf = (
  town: Town,
  name: string,
  fund_type: string,
  { sold, worker, sales, purchase }: FundStory,
): DemoFund => ({
  ...{ name, fund_type, usualAccounts: fund_type === 'enterprise' ? enterprise : governmental },
  ...{ employees: staff(town, name, [worker]), products: services(sold), purchases: [purchase] },
  monthly: { 4000: sales[0], 4010: sales[1], 6000: worker[4] / 12 },
});

/**
 * Shared by the five templates below through a spread, so they all point to the same classes
 * array, which the const assertion makes read-only for the compiler. The spread must stay first,
 * because the school district replaces the industry further down.
 */
const government = {
  kind: 'government',
  reporting_standard: 'gasb',
  industry: 'Government',
  classes: ['Operations', 'Projects'],
} as const;

/**
 * Four templates turn these eight surnames into customers by adding a word, so 'Abbott' becomes
 * 'Abbott Ranch' or 'Abbott Farm'. A name added here gives each of the four one more customer.
 */
const residents = ['Abbott', 'Barnes', 'Costa', 'Delgado', 'Ellison', 'Foster', 'Grant', 'Howe'];

/**
 * A template picks its account map itself, unlike a fund, so usualAccounts has to be changed
 * together with fund_type. Vendor 7 is 'Gem County Ambulance' and vendor 6 the fleet service,
 * which also gets the payment for the ladder truck in the equipment fund. Income of 43,500 less
 * payroll of 12,600 and purchases of 21,800 leaves 9,100 a month, if each purchase is counted
 * once.
 */
export const CEDAR_VALLEY_FIRE_DISTRICT: DemoTemplate = {
  ...government,
  key: 'CEDAR_VALLEY_FIRE_DISTRICT',
  name: 'Cedar Valley Fire District',
  fund_type: 'general',
  town: cedar,
  customers: parties(
    cedar,
    0,
    residents.map((name) => `${name} Ranch`),
  ),
  vendors: parties(cedar, 20, [...usualVendors('Cedar Valley'), 'Gem County Ambulance']),
  employees: staff(cedar, 'Cedar Valley Fire', [
    ['Ray', 'Colter', 'Operations', 'Fire Chief', 84_000],
    ['Dana', 'Whitfield', 'Operations', 'Captain', 67_000],
  ]),
  products: services([
    ['Fire levy', 'Per property and year', 940],
    ['Ambulance transport', 'Within the district', 1150],
    ['Standby at events', 'A day with an engine', 800],
    ['Burn permit', 'For one season', 25],
  ]),
  locations: ['Station 1', 'Station 2'],
  usualAccounts: governmental,
  monthly: { 4000: 42_000, 4010: 1500, 6000: 12_600 },
  purchases: [
    { vendor: 7, day: 4, account: '5100', description: 'Ambulance crews, shared with the county', amount: 14_500 },
    { vendor: 6, day: 18, account: '5100', description: 'Engines and gear', amount: 7300 },
  ],
  funds: [
    fundOf(cedar, 'Equipment Replacement Fund', 'capital_projects', {
      sold: [
        ['Equipment levy', 'Per property and year', 240],
        ['Grant for gear', 'Of the state, a share', 420],
        ['Sale of old gear', 'A lot', 310],
        ['Use by neighbors', 'An engine, a day', 150],
      ],
      worker: ['Otto', 'Lindgren', 'Operations', 'Fleet Mechanic', 41_000],
      sales: [12_000, 600],
      purchase: { vendor: 6, day: 12, account: '5100', description: 'Payment for the ladder truck', amount: 2500 },
    }),
  ],
};

/**
 * The district itself is of the enterprise type, so it and its sewer fund both use the enterprise
 * map, and 4010 lands on 4100 in both. Two vendors are added: 7 treats water and 8 digs, and the
 * sewer fund uses 8 as well for its upkeep. Swapping the two names would give the chlorine to the
 * excavator. Payroll is 99,000 a year, or 8,250 a month.
 */
export const PINE_HOLLOW_WATER_DISTRICT: DemoTemplate = {
  ...government,
  key: 'PINE_HOLLOW_WATER_DISTRICT',
  name: 'Pine Hollow Water District',
  fund_type: 'enterprise',
  town: hollow,
  customers: parties(
    hollow,
    0,
    residents.map((name) => `${name} Household`),
  ),
  vendors: parties(hollow, 20, [
    ...usualVendors('Pine Hollow'),
    'Blue Ridge Water Treatment',
    'Hollow Creek Excavating',
  ]),
  employees: staff(hollow, 'Pine Hollow Water', [
    ['Lyle', 'Harper', 'Plant', 'Plant Operator', 58_000],
    ['Tess', 'Morgan', 'Office', 'Billing Clerk', 41_000],
  ]),
  products: services([
    ['Water service', 'Households of a street, a month', 1280],
    ['Irrigation water', 'Per acre-foot', 310],
    ['Meter reading', 'For a neighboring district', 400],
    ['New connection', 'With a meter', 2600],
  ]),
  locations: ['Treatment Plant', 'Reservoir'],
  usualAccounts: enterprise,
  monthly: { 4000: 31_000, 4010: 5200, 6000: 8250 },
  purchases: [
    { vendor: 7, day: 4, account: '5100', description: 'Chlorine and filter sand', amount: 6400 },
    { vendor: 8, day: 18, account: '5300', description: 'Repairs of mains', amount: 9200 },
  ],
  funds: [
    fundOf(hollow, 'Sewer Fund', 'enterprise', {
      sold: [
        ['Sewer service', 'Households of a street, a month', 520],
        ['Septage', 'A truckload', 180],
        ['Storm drain fee', 'Per parcel and year', 95],
        ['New connection', 'With an inspection', 250],
      ],
      worker: ['Ada', 'Quinn', 'Plant', 'Sewer Operator', 46_000],
      sales: [16_000, 1000],
      purchase: { vendor: 8, day: 12, account: '5300', description: 'Upkeep of sewers', amount: 6000 },
    }),
  ],
};

/**
 * Built once when the module loads and used by both the town and the city, which then hold the
 * same object. Change a price here and both follow; changing the object at run time would show in
 * both too.
 */
const townServices = services([
  ['Property tax', 'Of one parcel, a half year', 2850],
  ['Snow removal', 'For private roads', 420],
  ['Building permit', 'With inspection', 350],
  ['Recreation program', 'A season', 120],
]);

/**
 * The funds show both branches of fundOf: the water fund is an enterprise and books 4010 on 4100,
 * while the library is 'special_revenue' and books it on 4300 like the town. Vendors 7 and 8 are
 * the paving firm and the sheriff; 4, building management, serves the ball fields and also the
 * pumps of the water fund. The library buys from 0, the office products. Purchases of 36,500 and
 * payroll of 12,600 stand against 60,400 of income.
 */
export const TOWN_OF_MAPLEWOOD: DemoTemplate = {
  ...government,
  key: 'TOWN_OF_MAPLEWOOD',
  name: 'Town of Maplewood',
  fund_type: 'general',
  town: maplewood,
  customers: parties(
    maplewood,
    0,
    residents.map((name) => `${name} Farm`),
  ),
  vendors: parties(maplewood, 20, [...usualVendors('Maplewood'), 'Kingdom Paving', 'Caledonia County Sheriff']),
  employees: staff(maplewood, 'Town of Maplewood', [
    ['Irene', 'Castle', 'Office', 'Town Clerk', 52_000],
    ['Walt', 'Jensen', 'Public Works', 'Road Foreman', 56_000],
    ['Nora', 'Blake', 'Recreation', 'Recreation Director', 43_000],
  ]),
  products: townServices,
  locations: ['Town Hall', 'Town Garage'],
  usualAccounts: governmental,
  monthly: { 4000: 58_000, 4010: 2400, 6000: 12_600 },
  purchases: [
    { vendor: 7, day: 4, account: '5200', description: 'Paving, gravel and road salt', amount: 18_500 },
    { vendor: 8, day: 11, account: '5100', description: 'Patrols of the sheriff', amount: 13_200 },
    { vendor: 4, day: 18, account: '5400', description: 'Upkeep of the ball fields', amount: 4800 },
  ],
  funds: [
    fundOf(maplewood, 'Water and Sewer Fund', 'enterprise', {
      sold: [
        ['Water service', 'Households of a street, a month', 480],
        ['Sewer service', 'Households of a street, a month', 390],
        ['Hydrant rental', 'A season', 120],
        ['New connection', 'With a meter', 225],
      ],
      worker: ['Gus', 'Larkin', 'Public Works', 'Water Operator', 48_000],
      sales: [18_000, 900],
      purchase: { vendor: 4, day: 12, account: '5300', description: 'Upkeep of pumps and mains', amount: 7800 },
    }),
    fundOf(maplewood, 'Library Fund', 'special_revenue', {
      sold: [
        ['Library levy', 'Per property and year', 185],
        ['Grant for books', 'Of the state, a share', 260],
        ['Share of a neighboring town', 'Per reader and year', 45],
        ['Room for meetings', 'An evening', 40],
      ],
      worker: ['Hazel', 'Moore', 'Library', 'Librarian', 40_000],
      sales: [13_000, 400],
      purchase: { vendor: 0, day: 12, account: '5400', description: 'Books and events', amount: 3600 },
    }),
  ],
};

/**
 * The largest purchases go to the two added vendors, 7 for paving and 8 for public safety, and the
 * street fund hires 7 again. That fund sells for 42,800 a month and spends 5,500 on its engineer
 * and 28,500 on the contractor, which leaves 8,800. In the general part, the payroll of 343,000 a
 * year is rounded to 28,600, and a raise has to be entered there by hand, while the funds follow
 * their worker.
 */
export const CITY_OF_RIVERDALE: DemoTemplate = {
  ...government,
  key: 'CITY_OF_RIVERDALE',
  name: 'City of Riverdale',
  fund_type: 'general',
  town: riverdale,
  customers: parties(
    riverdale,
    0,
    residents.map((name) => `${name} Properties`),
  ),
  vendors: parties(riverdale, 20, [...usualVendors('Riverdale'), 'Calumet Paving', 'South Suburban Public Safety']),
  employees: staff(riverdale, 'City of Riverdale', [
    ['Monica', 'Reyes', 'Finance', 'Finance Director', 98_000],
    ['Carl', 'Dawson', 'Public Works', 'City Engineer', 92_000],
    ['Yusuf', 'Amin', 'Public Safety', 'Police Captain', 89_000],
    ['Pam', 'Foley', 'Parks', 'Parks Manager', 64_000],
  ]),
  products: townServices,
  locations: ['City Hall', 'Public Works Yard'],
  usualAccounts: governmental,
  monthly: { 4000: 124_000, 4010: 6800, 6000: 28_600 },
  purchases: [
    { vendor: 7, day: 4, account: '5200', description: 'Paving and street lights', amount: 35_000 },
    { vendor: 8, day: 11, account: '5100', description: 'Emergency calls and patrols', amount: 38_000 },
    { vendor: 4, day: 18, account: '5400', description: 'Upkeep of parks', amount: 12_500 },
  ],
  funds: [
    fundOf(riverdale, 'Street Improvement Fund', 'capital_projects', {
      sold: [
        ['Fuel tax share', 'Of the state, a part', 1250],
        ['Street assessment', 'Per frontage', 640],
        ['Utility cut', 'With repaving', 380],
        ['Closure permit', 'A day', 85],
      ],
      worker: ['Renee', 'Walsh', 'Public Works', 'Project Engineer', 66_000],
      sales: [42_000, 800],
      purchase: { vendor: 7, day: 12, account: '5200', description: 'Contractor for Halsted Street', amount: 28_500 },
    }),
    fundOf(riverdale, 'Parking Fund', 'enterprise', {
      sold: [
        ['Parking permits', 'Of a firm, a month', 360],
        ['Garage spaces', 'A row, a month', 520],
        ['Event parking', 'An evening', 275],
        ['Charging stations', 'A week', 110],
      ],
      worker: ['Darnell', 'Price', 'Parking', 'Garage Supervisor', 39_000],
      sales: [17_000, 1200],
      purchase: { vendor: 4, day: 12, account: '5400', description: 'Operator of the garages', amount: 8000 },
    }),
  ],
};

/**
 * The industry comes after the spread and so replaces 'Government'. The district shares its town
 * with the Town of Maplewood, and the numbers given to parties are 8 and 30 here instead of 0 and
 * 20: the town has eight customers and nine vendors, so counting from its own starts would reach 7
 * and 28 and stay clear of these. 'Northeast' likewise keeps the usual vendors from having the
 * town's names. Vendor 7 is the learning cooperative, whose 61,000 is more than twice the payroll
 * of 26,000.
 */
export const MAPLEWOOD_UNIFIED_SCHOOL_DISTRICT: DemoTemplate = {
  ...government,
  key: 'MAPLEWOOD_UNIFIED_SCHOOL_DISTRICT',
  name: 'Maplewood Unified School District',
  industry: 'School district',
  fund_type: 'general',
  town: maplewood,
  customers: parties(maplewood, 8, [
    'Town of Maplewood Assessor',
    'Burke Township',
    'Concord Township',
    'Kirby Township',
    'Lyndon Parent Council',
    'State Education Agency',
    'Maplewood Sports Boosters',
  ]),
  vendors: parties(maplewood, 30, [...usualVendors('Northeast'), 'Northeast Learning Cooperative']),
  employees: staff(maplewood, 'Maplewood Schools', [
    ['Edith', 'Lang', 'Administration', 'Superintendent', 118_000],
    ['Oscar', 'Perry', 'Instruction', 'Principal', 94_000],
    ['June', 'Wallace', 'Instruction', 'Teacher', 61_000],
    ['Hank', 'Russo', 'Transport', 'Bus Driver', 38_000],
  ]),
  products: services([
    ['School tax share', 'Of a township, a month', 21_000],
    ['Tuition of another district', 'A pupil and year', 14_500],
    ['Bus service', 'A route and month', 3900],
    ['Gymnasium rental', 'An evening', 90],
  ]),
  locations: ['Maplewood High School', 'Elementary School'],
  usualAccounts: governmental,
  monthly: { 4000: 132_000, 4010: 700, 6000: 26_000 },
  purchases: [
    { vendor: 7, day: 4, account: '5000', description: 'Teachers of the regional cooperative', amount: 61_000 },
    { vendor: 6, day: 11, account: '5200', description: 'School buses', amount: 14_500 },
    { vendor: 4, day: 18, account: '5200', description: 'Upkeep of the buildings', amount: 11_000 },
  ],
  funds: [
    fundOf(maplewood, 'Food Service Fund', 'special_revenue', {
      sold: [
        ['School lunches', 'A class, a week', 340],
        ['Federal meal share', 'A school, a week', 780],
        ['Breakfast program', 'A class, a week', 150],
        ['Catering', 'A meeting', 95],
      ],
      worker: ['Rosalie', 'Dunn', 'Kitchen', 'Kitchen Manager', 37_000],
      sales: [19_000, 600],
      purchase: { vendor: 0, day: 12, account: '5300', description: 'Groceries and kitchen staff', amount: 9800 },
    }),
  ],
};
