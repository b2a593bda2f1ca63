// What the setup assistant asks of a business, and the plan for its books that it answers.

export interface Plan {
  workflow: {
    use_invoices?: boolean;
    invoices_reason?: string;
    use_bills?: boolean;
    bills_reason?: string;
    accounting_method?: string;
    method_reason?: string;
  };
  suggested_accounts: SuggestedAccount[];
  tips: string[];
  products_services?: TypicalProduct[];
  source?: string;
  template_used?: string;
}

export interface SuggestedAccount {
  name: string;
  number?: string;
  type: string;
  reason?: string;
}

export interface TypicalProduct {
  name: string;
  description?: string;
  type?: string;
  suggested_price?: number | string;
}

/** A ready start for one kind of business, as its routes answer it. */
export interface UseCaseTemplate {
  id: number;
  slug: string;
  name: string;
  description: string | null;
  icon: string | null;
  workflow: Plan['workflow'];
  accounts: SuggestedAccount[];
  tips: string[] | null;
  products_services: TypicalProduct[] | null;
  times_used?: number | null;
}

/** The answers, by what the prompt for a model calls them. */
export const answerLabels = {
  business_type: 'Business Type',
  sends_invoices: 'Sends Invoices to Customers',
  receives_bills: 'Receives Bills from Vendors',
  tracks_inventory: 'Tracks Inventory',
  has_employees: 'Has Employees',
  accounting_method: 'Accounting Method Preference',
  job_costing: 'Needs Job/Project Costing',
  has_debt: 'Has Business Loans/Credit Cards',
  collects_sales_tax: 'Collects Sales Tax',
  multiple_bank_accounts: 'Multiple Bank Accounts',
} as const;

/** The kinds of business that have a template, by its slug. Whatever isn't listed starts with the first one. */
export const businessTypes = {
  general: 'Something else',
  services: 'Consulting and professional services',
  trades: 'Construction and trades',
  retail: 'Shop',
  'online-sales': 'Online shop',
  restaurant: 'Restaurant, café or bar',
  health: 'Health and care',
  creative: 'Design, media and software',
  salon: 'Hair, beauty and fitness',
  transport: 'Transport and delivery',
  cleaning: 'Cleaning and gardening',
  'real-estate': 'Real estate and rentals',
  manufacturing: 'Workshop and manufacturing',
  farming: 'Farming',
  nonprofit: 'Non-profit',
} as const;

export type BusinessType = keyof typeof businessTypes;
