/**
 * Holds the starting field lists for three kinds of sign-up form, keyed by kind, each with a title
 * and its fields in order. All three require an email, while a phone number is required only for
 * the child. A label is given just where a preset brings its own wording, as with contact_name for
 * a parent. The readonly types bind at compile time only and every reader gets the same objects,
 * so copy a list before changing it.
 */
interface PresetField {
  key: string;
  label?: string;
  required?: boolean;
  help?: string;
}

/** What new forms begin with. */
export const REG_PRESETS: Readonly<Record<string, { title: string; fields: readonly PresetField[] }>> = {
  individual: {
    title: 'For a person',
    fields: [
      { key: 'first_name', required: true },
      { key: 'last_name', required: true },
      { key: 'email', required: true },
      { key: 'phone' },
    ],
  },
  child: {
    title: 'For a child, signed up by a parent',
    fields: [
      { key: 'first_name', label: "Child's first name", required: true },
      { key: 'last_name', label: "Child's last name", required: true },
      { key: 'contact_name', label: 'Parent or guardian', required: true },
      { key: 'email', required: true },
      { key: 'phone', required: true },
      { key: 'notes', label: 'Anything we should know?' },
    ],
  },
  business: {
    title: 'For a business',
    fields: [
      { key: 'company_name', required: true },
      { key: 'contact_name', required: true },
      { key: 'email', required: true },
      { key: 'phone' },
      { key: 'address' },
      { key: 'city' },
      { key: 'state' },
      { key: 'zip' },
    ],
  },
};
