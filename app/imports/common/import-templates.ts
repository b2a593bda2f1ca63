// Files with sample lines, which people fill with their own data and bring back. They are saved as they stand here.

const lines = (...rows: string[]): string => rows.join('\n');

/**
 * Cells are joined by plain commas without quotes, so no sample may hold a comma: amounts stand as
 * 50000.00, and a description says 'Electric/gas/water bills'. The headings of accounts, customers
 * and vendors, once in lower case, all occur in QBO_LIST_COLUMNS in list-tables.ts, and a renamed
 * heading has to be found there too. The trial balance sample balances: debits of 50000, 25000,
 * 15000 and 30000 make 120000, as do credits of 15000, 5000, 60000 and 40000. In the transactions
 * sample expenses are above 0 and sales below.
 */
export const importTemplates = {
  trialBalance: {
    fileName: 'trial_balance_template.csv',
    notice: 'Template downloaded! Copy your trial balance data into this file.',
    content: lines(
      'Account Name,Debit,Credit',
      'Cash,50000.00,0.00',
      'Accounts Receivable,25000.00,0.00',
      'Inventory,15000.00,0.00',
      'Equipment,30000.00,0.00',
      'Accounts Payable,0.00,15000.00',
      'Credit Card Payable,0.00,5000.00',
      "Owner's Equity,0.00,60000.00",
      'Retained Earnings,0.00,40000.00',
    ),
  },
  transactions: {
    fileName: 'transactions_template.csv',
    notice: 'Template downloaded! Copy your transaction data into this file.',
    content: lines(
      'Date,Description,Account,Amount',
      '2025-01-15,Office Supplies Purchase,Office Expense,125.50',
      '2025-01-16,Client Payment - ABC Corp,Accounts Receivable,-500.00',
      '2025-01-17,Monthly Rent Payment,Rent Expense,2000.00',
      '2025-01-18,Payroll - Dana Whitfield,Payroll Expense,3500.00',
      '2025-01-19,Sales Revenue - Project XYZ,Sales Income,-4500.00',
      '2025-01-20,Utility Bill Payment,Utilities Expense,250.75',
    ),
  },
  accounts: {
    fileName: 'accounts_template.csv',
    notice: 'Accounts template downloaded! Fill with your chart of accounts data.',
    content: lines(
      'Account Number,Account Name,Account Type,Account Subtype,Description',
      '1000,Cash,Asset,Current Assets,Cash on hand and in bank',
      '1200,Accounts Receivable,Asset,Current Assets,Amounts owed by customers',
      '1500,Inventory,Asset,Current Assets,Products held for resale',
      '1700,Equipment,Asset,Fixed Assets,Office equipment and furniture',
      '2000,Accounts Payable,Liability,Current Liabilities,Amounts owed to vendors',
      '2100,Credit Card Payable,Liability,Current Liabilities,Credit card balances',
      "3000,Owner's Equity,Equity,Equity,Owner's investment in business",
      '3900,Retained Earnings,Equity,Equity,Accumulated earnings',
      '4000,Sales Revenue,Income,Income,Revenue from sales',
      '5000,Cost of Goods Sold,Expense,Cost of Goods Sold,Cost of products sold',
      '6000,Rent Expense,Expense,Operating Expenses,Monthly rent payments',
      '6100,Utilities Expense,Expense,Operating Expenses,Electric/gas/water bills',
      '6200,Office Supplies,Expense,Operating Expenses,Office supplies and materials',
      '7000,Payroll Expense,Expense,Operating Expenses,Employee wages and salaries',
    ),
  },
  customers: {
    fileName: 'customers_template.csv',
    notice: 'Customers template downloaded! Fill with your customer data.',
    content: lines(
      'Customer Name,Company Name,Email,Phone,Address,City,State,Zip,Country',
      'Maren Holloway,Holloway Interiors,maren@hollowayinteriors.example,555-0100,123 Mercer Street,New York,NY,10001,USA',
      'Teodor Vance,Vance Film Rentals,teodor@vancefilmrentals.example,555-0200,456 Sunset Avenue,Los Angeles,CA,90001,USA',
      'Priya Lindqvist,Lakeside Dental,priya@lakesidedental.example,555-0300,789 Lake Street,Chicago,IL,60601,USA',
      'Owen Castellano,Bayou Machine Works,owen@bayoumachine.example,555-0400,321 Harbor Road,Houston,TX,77001,USA',
      'Ines Okafor,Desert Bloom Nursery,ines@desertbloom.example,555-0500,654 Camelback Road,Phoenix,AZ,85001,USA',
    ),
  },
  vendors: {
    fileName: 'vendors_template.csv',
    notice: 'Vendors template downloaded! Fill with your vendor data.',
    content: lines(
      'Vendor Name,Email,Phone,Address,City,State,Zip,Country',
      'Prairie Office Supply,orders@prairieoffice.example,555-1000,100 Commerce Street,Dallas,TX,75201,USA',
      'Silverline Components,sales@silverline.example,555-1100,200 Foundry Way,San Jose,CA,95101,USA',
      'Evergreen Freight,billing@evergreenfreight.example,555-1200,300 Dock Street,Seattle,WA,98101,USA',
      'Beacon Utilities,info@beaconutilities.example,555-1300,400 Milk Street,Boston,MA,02101,USA',
      'Magnolia Print Shop,contact@magnoliaprint.example,555-1400,500 Peachtree Lane,Atlanta,GA,30301,USA',
    ),
  },
} as const;

/**
 * The keys of the object above, from 'trialBalance' to 'vendors'. Because the type is derived, a
 * new template extends it without further work, and renaming a key makes the type checker point at
 * the code that still uses the old one. The object is readonly to the type checker through `as
 * const`, which does not freeze it at run time.
 */
export type ImportTemplate = keyof typeof importTemplates;
