// A company's own texts for e-mails to its customers, and what stands below them.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { query } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import {
  DEFAULT_EMAIL_TEMPLATES,
  type EmailTemplate,
  type EmailTemplates,
  emailTemplateVariables,
} from '../../common/email-templates.ts';

/**
 * A null text means that the company has no wording of its own for that part.
 */
interface TemplateRow {
  template_type: string;
  subject_template: string | null;
  body_template: string | null;
  is_active: boolean;
}

/** Every type, with the usual text where the company has none. */
export async function readEmailTemplates(companyId: number): Promise<EmailTemplates> {
  const { rows } = await query<TemplateRow>(
    'SELECT template_type, subject_template, body_template, is_active FROM email_templates WHERE company_id = $1',
    [companyId],
  );
  const { rows: companies } = await query<{ email_signature: string | null; hide_platform_branding: boolean | null }>(
    'SELECT email_signature, hide_platform_branding FROM companies WHERE id = $1',
    [companyId],
  );
  // Walks the defaults rather than the rows, so each known type appears once, and a row of an
  // unknown type is ignored.
  const templates = Object.entries(DEFAULT_EMAIL_TEMPLATES).map(([type, usual]): [string, EmailTemplate] => {
    // Subject and body fall back separately, and an empty text does so like a null one. A row with
    // a null subject and the body 'Hello' gives the usual subject, 'Hello' and is_custom true.
    // Without a row, is_active is true, since undefined is not false.
    const own = rows.find((row) => row.template_type === type);
    return [
      type,
      {
        template_type: type,
        subject_template: own?.subject_template || usual.subject,
        body_template: own?.body_template || usual.body,
        is_active: own?.is_active !== false,
        is_custom: own !== undefined,
      },
    ];
  });
  return {
    templates: Object.fromEntries(templates),
    email_signature: companies[0]?.email_signature ?? '',
    hide_platform_branding: companies[0]?.hide_platform_branding ?? false,
    available_variables: emailTemplateVariables,
  };
}

/**
 * Inserts or replaces the one row for this company and type. Both texts are written each time,
 * while an update leaves is_active as it was.
 */
export async function saveEmailTemplate(companyId: number, type: string, body: unknown): Promise<void> {
  // The `in` operator would also accept inherited names such as 'constructor'.
  if (!Object.hasOwn(DEFAULT_EMAIL_TEMPLATES, type)) throw badRequest('Invalid template type');
  const { subject_template: subject, body_template: text } = fieldsOf(body);
  await query(
    `INSERT INTO email_templates (company_id, template_type, subject_template, body_template) VALUES ($1, $2, $3, $4)
     ON CONFLICT (company_id, template_type) DO UPDATE
       SET subject_template = excluded.subject_template, body_template = excluded.body_template, updated_at = now()`,
    [companyId, type, readText(subject), readText(text)],
  );
}

/** The usual text applies again. */
export async function resetEmailTemplate(companyId: number, type: string): Promise<void> {
  // Deleting a row that isn't there changes nothing, so a second reset succeeds too.
  await query('DELETE FROM email_templates WHERE company_id = $1 AND template_type = $2', [companyId, type]);
}

/**
 * Writes both columns each time: a body with a signature but no hide_platform_branding turns that
 * flag off, because only a literal true sets it.
 */
export async function saveEmailSignature(companyId: number, body: unknown): Promise<void> {
  const { email_signature: signature, hide_platform_branding: hides } = fieldsOf(body);
  await query('UPDATE companies SET email_signature = $2, hide_platform_branding = $3 WHERE id = $1', [
    companyId,
    readText(signature),
    hides === true,
  ]);
}
