// The templates that every installation begins with. Accounts that the default chart has too are called as there, so that nobody
// gets them twice.
import { type BusinessType, businessTypes, type Plan, type TypicalProduct } from '../../common/plan.ts';

interface UseCase {
  icon: string;
  description: string;
  workflow: Plan['workflow'];
  /** Number, name, type. */
  accounts: [number: string, name: string, type: string][];
  tips: string[];
  products?: [name: string, description: string, type: TypicalProduct['type'], price: number][];
}

const billsCustomers = {
  use_invoices: true,
  invoices_reason: 'Customers pay after the work is done, and invoices tell you who still owes you.',
};
const paidAtOnce = {
  use_invoices: false,
  invoices_reason: 'Customers pay at once, so a sales receipt or the daily total is enough.',
};
const owesVendors = {
  use_bills: true,
  bills_reason: 'Suppliers give you time to pay, and bills tell you what is due when.',
};
const paysAtOnce = {
  use_bills: false,
  bills_reason: 'Most of what you buy is paid at once. Enter it as an expense.',
};
const cash = { accounting_method: 'cash', method_reason: 'It follows your bank account and is the simplest to keep.' };
const accrual = {
  accounting_method: 'accrual',
  method_reason: 'What you buy and what you sell for it show in the same month, so you see what you earn.',
};

