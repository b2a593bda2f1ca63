// Fills in the texts that a company writes to its customers.
import {
  DEFAULT_EMAIL_TEMPLATES,
  type EmailTemplateType,
  emailTemplateVariables,
} from '../../common/email-templates.ts';
import { readEmailTemplates } from './email-templates.ts';

/** A message in the company's words, signed. */
export interface WrittenMail {
  subject: string;
  body: string;
  hidesBranding: boolean;
}

/**
 * A line whose placeholders all lack a value is left out, so that nobody reads "valid until" with nothing behind it. A
 * template that is switched off gives way to the usual text.
 */
export async function writeMail(
  companyId: number,
  type: EmailTemplateType,
  values: { company_name: string } & Record<string, string | null | undefined>,
): Promise<WrittenMail> {
  const { templates, email_signature: signature, hide_platform_branding } = await readEmailTemplates(companyId);
  const { subject_template, body_template, is_active } = templates[type]!;
  const usual = DEFAULT_EMAIL_TEMPLATES[type];
  const known = Object.fromEntries(emailTemplateVariables[type].map((name) => [name, values[name] ?? '']));
  const signsItself = Object.hasOwn(known, 'email_signature');
  if (signsItself) known.email_signature = signature || values.company_name;
  const body = fillText(is_active ? body_template : usual.body, known);
  return {
    subject: fillLine(is_active ? subject_template : usual.subject, known)
      .replace(/\s+/g, ' ')
      .trim(),
    body: signsItself || !signature ? body : `${body}\n\n${signature}`,
    hidesBranding: hide_platform_branding,
  };
}

const placeholder = /\{\{\s*(\w+)\s*\}\}/g;

function fillText(text: string, values: Record<string, string>): string {
  const lines = text.split(/\r?\n/).filter((line) => {
    const names = [...line.matchAll(placeholder)].map((match) => match[1]!);
    return names.length === 0 || names.some((name) => values[name] !== '');
  });
  return lines
    .map((line) => fillLine(line, values))
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

/** In one pass: what looks like a placeholder in a customer's name stays as it is. */
function fillLine(line: string, values: Record<string, string>): string {
  return line.replace(placeholder, (written, name: string) => (Object.hasOwn(values, name) ? values[name]! : written));
}
