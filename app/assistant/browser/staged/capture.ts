// After each answer: a new document that the assistant has filled in and left open waits on the list too, so that it outlives its
// window.
import { isModalOpen } from '../../../frame/browser/modal.ts';
import { mayWrite } from '../../../frame/browser/state.ts';
import type { StagedItem, StagedPayload } from '../../common/staged.ts';
import { UIDriver } from '../driver/ui-driver.ts';
import { rememberRequest } from '../learning/learning.ts';
import { StagedInbox } from './inbox.ts';
import { STAGEABLE_MODALS } from './staged-forms.ts';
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
  const content = JSON.stringify(payload);
  const knownId = modal.dataset.stagedItemId;
  if (knownId && stored.get(knownId) === content) return null;
  const item = await StagedInbox.add({ type, prefill: payload }, requestText, Number(knownId) || undefined);
  if (!item) return null;
  stored.set(String(item.id), content);
  markStaged(modal, item);
  return knownId ? null : item;
}
