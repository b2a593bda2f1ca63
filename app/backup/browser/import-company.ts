// Brings a company's file into a company, and says how far that is.
import { messageDialog } from '../../frame/browser/dialogs.ts';
import { html } from '../../frame/browser/draw.ts';
import { tellProgress } from '../../frame/browser/loading.ts';
import { request } from '../../frame/browser/request.ts';
import { eventSocket } from '../../frame/browser/requests/event-socket.ts';
import { replaceData, withReason } from './refused-work.ts';

/** A file that lies on the server, or one of this computer. */
export type Source = { path: string } | { file: File };

export interface ImportResult {
  records_imported: number;
  emptied_fields: string[];
}

const sentence = 'Importing company data...';

/** The file takes the place of whatever the company holds. */
export function importCompany(companyId: number, source: Source): Promise<ImportResult> {
  return replaceData(sentence, async () => {
    const socket = eventSocket();
    const follow = ({ percentage }: { percentage: number }) => tellProgress(`${sentence} ${percentage} %`);
    socket?.on('import-progress', follow);
    try {
      return (await withReason('', send(companyId, source))).result;
    } finally {
      socket?.off('import-progress', follow);
    }
  });
}

function send(companyId: number, source: Source): Promise<{ result: ImportResult }> {
  const address = `/api/companies/${companyId}/backup/import`;
  if ('path' in source) return request('POST', address, { filePath: source.path, overwriteExisting: true });
  const form = new FormData();
  form.append('overwriteExisting', 'true');
  form.append('file', source.file);
  return request('POST', `${address}-data`, form);
}

/** Secrets that another installation has encrypted can't be read here. */
export async function tellEmptiedFields({ emptied_fields: fields }: ImportResult): Promise<void> {
  if (fields.length === 0) return;
  const names = fields.map((field) => field.replace('.', ': ').replaceAll('_', ' '));
  await messageDialog(
    'To be entered again',
    html`<p>Only the computer that the file comes from can read these fields. Please fill them in again:</p>
      <ul class="bullets">${names.map((name) => html`<li>${name}</li>`)}</ul>`,
  );
}
