// Where a 1099 form stands, as a dot and a word.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import type { FormStatus } from '../../common/contractors.ts';

const words: Record<FormStatus, [text: string, look: string]> = {
  draft: ['Draft', 'status-draft'],
  generated: ['Ready', 'status-draft'],
  submitting: ['Not confirmed', 'status-overdue'],
  submitted: ['Submitted', 'status-pending'],
  transmitting: ['Not confirmed', 'status-overdue'],
  filed: ['Filed', 'status-paid'],
};

export function formStatus(status: FormStatus | null): TemplateResult | string {
  if (!status) return '–';
  const [text, look] = words[status];
  return html`<span class="status ${look}">${text}</span>`;
}

/** Whether it has left for the e-file service, and can't be written anew. */
export const isOut = (status: FormStatus | null) => status !== null && status !== 'draft' && status !== 'generated';
