// Saving a template that was changed in a form.
import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { ListedTemplate } from '../../common/templates.ts';
import { templatesChanged } from '../changes.ts';
import { askAboutMissed } from './missed-documents.ts';

/** False when the user would rather keep what a colleague has made of it meanwhile. */
export async function saveTemplate({ id, updated_at }: ListedTemplate, changes: object): Promise<boolean> {
  const saved = await sendUnlessChanged({ updated_at, ...changes }, (body: object) =>
    request<ListedTemplate>('PUT', `/api/memorized-transactions/${id}`, body),
  );
  if (!saved) return false;
  showNotice('Memorized transaction updated successfully', 'success');
  templatesChanged();
  // It goes on by itself again: the question comes once the form is closed.
  setTimeout(() => void askAboutMissed(saved));
  return true;
}
