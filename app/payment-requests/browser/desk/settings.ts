// What the company has decided for its payment requests.
import { html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { switchRow } from '../../../frame/browser/main-app/setting-row.ts';
import { closeModal, mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { DeskSettings } from '../../common/requests.ts';

const modalId = 'tamrixSettingsModal';
const path = '/api/tamrix/settings';

// The switches do nothing when they are flipped, hence the empty onChange handlers. Their state is
// read from the fields and sent in one request when the form is saved.
mountModal({
  id: modalId,
  title: 'Payment request settings',
  body: html`${switchRow({
    id: 'tamrixZelleSendEnabled',
    title: 'Pay by Zelle',
    hint: 'Approved requests can be paid from a linked bank account.',
    onChange: () => {},
  })}${switchRow({
    id: 'tamrixNotifyPayee',
    title: 'Tell vendors when they are paid',
    hint: 'A request may say otherwise.',
    onChange: () => {},
  })}`,
  // The settings are read at each opening, so flips that were never saved don't come back. A
  // failed reading isn't caught here and rejects the opening instead of showing made-up values.
  async onOpen() {
    const { settings } = await request<{ settings: DeskSettings }>('GET', path);
    field('tamrixZelleSendEnabled').checked = settings.zelle_send_enabled;
    field('tamrixNotifyPayee').checked = settings.default_notify_payee_on_paid;
  },
  // Both values are sent each time, whichever was flipped. A third switch needs a line here and
  // one in onOpen, or it would show without being read or kept.
  async save() {
    await request('PUT', path, {
      zelle_send_enabled: field('tamrixZelleSendEnabled').checked,
      default_notify_payee_on_paid: field('tamrixNotifyPayee').checked,
    });
    showNotice('Tamrix settings saved', 'success');
  },
});

export const openTamrixSettingsModal = (): Promise<boolean> => openModal(modalId);
export const closeTamrixSettingsModal = (): Promise<boolean> => closeModal(modalId);
export const saveTamrixSettings = (): Promise<unknown> => saveModal(modalId);
