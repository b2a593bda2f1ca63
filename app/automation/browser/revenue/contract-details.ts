// Dialogs that list one kind of details of the open contract: its modifications, estimates and invoices.

import { type Content, drawInPlace, html, nothing } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { isModalOpen, mountModal, openModal } from '../../../frame/browser/modal.ts';
import { onContractsChanged } from '../changes.ts';
import { openContract } from './open-contract.ts';

interface DetailsDialog {
  id: string;
  title: string;
  /** What the list is for, below it. */
  hint?: string;
  create: { text: string; run(): unknown };
  /** Reads the list. It runs again after each change of the contract. */
  read(): Promise<Content>;
}

/** Answers the function that opens the dialog. It does nothing while no contract is open. */
export function mountDetails({ id, title, hint, create, read }: DetailsDialog): () => Promise<boolean> {
  const modal = mountModal({
    id,
    title,
    subtitle: ' ',
    size: 'large',
    body: html`<div class="stack"></div>${hint ? html`<p class="field-hint">${hint}</p>` : nothing}`,
    footer: html`<button type="button" class="btn" data-close>Close</button>
      <button type="button" class="btn btn-primary writes" @click=${create.run}>${icon('add')}${create.text}</button>`,
    async onOpen() {
      modal.querySelector('.modal-subtitle')!.textContent = openContract!.contract.contract_name;
      drawInPlace(area, 'Loading…');
      await show();
    },
  });
  const area = modal.querySelector<HTMLElement>('.modal-body > .stack')!;
  const show = async () => {
    const content = await latest(area, read());
    if (content !== undefined) drawInPlace(area, content);
  };
  onContractsChanged(() => {
    if (isModalOpen(id)) return show();
  });
  return async () => openContract !== null && openModal(id);
}
