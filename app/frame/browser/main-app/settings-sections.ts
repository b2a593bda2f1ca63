// The sections that the settings can have, in their order. One appears as soon as an area offers a block for it.
export interface SettingsSection {
  id: string;
  label: string;
  group: 'People' | 'Company' | 'Documents' | 'Program';
}

export const settingsSections: readonly SettingsSection[] = [
  { id: 'users', label: 'Users', group: 'People' },
  { id: 'my-preferences', label: 'My Preferences', group: 'People' },
  { id: 'time-clock', label: 'Time Clock', group: 'People' },
  { id: 'accountant-access', label: 'Accountant Access', group: 'People' },
  { id: 'company-information', label: 'Company Information', group: 'Company' },
  { id: 'preferences', label: 'Company Preferences', group: 'Company' },
  { id: 'year-end', label: 'Year End', group: 'Company' },
  { id: 'lock-date', label: 'Lock Date', group: 'Company' },
  { id: 'review-repair', label: 'Review and Repair', group: 'Company' },
  { id: 'reminders', label: 'Payment Reminders', group: 'Company' },
  { id: 'audit-log', label: 'Audit Log', group: 'Company' },
  { id: 'tracking-dimensions', label: 'Tracking Dimensions', group: 'Company' },
  { id: 'custom-fields', label: 'Custom Fields', group: 'Company' },
  { id: 'sales-tax', label: 'Sales Tax Codes', group: 'Company' },
  { id: 'invoice-branding', label: 'Invoice Branding', group: 'Documents' },
  { id: 'email-templates', label: 'Email Templates', group: 'Documents' },
  { id: 'check-printing', label: 'Check Printing', group: 'Documents' },
  { id: 'payment-gateway', label: 'Payment Gateway', group: 'Documents' },
  { id: 'ai-assistant', label: 'AI Assistant', group: 'Program' },
  { id: 'integrations', label: 'Integrations', group: 'Program' },
  { id: 'api-keys', label: 'API keys', group: 'Program' },
  { id: 'display-mode', label: 'Display Mode', group: 'Program' },
  { id: 'updates', label: 'Software Updates', group: 'Program' },
  { id: 'database', label: 'Database Management', group: 'Program' },
  { id: 'diagnostics', label: 'Diagnostics', group: 'Program' },
  { id: 'bug-reporting', label: 'Bug Reporting', group: 'Program' },
  { id: 'setup-assistant', label: 'Setup Assistant', group: 'Program' },
];
