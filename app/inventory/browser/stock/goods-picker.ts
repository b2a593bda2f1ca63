// The field in which a line names its goods. What isn't on file yet is added from there, in the whole form for an item.
import { itemPicker } from '../../../frame/browser/picker.ts';
import { chooseNew } from '../../../parties/browser/party-choice.ts';

const addCommand = '__add_new__';

/** Lets the select offer all goods whose stock is kept, and new ones. */
export function goodsPicker(select: HTMLSelectElement): void {
  select.prepend(new Option('', ''), new Option('+ Add product…', addCommand));
  const field = itemPicker(select, { where: (item) => item.track_inventory });
  select.addEventListener('change', async (event) => {
    if (select.value !== addCommand) return;
    // No other listener should take the command for a product.
    event.stopImmediatePropagation();
    const typed = field?.value.trim() ?? '';
    select.value = '';
    const { openNewGoodsModal } = await import('../product-form.ts');
    await openNewGoodsModal(typed, (id) => chooseNew(select, id));
  });
}
