// The firms among the companies of the demo.
import { type DemoTemplate, goods, parties, services, staff } from './template.ts';

/**
 * Each town object goes into its template three times: as the town itself, and to parties and
 * staff for the people and firms around it. Editing the object here therefore moves the whole
 * company, and the mileage story takes its start location from the same city.
 */
const austin = { city: 'Austin', state: 'TX', zip: '78701', area: '512' };
/**
 * Zip codes stay strings because of values such as this one: as a number, 04101 would lose its
 * leading zero.
 */
const portland = { city: 'Portland', state: 'ME', zip: '04101', area: '207' };
const denver = { city: 'Denver', state: 'CO', zip: '80202', area: '303' };
const seattle = { city: 'Seattle', state: 'WA', zip: '98101', area: '206' };
const savannah = { city: 'Savannah', state: 'GA', zip: '31401', area: '912' };
const columbus = { city: 'Columbus', state: 'OH', zip: '43215', area: '614' };

/**
 * These lists are exported apart from the templates, which may leave such fields out: Riverstone
 * sets neither classes nor locations, and Brightloop sets classes but no locations.
 */
export const defaultClasses = ['Consulting', 'Training', 'Executive Coaching', 'Internal'];
export const defaultLocations = ['Austin HQ', 'Houston Office', 'Remote'];
export const defaultWarehouses = ['Main Warehouse'];

/**
 * The amount for 6000 is the payroll of the staff above: 92,000 + 84,000 + 68,000 + 56,000 is
 * 300,000 a year, or 25,000 a month. Nothing derives it, so a changed salary needs a new figure
 * here by hand. The order of customers matters too: the stories in work.ts give the first one the
 * project, the first two the smaller care plan and the second one the retainer.
 */
export const RIVERSTONE_CONSULTING: DemoTemplate = {
  key: 'RIVERSTONE_CONSULTING',
  name: 'Riverstone Consulting LLC',
  kind: 'business',
  industry: 'Management consulting',
  town: austin,
  customers: parties(austin, 0, [
    'Harbor Point Dental Group',
    'Lone Star Logistics',
    'Bluebonnet Hospitality',
    'Cedar Park Manufacturing',
    'Hillside Medical Partners',
    'Pecan Street Brewing',
    'Westlake Realty Advisors',
    'Capitol City Credit Union',
  ]),
  vendors: parties(austin, 20, [
    'Central Office Supply',
    'Texas Fiber & Power',
    'Barton & Wells CPAs',
    'Northgate Software',
    'Congress Avenue Properties',
    'Brightside Media',
    'Lakeway Insurance Agency',
  ]),
  employees: staff(austin, 'Riverstone Consulting', [
    ['Maya', 'Torres', 'Consulting', 'Principal Consultant', 92_000],
    ['Daniel', 'Okafor', 'Consulting', 'Senior Consultant', 84_000],
    ['Priya', 'Raman', 'Training', 'Training Lead', 68_000],
    ['Claire', 'Novak', 'Operations', 'Office Manager', 56_000],
  ]),
  products: services([
    ['Strategy consulting', 'Consulting, by the hour', 250],
    ['Process documentation', 'Written procedures, by the hour', 200],
    ['Transformation assessment', 'Review of operations with a report', 8500],
    ['On-site training day', 'A day of training for up to 20 people', 5000],
    ['Executive coaching', 'Monthly coaching meetings', 2500],
  ]),
  accounts: { 4000: 'Consulting Revenue', 4010: 'Training Revenue', 6200: 'Office Supplies' },
  monthly: { 4000: 45_000, 4010: 8000, 6000: 25_000, 6100: 4500, 6200: 500, 6300: 1200, 6500: 2000, 6600: 1500 },
};

/**
 * The only firm in this group whose products go through goods instead of services, as it sells
 * things and not work. Its four salaries add up to 172,000 a year, which is 14,333 a month and
 * stands rounded as 14,300 under 6000. Classes and locations are its own, so a new shop or sales
 * channel is added in those lists.
 */
