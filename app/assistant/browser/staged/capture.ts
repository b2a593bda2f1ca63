// After each answer: a new document that the assistant has filled in and left open waits on the list too, so that it outlives its
// window.
import { isModalOpen } from '../../../frame/browser/modal.ts';
import { mayWrite } from '../../../frame/browser/state.ts';
import type { StagedItem, StagedPayload } from '../../common/staged.ts';
import { UIDriver } from '../driver/ui-driver.ts';
import { rememberRequest } from '../learning/learning.ts';
import { STAGEABLE_MODALS } from './staged-forms.ts';
import { add } from './staged-items.ts';
import { markStaged } from './staging.ts';

/** What each item holds, to tell whether the form has changed since. */
const stored = new Map<string, string>();

/** The new item; null where nothing new was prepared. It never fails: the answer stands by itself. */
export async function captureFromOpenForm(requestText: string, answer: string): Promise<StagedItem | null> {
  const form = STAGEABLE_MODALS.find(({ modalId }) => isModalOpen(modalId) && UIDriver.touchedForms.has(modalId));
  if (!form || !mayWrite()) return null;
  try {
    const payload = await form.read();
    if (!payload) return null;
    const modal = document.getElementById(form.modalId)!;
    rememberRequest(requestText, { message: answer, action: { type: form.action } });
    return await store(modal, form.action, payload, requestText);
  } catch (error) {
    console.warn('What the assistant has prepared is not on the list:', error);
    return null;
  }
}

/** One item for each document, also when the assistant goes on writing it. */
async function store(
  modal: HTMLElement,
  type: string,
  payload: StagedPayload,
  requestText: string,
): Promise<StagedItem | null> {
  const knownId = modal.dataset.stagedItemId;
  const item = await putOnList(knownId, type, payload, requestText);
  if (item) markStaged(modal, item);
  return knownId ? null : item;
}

/** Null where the list says that already. */
async function putOnList(
  knownId: string | undefined,
  type: string,
  payload: StagedPayload,
  requestText: string,
): Promise<StagedItem | null> {
  const content = JSON.stringify(payload);
  if (knownId && stored.get(knownId) === content) return null;
  const item = await add({ type, prefill: payload }, requestText, Number(knownId) || undefined);
  if (item) stored.set(String(item.id), content);
  return item;
}

/** The open form that holds this item. */
export const formOf = (itemId: number): HTMLElement | undefined =>
  STAGEABLE_MODALS.filter(({ modalId }) => isModalOpen(modalId))
    .map(({ modalId }) => document.getElementById(modalId)!)
    .find(({ dataset }) => dataset.stagedItemId === String(itemId));

/** Users correct what was prepared, and the list is to say what they see in its form. */
export async function updateOpenItems(): Promise<void> {
  for (const { modalId, action, read } of STAGEABLE_MODALS) {
    const knownId = document.getElementById(modalId)?.dataset.stagedItemId;
    if (!knownId || !isModalOpen(modalId)) continue;
    try {
      const payload = await read();
      if (payload) await putOnList(knownId, action, payload, '');
    } catch (error) {
      console.warn('The list shows an earlier state of an open form:', error);
    }
  }
}
