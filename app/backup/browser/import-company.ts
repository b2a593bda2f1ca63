// Brings a company's file into a company, and says how far that is.
import { messageDialog } from '../../frame/browser/dialogs.ts';
import { html, nothing } from '../../frame/browser/draw.ts';
import { hideLoading, showLoading, tellProgress } from '../../frame/browser/loading.ts';
import { request } from '../../frame/browser/request.ts';
import { eventSocket } from '../../frame/browser/requests/event-socket.ts';
import { state } from '../../frame/browser/state.ts';
import { replaceData, withReason } from './refused-work.ts';

/** A file that lies on the server, or one of this computer. */
export type Source = { path: string } | { file: File };

export interface ImportResult {
  company_id: number;
  records_imported: number;
  emptied_fields: string[];
  paused: string[];
}

const sentence = 'Importing company data...';

/** The file takes the place of whatever the company holds. */
export function importCompany(companyId: number, source: Source): Promise<ImportResult> {
  return replaceData(companyId, sentence, () => send(companyId, source, { overwriteExisting: true }));
}

/** For administrators of the open company, which stays as it is. A file that is refused leaves no company behind. */
export async function importAsNewCompany(
  source: Source,
  newCompanyName: string,
  request_key: string,
): Promise<ImportResult> {
  showLoading(sentence);
  try {
    return await send(state.companyId!, source, { asNewCompany: true, newCompanyName, request_key });
  } finally {
    hideLoading();
  }
}

async function send(companyId: number, source: Source, destination: Record<string, unknown>): Promise<ImportResult> {
  const socket = eventSocket();
  const follow = ({ percentage }: { percentage: number }) => tellProgress(`${sentence} ${percentage} %`);
  socket?.on('import-progress', follow);
  try {
    const address = `/api/companies/${companyId}/backup/import`;
    const sent: Promise<{ result: ImportResult }> =
      'path' in source
        ? request('POST', address, { filePath: source.path, ...destination })
        : request('POST', `${address}-data`, formOf(source.file, destination));
    return (await withReason('', sent)).result;
  } finally {
    socket?.off('import-progress', follow);
  }
}

function formOf(file: File, fields: Record<string, unknown>): FormData {
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) form.append(name, String(value));
  form.append('file', file);
  return form;
}

/** Where people find what the tables hold, if they are called otherwise there. */
const titles: Record<string, string> = {
  companies: 'payment reminders',
  customer_subscriptions: 'subscriptions',
  payment_gateway_settings: 'payment gateways',
  webhook_endpoints: 'webhooks',
};

/** Secrets that another installation has encrypted can't be read here, and a copy does nothing by itself. */
export async function tellWhatIsLeft({ emptied_fields: fields, paused }: ImportResult): Promise<void> {
  if (fields.length + paused.length === 0) return;
  // The dialog shows line breaks of its text as they are.
  const part = (sentence: string, names: readonly string[]) =>
    names.length === 0
      ? nothing
      : html`<p>${sentence}</p><ul class="bullets">${names.map((name) => html`<li>${name.replaceAll('_', ' ')}</li>`)}</ul>`;
  const pausing = part(
    'The company may still be at work where the file comes from. So that nothing happens twice, these are switched off ' +
      'here until you switch them on:',
    paused.map((table) => titles[table] ?? table),
  );
  const emptied = part(
    'Only the computer that the file comes from can read these fields. Please fill them in again:',
    fields.map((field) => field.replace('.', ': ')),
  );
  await messageDialog('What is left to do', html`<div class="stack">${pausing}${emptied}</div>`);
}
