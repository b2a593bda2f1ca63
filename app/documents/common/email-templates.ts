// The texts of e-mails to customers: which there are, what they can fill in, and how they read until a company writes its own.

export interface EmailTemplate {
  template_type: string;
  subject_template: string;
  body_template: string;
  is_active: boolean;
  /** The company has saved a text of its own. */
  is_custom: boolean;
}

export interface EmailTemplates {
  templates: Record<string, EmailTemplate>;
  email_signature: string;
  hide_platform_branding: boolean;
  /** The placeholders of each type. A text writes them as {{name}}. */
  available_variables: Record<string, readonly string[]>;
}

export const emailTemplateVariables = {
  invoice: [
    'company_name',
    'customer_name',
    'invoice_number',
    'total_amount',
    'due_date',
    'payment_link',
    'email_signature',
    'balance_due',
  ],
  reminder_upcoming: ['company_name', 'customer_name', 'invoice_number', 'total_amount', 'due_date', 'payment_link'],
  reminder_overdue: [
    'company_name',
    'customer_name',
    'invoice_number',
    'total_amount',
    'due_date',
    'payment_link',
    'days_overdue',
  ],
  payment_receipt: ['company_name', 'customer_name', 'invoice_number', 'payment_amount', 'payment_date', 'balance_due'],
  estimate: ['company_name', 'customer_name', 'estimate_number', 'total_amount', 'expiry_date'],
} as const;

export type EmailTemplateType = keyof typeof emailTemplateVariables;

/** What may lack a value has a line of its own, which is left out then. */
export const DEFAULT_EMAIL_TEMPLATES: Record<EmailTemplateType, { subject: string; body: string }> = {
  invoice: {
    subject: 'Invoice {{invoice_number}} from {{company_name}}',
    body: `Dear {{customer_name}},

Please find attached invoice {{invoice_number}} for {{total_amount}}.
Balance due: {{balance_due}}
Due date: {{due_date}}

{{payment_link}}

Thank you for your business!

{{email_signature}}`,
  },
  reminder_upcoming: {
    subject: 'Invoice {{invoice_number}} is due on {{due_date}}',
    body: `Dear {{customer_name}},

This is a friendly reminder that invoice {{invoice_number}} for {{total_amount}} is due on {{due_date}}.

{{payment_link}}

If you have paid already, please disregard this message.

{{company_name}}`,
  },
  reminder_overdue: {
    subject: 'Invoice {{invoice_number}} is overdue',
    body: `Dear {{customer_name}},

Invoice {{invoice_number}} for {{total_amount}} was due on {{due_date}} and is {{days_overdue}} days overdue. Please pay it soon, or tell us if something is wrong with it.

{{payment_link}}

{{company_name}}`,
  },
  payment_receipt: {
    subject: 'Your payment for invoice {{invoice_number}}',
    body: `Dear {{customer_name}},

Thank you! We received {{payment_amount}} for invoice {{invoice_number}} on {{payment_date}}. Still open: {{balance_due}}.

{{company_name}}`,
  },
  estimate: {
    subject: 'Estimate {{estimate_number}} from {{company_name}}',
    body: `Dear {{customer_name}},

Please find attached our estimate {{estimate_number}} for {{total_amount}}.
It is valid until {{expiry_date}}.

We look forward to hearing from you.

{{company_name}}`,
  },
};
