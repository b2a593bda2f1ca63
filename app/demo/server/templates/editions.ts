// Firms of the trades that have screens of their own.
import { type DemoTemplate, parties, services, staff } from './template.ts';

const ames = { city: 'Ames', state: 'IA', zip: '50010', area: '515' };
const albany = { city: 'Albany', state: 'NY', zip: '12207', area: '518' };
const miami = { city: 'Miami', state: 'FL', zip: '33130', area: '305' };
const boise = { city: 'Boise', state: 'ID', zip: '83702', area: '986' };
const tacoma = { city: 'Tacoma', state: 'WA', zip: '98402', area: '253' };

/**
 * Builds seven vendor names from the name of a town, in a fixed order: office supply first,
 * insurance last. Positions count, since the money requests in work.ts are all paid to vendor 0.
 * With 'Ames' the list starts with 'Ames Office Supply'. The helper of the same name in
 * organizations.ts has other trades in its list, so an edit here does not reach it.
 */
const usualVendors = (name: string) => [
  `${name} Office Supply`,
  `${name} Utilities`,
  `${name} Bookkeeping`,
  `${name} Software`,
  `${name} Property Holdings`,
  `${name} Media`,
  `${name} Insurance`,
];

/**
 * Only this template of the file names a reporting standard, the one for not-for-profit
 * organisations. Rentals and events bring 5,100 a month, while the 6000s come to 9,150, of which
 * 7,800 is the rounded payroll of 94,000 a year. These two accounts alone thus do not carry the
 * church, and higher costs widen the gap.
 */
export const GRACE_CHURCH: DemoTemplate = {
  key: 'GRACE_CHURCH',
  name: 'Grace Community Church',
  kind: 'church',
  industry: 'Church',
  reporting_standard: 'fasb_958',
  town: ames,
  customers: parties(ames, 0, [
    'Adams Wedding',
    'Boy Scout Troop 41',
    'Campus Choir',
    'Downtown Day School',
    'Evening Book Club',
    'Family Meals Program',
    'Garden Society',
  ]),
  vendors: parties(ames, 20, usualVendors('Ames')),
  employees: staff(ames, 'Grace Church', [
    ['Samuel', 'Brooks', 'Ministry', 'Pastor', 58_000],
    ['Lydia', 'Crane', 'Office', 'Parish Secretary', 36_000],
  ]),
  products: services([
    ['Hall rental', 'A day', 280],
    ['Wedding', 'With music', 750],
    ['Room for a class', 'An evening', 60],
    ['Concert', 'Ticket sales of an evening', 420],
  ]),
  classes: ['Worship', 'Youth', 'Building'],
  locations: ['Sanctuary', 'Parish Hall'],
  accounts: { 4000: 'Facility Rentals', 4010: 'Events' },
  monthly: { 4000: 4200, 4010: 900, 6000: 7800, 6100: 600, 6200: 250, 6300: 150, 6500: 200, 6600: 150 },
};

/**
 * Besides income and costs, monthly has an amount for account 3000, which only three templates of
 * this file set. It is written last, but whole-number keys of an object are walked in ascending
 * order, so a loop over monthly meets 3000 first. Payroll is exact: 312,000 a year gives 26,000
 * under 6000.
 */
export const HARLOW_LAW: DemoTemplate = {
  key: 'HARLOW_LAW',
  name: 'Harlow & Reed Attorneys',
  kind: 'law',
  industry: 'Law firm',
  town: albany,
  customers: parties(albany, 0, [
    'Adirondack Builders',
    'Estate of June Porter',
    'Hudson Valley Orchards',
    'Lark Street Tenants',
    'Martin Vega',
    'Schenectady Tool Works',
    'Rachel Stone',
  ]),
  vendors: parties(albany, 20, usualVendors('Albany')),
  employees: staff(albany, 'Harlow Reed', [
    ['Vivian', 'Harlow', 'Attorneys', 'Partner', 132_000],
    ['Simon', 'Reed', 'Attorneys', 'Partner', 128_000],
    ['Kara', 'Flynn', 'Staff', 'Paralegal', 52_000],
  ]),
  products: services([
    ['Legal services', 'By the hour', 320],
    ['Contract review', 'Flat fee', 950],
    ['Court appearance', 'A day', 2100],
    ['Will and estate plan', 'Flat fee', 1400],
  ]),
  classes: ['Litigation', 'Business', 'Estates'],
  locations: ['State Street', 'Courthouse'],
  accounts: { 4000: 'Legal Fees', 4010: 'Flat Fees' },
  monthly: {
    4000: 46_000,
    4010: 7000,
    6000: 26_000,
    6100: 3800,
    6200: 400,
    6300: 900,
    6500: 700,
    6600: 500,
    3000: 9000,
  },
};

/**
 * Income of 17,100 less 12,850 in the 6000s leaves 4,250 a month, so the 1,000 on account 3000
 * stays well within it. The 8,300 under 6000 is 100,000 of salaries divided by twelve and rounded
 * down.
 */
