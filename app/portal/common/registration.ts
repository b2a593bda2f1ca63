// Sign-up forms: what people may be asked there, and what server and page tell each other of forms and registrations.

/** What a field of a form looks like. */
export type FormFieldType = 'text' | 'email' | 'tel' | 'url' | 'number' | 'date' | 'textarea' | 'select' | 'checkbox';

export interface CatalogField {
  key: string;
  label: string;
  type: FormFieldType;
  custom_field_id?: number;
  options?: string[];
}

export interface FieldCatalog {
  standard: CatalogField[];
  custom: CatalogField[];
}

/** One of the names has to be asked for: each registration becomes a customer. */
export const nameFields = ['first_name', 'last_name', 'company_name', 'contact_name'];

export const REG_STANDARD_FIELDS: readonly CatalogField[] = [
  { key: 'first_name', label: 'First name', type: 'text' },
  { key: 'last_name', label: 'Last name', type: 'text' },
  { key: 'company_name', label: 'Company name', type: 'text' },
  { key: 'contact_name', label: 'Contact person', type: 'text' },
  { key: 'email', label: 'Email', type: 'email' },
  { key: 'phone', label: 'Phone', type: 'tel' },
  { key: 'address', label: 'Street address', type: 'text' },
  { key: 'city', label: 'City', type: 'text' },
  { key: 'state', label: 'State', type: 'text' },
  { key: 'zip', label: 'ZIP code', type: 'text' },
  { key: 'country', label: 'Country', type: 'text' },
  { key: 'notes', label: 'Notes', type: 'textarea' },
];

/** How a field that the company has defined itself is asked for. */
export const REG_CF_TYPE_MAP: Readonly<Record<string, FormFieldType>> = {
  text: 'text',
  number: 'number',
  date: 'date',
  dropdown: 'select',
  checkbox: 'checkbox',
  url: 'url',
  email: 'email',
  textarea: 'textarea',
};

/** A field as a form has it. */
export interface FormField extends CatalogField {
  required: boolean;
  help: string | null;
  source: 'standard' | 'custom';
}

export interface RegistrationPortal {
  id: number;
  name: string;
  description: string | null;
  confirmation_message: string | null;
  fields: FormField[];
  closes_at: string | null;
  is_active: boolean;
  auto_create: boolean;
  max_submissions_per_day: number;
  /** The online copy is out of date. */
  needs_publish: boolean;
  live_until: string | null;
  created_at: string;
  updated_at: string;
  is_open: boolean;
  /** Null where no online service is set up. */
  share_url: string | null;
  pending_count: number;
  total_count: number;
}

export const registrationStatuses = ['pending', 'approved', 'merged', 'rejected'] as const;
export type RegistrationStatus = (typeof registrationStatuses)[number];

export interface ProbableCustomer {
  id: number;
  customer_name: string;
  email: string | null;
  phone: string | null;
}

export interface Registration {
  id: number;
  portal_id: number;
  status: RegistrationStatus;
  /** By the keys of the form's fields. */
  answers: Record<string, string>;
  submitted_at: string;
  customer_id: number | null;
  reviewed_at: string | null;
  customer_name: string | null;
  display_name: string;
  matches: ProbableCustomer[];
}

/** Whom a registration is about, as the list of customers calls them. Without an id it may be empty. */
export function regCustomerNameFrom(answers: Readonly<Record<string, string>>, id?: number): string {
  const { first_name, last_name, company_name, contact_name } = answers;
  const person = [first_name, last_name].filter(Boolean).join(' ');
  return company_name || person || contact_name || (id === undefined ? '' : `Registration ${id}`);
}