const useCases: Record<BusinessType, UseCase> = {
  general: {
    icon: '📋',
    description: 'A start for any small business',
    workflow: { ...billsCustomers, ...owesVendors, ...cash },
    accounts: [
      ['4000', 'Sales Revenue', 'Income'],
      ['6200', 'Office Expenses', 'Expense'],
      ['6210', 'Phone and Internet', 'Expense'],
      ['6710', 'Licenses and Permits', 'Expense'],
    ],
    tips: [
      'Keep a bank account for the business alone.',
      'Enter what you spend once a week, while you still know what it was for.',
      'Put aside part of every payment for taxes.',
    ],
  },
  services: {
    icon: '💼',
    description: 'Advice, projects and work by the hour',
    workflow: { ...billsCustomers, ...paysAtOnce, ...cash },
    accounts: [
      ['4010', 'Services', 'Income'],
      ['4020', 'Reimbursed Expenses', 'Income'],
      ['5100', 'Subcontractors', 'Cost of Goods Sold'],
      ['6210', 'Phone and Internet', 'Expense'],
      ['6560', 'Training and Books', 'Expense'],
    ],
    tips: [
      'Write the invoice on the day on which the work is done.',
      'Note your hours every day, even for fixed prices: they tell which work pays.',
      'Ask for a deposit before long projects.',
    ],
    products: [
      ['Consulting hour', 'Advice by the hour', 'service', 120],
      ['Fixed-price project', 'Work for an agreed price', 'service', 0],
    ],
  },
  trades: {
    icon: '🔨',
    description: 'Builders, tilers, plumbers, electricians',
    workflow: { ...billsCustomers, ...owesVendors, ...cash },
    accounts: [
      ['4010', 'Services', 'Income'],
      ['4030', 'Materials Sold', 'Income'],
      ['5010', 'Job Materials', 'Cost of Goods Sold'],
      ['5100', 'Subcontractors', 'Cost of Goods Sold'],
      ['5110', 'Equipment Rental', 'Cost of Goods Sold'],
      ['6510', 'Vehicle Expenses', 'Expense'],
      ['6810', 'Tools and Small Equipment', 'Expense'],
      ['1510', 'Vehicles', 'Fixed Asset'],
    ],
    tips: [
      'Write a deposit invoice before you buy the material.',
      'Take a picture of each receipt while you are still in the shop.',
      'Note which job material was for: you see afterwards what the job has earned.',
    ],
    products: [
      ['Labor', 'Work on site, by the hour', 'service', 65],
      ['Material', 'Material for the job', 'non-inventory', 0],
      ['Call-out', 'Way there and first look', 'service', 80],
    ],
  },
  retail: {
    icon: '🛍️',
    description: 'A shop that sells over the counter',
    workflow: { ...paidAtOnce, ...owesVendors, ...accrual },
    accounts: [
      ['4000', 'Sales Revenue', 'Income'],
      ['4090', 'Discounts and Returns', 'Income'],
      ['5000', 'Cost of Goods Sold', 'Cost of Goods Sold'],
      ['2210', 'Gift Cards', 'Other Current Liability'],
      ['6860', 'Card Fees', 'Expense'],
      ['6110', 'Store Supplies', 'Expense'],
    ],
    tips: [
      'Compare the till with the bank every day.',
      'Count the shelves at least once a year.',
      'Keep the sales tax that you collect apart: it is not yours.',
    ],
    products: [['Goods', 'What you sell', 'inventory', 0]],
  },
  'online-sales': {
    icon: '📦',
    description: 'Goods that are ordered and paid online',
    workflow: { ...paidAtOnce, ...owesVendors, ...accrual },
    accounts: [
      ['4000', 'Sales Revenue', 'Income'],
      ['4040', 'Shipping Income', 'Income'],
      ['5000', 'Cost of Goods Sold', 'Cost of Goods Sold'],
      ['5200', 'Shipping and Packaging', 'Cost of Goods Sold'],
      ['6860', 'Card Fees', 'Expense'],
      ['6870', 'Marketplace Fees', 'Expense'],
    ],
    tips: [
      'Enter whole sales and the fees apart, not what reaches the bank.',
      'Look which states want sales tax from you.',
      'Count returns every month.',
    ],
    products: [
      ['Goods', 'What you sell', 'inventory', 0],
      ['Shipping', 'What customers pay for sending', 'service', 0],
    ],
  },
  restaurant: {
    icon: '🍽️',
    description: 'Food and drinks, on the spot or to take away',
    workflow: { ...paidAtOnce, ...owesVendors, ...accrual },
    accounts: [
      ['4050', 'Food Sales', 'Income'],
      ['4060', 'Drink Sales', 'Income'],
      ['5300', 'Food Purchases', 'Cost of Goods Sold'],
      ['5310', 'Drink Purchases', 'Cost of Goods Sold'],
      ['2310', 'Tips Payable', 'Other Current Liability'],
      ['6120', 'Kitchen Supplies', 'Expense'],
      ['6860', 'Card Fees', 'Expense'],
    ],
    tips: [
      'Enter the daily total of the till, not each meal.',
      'Food and drinks together should cost less than a third of what you sell.',
      'Tips belong to your people: keep them apart from sales.',
    ],
  },
  health: {
    icon: '🩺',
    description: 'Practices, therapists and carers',
    workflow: { ...billsCustomers, ...paysAtOnce, ...cash },
    accounts: [
      ['4070', 'Patient Fees', 'Income'],
      ['4080', 'Insurance Payments', 'Income'],
      ['6130', 'Medical Supplies', 'Expense'],
      ['6410', 'Liability Insurance', 'Expense'],
      ['6560', 'Training and Books', 'Expense'],
    ],
    tips: [
      'Keep names and diagnoses out of the descriptions.',
      'Check each week which insurance claims are still open.',
      'Keep fees that patients pay apart from those of insurers.',
    ],
    products: [['Appointment', 'One visit', 'service', 0]],
  },
  creative: {
    icon: '🎨',
    description: 'Designers, photographers, writers, developers',
    workflow: { ...billsCustomers, ...paysAtOnce, ...cash },
    accounts: [
      ['4010', 'Services', 'Income'],
      ['4100', 'Licenses and Royalties', 'Income'],
      ['5100', 'Subcontractors', 'Cost of Goods Sold'],
      ['6300', 'Software and Subscriptions', 'Expense'],
      ['6310', 'Computers and Cameras', 'Expense'],
    ],
    tips: [
      'Ask for half of the price before you begin.',
      'Say on the invoice what the customer may do with your work.',
      'Look through your subscriptions every few months.',
    ],
    products: [
      ['Design hour', 'Work by the hour', 'service', 90],
      ['License', 'The right to use a work', 'service', 0],
    ],
  },
  salon: {
    icon: '💇',
    description: 'Hairdressers, nail studios, trainers',
    workflow: { ...paidAtOnce, ...paysAtOnce, ...cash },
    accounts: [
      ['4010', 'Services', 'Income'],
      ['4110', 'Product Sales', 'Income'],
      ['5010', 'Salon Products', 'Cost of Goods Sold'],
      ['2210', 'Gift Cards', 'Other Current Liability'],
      ['2310', 'Tips Payable', 'Other Current Liability'],
      ['6140', 'Chair Rent', 'Expense'],
    ],
    tips: [
      'Enter the daily total, treatments and products apart.',
      'A gift card is a sale only when somebody uses it.',
      'Write down tips that come by card: you pay them out later.',
    ],
  },
  transport: {
    icon: '🚚',
    description: 'Drivers, couriers and movers',
    workflow: { ...billsCustomers, ...paysAtOnce, ...cash },
    accounts: [
      ['4120', 'Freight Income', 'Income'],
      ['6510', 'Vehicle Expenses', 'Expense'],
      ['6520', 'Fuel', 'Expense'],
      ['6530', 'Tolls and Parking', 'Expense'],
      ['6420', 'Vehicle Insurance', 'Expense'],
      ['1510', 'Vehicles', 'Fixed Asset'],
    ],
    tips: [
      'Write down the miles of each trip on the same day.',
      'Keep fuel apart from repairs: you see when a vehicle gets too dear.',
      'Put money aside for the next vehicle.',
    ],
    products: [['Delivery', 'One trip', 'service', 0]],
  },
  cleaning: {
    icon: '🧹',
    description: 'Cleaners, gardeners and caretakers',
    workflow: { ...billsCustomers, ...paysAtOnce, ...cash },
    accounts: [
      ['4010', 'Services', 'Income'],
      ['5100', 'Subcontractors', 'Cost of Goods Sold'],
      ['6150', 'Utilities', 'Expense'],
      ['6160', 'Cleaning Supplies', 'Expense'],
      ['6510', 'Vehicle Expenses', 'Expense'],
    ],
    tips: [
      'Let invoices that come every month write themselves.',
      'Agree on the price for extra work before you begin it.',
      'Note the hours at each customer: some prices are too old.',
    ],
    products: [
      ['Cleaning hour', 'Work by the hour', 'service', 35],
      ['Monthly cleaning', 'A fixed price each month', 'service', 0],
    ],
  },
  'real-estate': {
    icon: '🏠',
    description: 'Landlords, agents and managers of property',
    workflow: { ...billsCustomers, ...owesVendors, ...cash },
    accounts: [
      ['4130', 'Rental Income', 'Income'],
      ['4140', 'Commissions', 'Income'],
      ['2220', 'Tenant Deposits', 'Other Current Liability'],
      ['6800', 'Repairs and Maintenance', 'Expense'],
      ['6430', 'Property Taxes', 'Expense'],
      ['1520', 'Buildings', 'Fixed Asset'],
    ],
    tips: [
      "Deposits are the tenants' money: keep them apart.",
      'Let the rent of each month write itself.',
      'Keep what each building costs apart from the others.',
    ],
  },
  manufacturing: {
    icon: '🏭',
    description: 'Firms that make what they sell',
    workflow: { ...billsCustomers, ...owesVendors, ...accrual },
    accounts: [
      ['4110', 'Product Sales', 'Income'],
      ['1310', 'Raw Materials', 'Inventory'],
      ['5020', 'Materials Used', 'Cost of Goods Sold'],
      ['5030', 'Production Labor', 'Cost of Goods Sold'],
      ['5200', 'Shipping and Packaging', 'Cost of Goods Sold'],
      ['1530', 'Machines', 'Fixed Asset'],
    ],
    tips: [
      'Work out what one piece costs, labor included, before you set its price.',
      'Count raw materials and finished goods at the end of each quarter.',
      'Ask for a deposit on large orders.',
    ],
    products: [['Product', 'What you make', 'inventory', 0]],
  },
  farming: {
    icon: '🌾',
    description: 'Fields, gardens and animals',
    workflow: { ...paidAtOnce, ...owesVendors, ...cash },
    accounts: [
      ['4150', 'Crop Sales', 'Income'],
      ['4160', 'Livestock Sales', 'Income'],
      ['4170', 'Farm Subsidies', 'Other Income'],
      ['5400', 'Seed and Fertilizer', 'Cost of Goods Sold'],
      ['5410', 'Feed and Veterinary', 'Cost of Goods Sold'],
      ['6520', 'Fuel', 'Expense'],
      ['1530', 'Machines', 'Fixed Asset'],
    ],
    tips: [
      'Plan the months in which nothing is sold.',
      'Keep subsidies apart from sales.',
      'Note for which field seed and fertilizer were.',
    ],
  },
  nonprofit: {
    icon: '🤝',
    description: 'Clubs, charities and associations',
    workflow: { ...paidAtOnce, ...owesVendors, ...accrual },
    accounts: [
      ['4180', 'Donations', 'Income'],
      ['4190', 'Grants', 'Income'],
      ['4200', 'Membership Dues', 'Income'],
      ['6610', 'Fundraising Costs', 'Expense'],
      ['6720', 'Program Costs', 'Expense'],
    ],
    tips: [
      'Note with each gift what the donor wants it used for.',
      'Thank donors in writing: they need it for their taxes.',
      'Show your board the figures every quarter.',
    ],
  },
};

const templates = Object.entries(useCases).map(([slug, { icon, description, workflow, accounts, tips, products }]) => ({
  slug,
  name: slug === 'general' ? 'General business' : businessTypes[slug as BusinessType],
  icon,
  description,
  workflow,
  accounts: accounts.map(([number, name, type]) => ({ number, name, type })),
  tips,
  products_services: products?.map(([name, description, type, price]) => ({
    ...{ name, description, type, suggested_price: price },
  })),
}));

/** Adds those that the installation doesn't have. What it has changed or switched off stays so. */
export const addTemplatesSql = `
  INSERT INTO accounting_flow_templates
    (slug, name, icon, description, workflow, accounts, tips, products_services, display_order)
  SELECT slug, name, icon, description, workflow, accounts, tips, products_services, position
  FROM ROWS FROM (jsonb_to_recordset($templates$${JSON.stringify(templates)}$templates$) AS (slug text, name text,
    icon text, description text, workflow jsonb, accounts jsonb, tips jsonb, products_services jsonb)) WITH ORDINALITY
    AS template (slug, name, icon, description, workflow, accounts, tips, products_services, position)
  WHERE NOT EXISTS (SELECT FROM accounting_flow_templates known WHERE known.slug = template.slug);`;
