/**
 * Lists the law tabs by key and title, and derives Pane from the keys, so a new entry extends
 * both.
 */
export const tabs = [
  { key: 'matters', title: 'Matters' },
  { key: 'trust', title: 'Trust Account' },
  { key: 'rec', title: 'Three-Way Rec' },
  { key: 'reports', title: 'Reports' },
  { key: 'rates', title: 'Billing Rates' },
] as const;

export type Pane = (typeof tabs)[number]['key'];
