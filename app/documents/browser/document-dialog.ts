// The dialog that shows one stored record, such as an invoice: its name and status above, and below what can be done with it.
import { type Content, draw, html } from '../../frame/browser/draw.ts';
import { icon } from '../../frame/browser/icons.ts';
import { latest } from '../../frame/browser/latest.ts';
import { closeModal, isModalOpen, type ModalMarkup, mountModal, openModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { openRowMenu } from '../../frame/browser/records/row-menu.ts';
import { isAborted } from '../../frame/browser/request.ts';
import { actionButtons, type DocumentAction } from './document-view.ts';

interface DocumentDialogOptions<Shown> extends Pick<ModalMarkup, 'id' | 'size'> {
  /** What the record is, until its name is known. */
  title: string;
  read(id: number): Promise<Shown>;
  name(record: Shown): Content;
  body(record: Shown): Content;
  actions(record: Shown): readonly (DocumentAction | false | null)[];
  /** What is needed seldom, behind a button "More". */
  more?(record: Shown): readonly DocumentAction[];
  /** Fills what is read by itself. The record is drawn by then. */
  onShown?(record: Shown): unknown;
  /** Said in place of the reason when it can't be read. */
  failure?: string;
}

export class DocumentDialog<Shown> {
  /** As the server had it when it was drawn last. */
  shown: Shown | null = null;
  readonly modal: HTMLElement;
  private readonly options: DocumentDialogOptions<Shown>;

  constructor(options: DocumentDialogOptions<Shown>) {
    const { id, title, size = 'large' } = options;
    this.options = options;
    this.modal = mountModal({
      id,
      title,
      size,
      body: html`<div class="stack document-view"></div>`,
      footer: html`<span class="toolbar document-actions"></span>`,
    });
  }

  /** Opens a record, or shows the one in the dialog as it is now. */
  async open(id: number | string): Promise<void> {
    const { read, failure } = this.options;
    try {
      const record = await latest(this.modal, read(Number(id)));
      if (!record) return;
      this.draw(record);
    } catch (error) {
      if (!failure) throw error;
      if (!isAborted(error)) showNotice(failure, 'error');
      return;
    }
    if (!this.isOpen()) await openModal(this.modal.id);
  }

  isOpen(): boolean {
    return isModalOpen(this.modal.id);
  }

  close(): Promise<boolean> {
    return closeModal(this.modal.id);
  }

  /** What a button does after which the record is gone: the dialog closes when the work answers true. */
  thenClose(work: () => Promise<boolean>): () => Promise<void> {
    return async () => {
      if (await work()) await this.close();
    };
  }

  /** What a button does that goes on elsewhere: the dialog closes first. */
  leaveFor(open: () => unknown): () => Promise<void> {
    return async () => {
      if (await this.close()) await open();
    };
  }

  private draw(record: Shown): void {
    const { name, body, more, actions, onShown } = this.options;
    const part = (selector: string) => this.modal.querySelector(selector)!;
    this.shown = record;
    draw(part('.modal-title'), name(record));
    draw(part('.document-view'), body(record));
    draw(part('.document-actions'), [more && moreButton(more(record)), actionButtons(actions(record))]);
    onShown?.(record);
  }
}

function moreButton(actions: readonly DocumentAction[]): Content {
  if (actions.length === 0) return null;
  const open = ({ currentTarget }: Event) => openRowMenu(currentTarget as HTMLElement, actions);
  return html`<button type="button" class="btn writes" aria-haspopup="menu" @click=${open}>${icon('more')}More</button>`;
}