export const WAYFARER_TRAVEL: DemoTemplate = {
  key: 'WAYFARER_TRAVEL',
  name: 'Wayfarer Travel',
  kind: 'travel',
  industry: 'Travel agency',
  town: miami,
  customers: parties(miami, 0, [
    'Bayside Alumni Club',
    'Coral Gables Rotary',
    'Diaz Family',
    'Everglades Photo Group',
    'Gulfstream Sales Team',
    'Keller Honeymoon',
    'Little Havana Seniors',
  ]),
  vendors: parties(miami, 20, usualVendors('Miami')),
  employees: staff(miami, 'Wayfarer', [
    ['Elena', 'Marquez', 'Office', 'Owner', 62_000],
    ['Joy', 'Barker', 'Office', 'Booking Assistant', 38_000],
  ]),
  products: services([
    ['Planning fee', 'For a trip of a week', 250],
    ['Group tour planning', 'Up to 30 people', 1800],
    ['Corporate travel desk', 'A month', 2400],
    ['Visa service', 'Per passport', 90],
  ]),
  classes: ['Cruises', 'Tours', 'Corporate'],
  locations: ['Brickell Office', 'Home Agents'],
  accounts: { 4000: 'Planning Fees', 4010: 'Service Fees' },
  monthly: { 4000: 14_500, 4010: 2600, 6000: 8300, 6100: 2400, 6200: 200, 6300: 450, 6500: 600, 6600: 900, 3000: 1000 },
};

/**
 * The 2,500 on account 3000 compares with 7,300 left of a month's income of 22,900 after 15,600 in
 * the 6000s. Keep that order of size when changing rents or salaries; the payroll of 123,000 a
 * year gives exactly 10,250.
 */
export const FOOTHILL_REALTY: DemoTemplate = {
  key: 'FOOTHILL_REALTY',
  name: 'Foothill Realty & Homes',
  kind: 'real estate',
  industry: 'Real estate brokerage',
  town: boise,
  customers: parties(boise, 0, [
    'Alice Monroe',
    'Brian and Kate Dunn',
    'Clearwater Investments',
    'Derek Hall',
    'Elk Ridge Partners',
    'Fiona Walsh',
    'Grant Sawyer',
  ]),
  vendors: parties(boise, 20, usualVendors('Boise')),
  employees: staff(boise, 'Foothill Realty', [
    ['Megan', 'Frost', 'Office', 'Managing Broker', 74_000],
    ['Troy', 'Ellis', 'Property', 'Property Manager', 49_000],
  ]),
  products: services([
    ['Property management', 'A building, a month', 850],
    ['Market appraisal', 'With a written report', 600],
    ['Staging', 'Furniture for an open house', 1500],
    ['Tenant screening', 'Per applicant', 55],
  ]),
  classes: ['Sales', 'Rentals'],
  locations: ['Front Street', 'North End'],
  accounts: { 4000: 'Management Fees', 4010: 'Appraisals' },
  monthly: {
    4000: 21_000,
    4010: 1900,
    6000: 10_250,
    6100: 2600,
    6200: 250,
    6300: 500,
    6500: 400,
    6600: 1600,
    3000: 2500,
  },
};

/**
 * The customers are families and one public fund, and the products are extras such as camps and
 * classes. Their 10,900 a month stays below the 13,730 of the 6000s, of which 11,000 is the
 * payroll of 133,000 a year, rounded.
 */
export const LITTLE_SPROUTS: DemoTemplate = {
  key: 'LITTLE_SPROUTS',
  name: 'Little Sprouts Preschool',
  kind: 'preschool',
  industry: 'Preschool',
  town: tacoma,
  customers: parties(tacoma, 0, [
    'Alvarez Family',
    'Brennan Family',
    'Cho Family',
    'Daniels Family',
    'Engel Family',
    'Fofana Family',
    'Pierce County Childcare Fund',
  ]),
  vendors: parties(tacoma, 20, usualVendors('Tacoma')),
  employees: staff(tacoma, 'Little Sprouts', [
    ['Nadia', 'Petrov', 'Teaching', 'Director', 56_000],
    ['Beatriz', 'Lima', 'Teaching', 'Lead Teacher', 43_000],
    ['Colin', 'Webb', 'Teaching', 'Assistant Teacher', 34_000],
  ]),
  products: services([
    ['Summer camp', 'A week', 340],
    ['Drop-in day', 'With lunch', 85],
    ['Parents’ evening out', 'Care until ten', 60],
    ['Music class', 'A term', 120],
  ]),
  classes: ['Preschool', 'Summer Camp'],
  locations: ['Yakima Avenue'],
  accounts: { 4000: 'Camps and Care', 4010: 'Classes' },
  monthly: { 4000: 9500, 4010: 1400, 6000: 11_000, 6100: 1900, 6200: 300, 6300: 180, 6500: 100, 6600: 250 },
};
