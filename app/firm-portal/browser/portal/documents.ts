// Files that the client and the firm have given each other.
import { whileBusy } from '../../../frame/browser/busy-button.ts';
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { formatDateDisplay, localDateStr } from '../../../frame/browser/local-dates.ts';
import { RequestError } from '../../../frame/browser/request-error.ts';
import { tell } from '../../../portal/browser/questions.ts';
import { largestFile, type PortalDocument } from '../../common/firm-portal.ts';
import { sizeText, uploadOf } from '../files.ts';
import { SendingKey } from '../sending.ts';
import { emptyPlace, fill } from './parts.ts';
import { byId, portal, session } from './session.ts';

/** Phones send slowly, and give up by themselves when nothing moves. */
const uploadMs = 10 * 60_000;
/**
 * One instance serves the whole module, so it outlasts a redraw of the section. The keyed function
 * asks it for the key of an upload, and uploadClientDocument renews it once the server has
 * accepted one.
 */
const sendingKey = new SendingKey();

export function renderDocumentsSection(place: HTMLElement): void {
  draw(
    place,
    html`<form class="card stack" @submit=${uploadClientDocument}><h2>Upload a Document</h2>
        <p class="text-muted">Share receipts, tax forms, bank statements, or other files with your accountant.</p>
        <label class="field"><span>File</span><input class="form-input" id="clientDocFile" type="file" required></label>
        <label class="field"><span>Description</span><input class="form-input" id="clientDocDescription" placeholder="Optional" autocomplete="off"></label>
        <button class="btn btn-primary btn-wide">Upload</button></form>
      <section class="card stack"><h2>Shared Documents</h2><div id="portalDocumentList">Loading documents...</div></section>`,
  );
  // The list's place has to be drawn before this call, because loadPortalDocuments looks it up by
  // its id at once. Nothing waits for the result: fill writes a failed read into the list itself.
  void loadPortalDocuments();
}

async function uploadClientDocument(event: Event): Promise<void> {
  event.preventDefault();
  // Both fields are looked up before the first wait, so clearing them later works on these same
  // elements even if the section has been left meanwhile.
  const [field, description] = [
    byId<HTMLInputElement>('clientDocFile'),
    byId<HTMLInputElement>('clientDocDescription'),
  ];
  const file = field.files?.[0];
  if (!file) return;
  // A file of exactly largestFile bytes still passes; one byte more is refused before anything is
  // read or sent.
  if (file.size > largestFile) return tell('File too large. Max 10 MB.');
  try {
    // The file is prepared inside the busy callback, so the button stays busy while it is read as
    // well as while it is sent, and an error in either step ends in the same catch.
    await whileBusy((event.target as HTMLFormElement).querySelector('.btn-primary'), 'Uploading...', async () =>
      portal('POST', 'client/documents', await keyed(file, description.value), uploadMs),
    );
    // Reached only after the server answered without an error. A failed attempt leaves the sending
    // key unrenewed, so trying the same file and description again asks for a key with the same
    // text.
    sendingKey.renew();
  } catch (error) {
    // Returns before the fields are cleared, so the chosen file and its description stay for
    // another try. Only a RequestError with a message is quoted; anything else reads "Upload
    // failed".
    return tell((error instanceof RequestError && error.message) || 'Upload failed');
  }
  // An empty string is the one value a script may set on a file input, and it drops the chosen
  // file.
  field.value = '';
  description.value = '';
  await loadPortalDocuments();
}

/**
 * The key is asked for with the JSON of the whole upload, so a changed description counts as
 * different content just as another file does.
 */
async function keyed(file: File, description: string) {
  const upload = await uploadOf(file, description);
  return { ...upload, request_key: sendingKey.of(JSON.stringify(upload)) };
}

export function loadPortalDocuments(): Promise<void> {
  const read = () => portal<{ documents: PortalDocument[] }>('GET', 'client/documents');
  return fill(byId('portalDocumentList'), read, listTemplate, 'Failed to load documents');
}

function listTemplate({ documents }: { documents: PortalDocument[] }): Content {
  if (documents.length === 0) return emptyPlace('No Documents', "Your accountant hasn't shared any documents yet.");
  return documents.map(({ id, file_name: name, file_size: size, created_at: created, description }) => {
    // Empty parts are dropped before joining, so a document without a description shows its size
    // and date with one dot between them and none at the end.
    const facts = [sizeText(size), formatDateDisplay(localDateStr(new Date(created))), description]
      .filter(Boolean)
      .join(' · ');
    return html`<div class="document"><div><strong>${name}</strong><p class="text-muted">${facts}</p></div>
      <button type="button" class="btn" aria-label="Download ${name}" @click=${() => downloadPortalDocument(id)}>Download</button></div>`;
  });
}

export function downloadPortalDocument(id: number): void {
  // A window opened by its address cannot carry the Authorization header that portal() sends, so
  // the token travels as a query parameter. Without a session it is sent empty.
  const token = new URLSearchParams({ token: session.portalToken ?? '' });
  window.open(`/api/firm-portal/client/documents/download/${id}?${token}`, '_blank', 'noopener');
}
