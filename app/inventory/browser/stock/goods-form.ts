import { openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { openNewLocationModal } from './location-form.ts';
import { locationList } from './location-list.ts';

/** Opens a form that moves goods. Without any place where they could lie, it is the form for one. */
export async function openGoodsForm(modalId: string): Promise<boolean> {
  const locations = await locationList.load();
  if (locations.some((location) => location.is_active)) return openModal(modalId);
  showNotice('Goods have to lie somewhere: add a location first.', 'info');
  return openNewLocationModal();
}
