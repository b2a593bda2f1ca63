// How a document has to look: the company's branding, the template that the document names, and its custom fields.
import type { Runner } from '../../../frame/server/database.ts';
import type { DocumentRecord } from '../../common/paper/document-record.ts';
import { listTemplateFields } from '../templates/template-fields.ts';
import { findTemplate } from '../templates/templates.ts';
import { readBranding } from './branding-store.ts';

type Look = Pick<DocumentRecord, 'branding' | 'template' | 'template_fields'>;

/** A template that was deleted meanwhile leaves the document in the standard form. */
export async function readLook(client: Runner, companyId: number, templateId: number | null): Promise<Look> {
  const template = templateId === null ? null : await findTemplate(client, companyId, templateId);
  return {
    branding: await readBranding(client, companyId),
    template,
    template_fields: template ? await listTemplateFields(client, companyId) : [],
  };
}