export const COASTAL_OUTFITTERS: DemoTemplate = {
  key: 'COASTAL_OUTFITTERS',
  name: 'Coastal Outfitters Inc.',
  kind: 'business',
  industry: 'Retail',
  town: portland,
  customers: parties(portland, 0, [
    'Casco Bay Kayak Tours',
    'Eastern Prom Sailing School',
    'Harborview Inn',
    'Maine Trails Club',
    'Munjoy Hill Fitness',
    'Old Port Gift Gallery',
    'Peaks Island Rentals',
    'Westbrook Scouts',
  ]),
  vendors: parties(portland, 20, [
    'Northern Canvas Mills',
    'Casco Power & Light',
    'Dirigo Bookkeeping',
    'Shoreline Systems',
    'Commercial Street Holdings',
    'Tidewater Advertising',
    'Granite State Insurance',
  ]),
  employees: staff(portland, 'Coastal Outfitters', [
    ['Hannah', 'Leclair', 'Store', 'Store Manager', 58_000],
    ['Owen', 'Pike', 'Store', 'Sales Associate', 37_000],
    ['Rosa', 'Mendes', 'Store', 'Sales Associate', 36_000],
    ['Theo', 'Grant', 'Warehouse', 'Stock Keeper', 41_000],
  ]),
  products: goods([
    ['Waxed canvas jacket', 'Water-repellent, lined', 189],
    ['Touring backpack 35 l', 'With rain cover', 129],
    ['Dry bag 20 l', 'Roll-top, welded seams', 39],
    ['Wool sweater', 'Knitted in Maine', 98],
    ['Trail boots', 'Full-grain leather', 165],
    ['Enamel mug', 'With the harbor light', 16],
  ]),
  classes: ['Store', 'Wholesale', 'Online'],
  locations: ['Old Port Store', 'Portland Warehouse'],
  accounts: { 4000: 'Store Sales', 4010: 'Wholesale' },
  monthly: { 4000: 26_000, 4010: 24_000, 6000: 14_300, 6100: 3800, 6200: 400, 6300: 600, 6500: 500, 6600: 1800 },
};

/**
 * The kind differs from the 'business' of the other firms here, so changing it is more than a
 * change of label for code that tells companies apart by kind. Payroll is exact: 252,000 a year
 * gives the 21,000 under 6000. Income of 88,000 a month stands against 28,400 in the 6000s, which
 * leaves 59,600 before anything the template does not list.
 */
export const PINEPOINT_BUILDERS: DemoTemplate = {
  key: 'PINEPOINT_BUILDERS',
  name: 'Pinepoint Builders LLC',
  kind: 'construction',
  industry: 'Construction contractor',
  town: denver,
  customers: parties(denver, 0, [
    'Aspen Ridge Homes',
    'Bear Creek Dental',
    'City Park Apartments',
    'Foothills Montessori',
    'Golden Gate Brewery',
    'Larimer Lofts',
    'Red Rocks Veterinary',
  ]),
  vendors: parties(denver, 20, [
    'Front Range Lumber',
    'Mile High Utilities',
    'Summit Accounting Group',
    'Blueprint Software',
    'Platte River Yards',
    'Colorado Sign Works',
    'High Plains Electric',
  ]),
  employees: staff(denver, 'Pinepoint Builders', [
    ['Luis', 'Herrera', 'Field', 'Site Superintendent', 78_000],
    ['Beth', 'Larsen', 'Field', 'Carpenter', 61_000],
    ['Marcus', 'Hill', 'Field', 'Carpenter', 59_000],
    ['Joan', 'Whitaker', 'Office', 'Project Coordinator', 54_000],
  ]),
  products: services([
    ['Framing', 'Per day with a crew of three', 1900],
    ['Kitchen remodel', 'Labor and fixtures', 24_000],
    ['Site supervision', 'By the hour', 95],
    ['Deck construction', 'Per square foot', 48],
  ]),
  classes: ['Residential', 'Commercial'],
  locations: ['Denver Yard', 'Boulder'],
  accounts: { 4000: 'Construction Revenue', 4010: 'Service Calls' },
  monthly: { 4000: 82_000, 4010: 6000, 6000: 21_000, 6100: 3600, 6200: 600, 6300: 900, 6500: 1400, 6600: 900 },
};

/**
 * Payroll weighs most here: 462,000 a year makes the 38,500 under 6000, out of 59,350 in all the
 * 6000s. Against an income of 68,000 + 14,000 that leaves 22,650 a month, so one more engineer at
 * 122,000, about 10,200 a month, would take nearly half of it.
 */
export const BRIGHTLOOP_SOFTWARE: DemoTemplate = {
  key: 'BRIGHTLOOP_SOFTWARE',
  name: 'Brightloop Software Inc.',
  kind: 'business',
  industry: 'Software',
  town: seattle,
  customers: parties(seattle, 0, [
    'Ballard Clinics',
    'Cascade Freight',
    'Emerald Schools Network',
    'Fremont Foods',
    'Green Lake Insurance',
    'Puget Property Group',
    'Rainier Retail',
    'Sound Transit Partners',
  ]),
  vendors: parties(seattle, 20, [
    'Union Street Supplies',
    'Lakeside Internet',
    'Kerry Park Legal',
    'Stratus Hosting',
    'Pioneer Square Offices',
    'Signal Marketing',
    'Olympic Benefits',
  ]),
  employees: staff(seattle, 'Brightloop Software', [
    ['Ines', 'Park', 'Engineering', 'Lead Engineer', 148_000],
    ['Tom', 'Becker', 'Engineering', 'Engineer', 122_000],
    ['Aisha', 'Khan', 'Product', 'Product Manager', 118_000],
    ['Noah', 'Reed', 'Support', 'Support Engineer', 74_000],
  ]),
  products: services([
    ['Loop Team', 'Subscription for up to 25 people, a month', 890],
    ['Loop Business', 'Subscription for up to 200 people, a month', 3900],
    ['Onboarding', 'Set-up and training', 6000],
    ['Custom integration', 'Development, by the day', 1450],
  ]),
  classes: ['Subscriptions', 'Services'],
  accounts: { 4000: 'Subscription Revenue', 4010: 'Service Revenue' },
  monthly: { 4000: 68_000, 4010: 14_000, 6000: 38_500, 6100: 6200, 6200: 450, 6300: 7200, 6500: 1800, 6600: 5200 },
};

