// The file of a receipt where it can be seen: a picture, a PDF, or the offer to save anything else.
import { saveFile } from '../../../frame/browser/downloads.ts';
import { draw, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { askFor, latest } from '../../../frame/browser/latest.ts';
import { RequestError, requestFile } from '../../../frame/browser/request.ts';

export class ShownFile {
  /** Under which the page itself reaches the file; null while none is shown. */
  address: string | null = null;
  private file: File | null = null;
  private readonly place: HTMLElement;

  constructor(place: HTMLElement) {
    this.place = place;
  }

  /** Rejects with the reason, which then also stands in place of the file. */
  async show(receiptId: number, name: string): Promise<void> {
    this.clear();
    draw(this.place, html`<p class="text-muted">Loading...</p>`);
    try {
      const file = await latest(this, readFile(receiptId));
      if (!file) return;
      const { type, content } = file;
      // Pictures of phones are kept in a format that everybody can open.
      const saved = type === 'image/jpeg' ? name.replace(/\.heic$/i, '.jpg') : name;
      this.file = new File([content], saved, { type });
      this.address = URL.createObjectURL(this.file);
      draw(this.place, this.template(this.address, type));
    } catch (error) {
      draw(this.place, html`<p class="text-danger">Failed to load: ${(error as Error).message}</p>`);
      throw error;
    }
  }

  clear(): void {
    askFor(this);
    draw(this.place, html``);
    if (this.address) URL.revokeObjectURL(this.address);
    this.address = null;
    this.file = null;
  }

  save(): void {
    if (this.file) saveFile(this.file);
  }

  private template(address: string, type: string): TemplateResult {
    if (type.startsWith('image/') && type !== 'image/heic')
      return html`<img class="receipt-file" src=${address} alt="The document">`;
    if (type === 'application/pdf')
      return html`<iframe class="receipt-file" src=${address} title="The document"></iframe>`;
    return html`<div class="empty-state">${icon('invoice', 'icon-large')}<p>Preview not available for this file type</p>
      <button type="button" class="btn" @click=${() => this.save()}>${icon('download')}Download File</button></div>`;
  }
}

async function readFile(receiptId: number): Promise<{ type: string; content: Blob }> {
  try {
    const file = await requestFile('GET', `/api/receipts/${receiptId}/file`);
    return { type: file.type, content: file };
  } catch (error) {
    if (error instanceof RequestError && !error.body?.error) throw new Error('Failed to load file');
    throw error;
  }
}