/**
 * The name has an ampersand while staff gets 'Maple and Vine' spelled out, so renaming the firm
 * means changing both strings. Four salaries of 180,000 together give the 15,000 under 6000. The
 * two income accounts follow the first two products, dinner service and catering, while the
 * classes add a bar that has no account of its own here.
 */
export const MAPLE_VINE_BISTRO: DemoTemplate = {
  key: 'MAPLE_VINE_BISTRO',
  name: 'Maple & Vine Bistro',
  kind: 'business',
  industry: 'Restaurant',
  town: savannah,
  customers: parties(savannah, 0, [
    'Bay Street Weddings',
    'Forsyth Park Conservancy',
    'Georgia Port Council',
    'Historic Inns of Savannah',
    'Jones Street Law',
    'River Walk Events',
    'Tybee Film Festival',
  ]),
  vendors: parties(savannah, 20, [
    'Lowcountry Produce',
    'Savannah Gas & Electric',
    'Chatham Accounting',
    'Table Systems',
    'Broughton Street Realty',
    'Coastal Print & Web',
    'Island Seafood',
  ]),
  employees: staff(savannah, 'Maple and Vine', [
    ['Camille', 'Dubois', 'Kitchen', 'Head Chef', 64_000],
    ['Jamal', 'Carter', 'Kitchen', 'Line Cook', 39_000],
    ['Ella', 'Sims', 'Service', 'Floor Manager', 46_000],
    ['Ben', 'Ortiz', 'Service', 'Server', 31_000],
  ]),
  products: services([
    ['Dinner service', 'A day in the dining room', 1450],
    ['Catering', 'Per guest', 42],
    ['Private dining room', 'An evening', 900],
    ['Wine tasting', 'Per guest', 35],
  ]),
  classes: ['Dining Room', 'Catering', 'Bar'],
  accounts: { 4000: 'Dining Room Sales', 4010: 'Catering' },
  monthly: { 4000: 38_000, 4010: 9000, 6000: 15_000, 6100: 4900, 6200: 700, 6300: 350, 6500: 200, 6600: 900 },
};

/**
 * Salaries of 292,000 a year make 24,333 a month, rounded to 24,300 under 6000. The income of
 * 50,000 less 31,650 in the 6000s leaves 18,350. As in the other templates, accounts gives names
 * to numbers and monthly gives amounts to the same numbers, so a number renamed in one has to be
 * changed in the other as well.
 */
export const OAKRIDGE_ACCOUNTING: DemoTemplate = {
  key: 'OAKRIDGE_ACCOUNTING',
  name: 'Oakridge Accounting Group',
  kind: 'business',
  industry: 'Accounting practice',
  town: columbus,
  customers: parties(columbus, 0, [
    'Arena District Dental',
    'Buckeye Plumbing',
    'Clintonville Bakery',
    'German Village Books',
    'High Street Optics',
    'Olentangy Landscaping',
    'Scioto Machine Works',
    'Short North Gallery',
  ]),
  vendors: parties(columbus, 20, [
    'Capital Office Products',
    'Ohio Valley Utilities',
    'State Board Seminars',
    'Ledgerline Software',
    'Broad Street Towers',
    'Midwest Media Buying',
    'Professional Cover Insurance',
  ]),
  employees: staff(columbus, 'Oakridge Accounting', [
    ['Helen', 'Marsh', 'Tax', 'Partner', 118_000],
    ['Victor', 'Nguyen', 'Audit', 'Senior Accountant', 82_000],
    ['Lena', 'Fischer', 'Bookkeeping', 'Bookkeeper', 54_000],
    ['Sam', 'Price', 'Office', 'Receptionist', 38_000],
  ]),
  products: services([
    ['Monthly bookkeeping', 'Bank lines, reconciliation and reports', 650],
    ['Tax return', 'For businesses', 1800],
    ['Advisory', 'By the hour', 190],
    ['Payroll service', 'A month', 220],
  ]),
  classes: ['Tax', 'Bookkeeping', 'Advisory'],
  accounts: { 4000: 'Accounting Fees', 4010: 'Tax Preparation Fees' },
  monthly: { 4000: 36_000, 4010: 14_000, 6000: 24_300, 6100: 3900, 6200: 450, 6300: 1700, 6500: 600, 6600: 700 },
};
