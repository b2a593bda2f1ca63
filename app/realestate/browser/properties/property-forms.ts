// The forms for a building and for one more unit of it.
import { html } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { textField } from '../../../frame/browser/form-fields.ts';
import { activateHelpTips } from '../../../frame/browser/inputs/help-tips.ts';
import { loadVerticalSidebarVisibility } from '../../../frame/browser/main-app/sidebar.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { countOf } from '../../../frame/common/words.ts';
import type { Property } from '../../common/properties.ts';
import { realEstateChanged } from '../changes.ts';
import '../help-tips.ts';

/**
 * Creates a property, if wanted with its first units, and adds single units to an existing one.
 * Each form is a modal mounted when the module loads and opened by one of the two exported
 * functions at the end. The property form needs nothing from its caller, while the unit form gets
 * the property's id and name and keeps the id until it is saved. Both saves announce the change
 * afterwards.
 */
const modal = mountModal({
  id: 'rePropertyModal',
  title: 'New Property',
  body: html`${textField('Name', { id: 'rePrName', placeholder: 'Maple Court Apartments', required: true })}
    ${textField('Address', { id: 'rePrAddress' })}
    ${textField('Units (comma-separated)', { id: 'rePrUnits', placeholder: '1A, 1B, 2A, 2B', tip: 're-property-dimension' })}`,
  saveText: 'Create Property',
  // Refers to modal inside a function, which runs on opening, when the constant has long been set.
  onOpen: () => modal.querySelector('form')!.reset(),
  async save(request_key) {
    // Doubled or trailing commas leave empty pieces, which the filter drops: "1A,, 1B," gives 1A
    // and 1B. An empty field gives an empty list, and the property is created without units.
    const units = field('rePrUnits')
      .value.split(',')
      .map((unit) => unit.trim())
      .filter(Boolean);
    const property = await request<Property>('POST', '/api/pm/properties', {
      ...{ name: field('rePrName').value, address: field('rePrAddress').value.trim() || null, units, request_key },
    });
    // Two units add " with 2 units"; with none the notice ends after the name.
    const how = units.length > 0 ? ` with ${countOf(units.length, 'unit')}` : '';
    showNotice(`Property "${property.name}" created${how}`, 'success');
    // The first property tells that the company is in real estate.
    void loadVerticalSidebarVisibility();
    void realEstateChanged();
  },
});
activateHelpTips(modal);

/**
 * Carries the property from the opening of the unit modal to its save, as the form itself has no
 * field for it.
 */
let propertyId = 0;

mountModal({
  id: 'reUnitModal',
  title: html`Add Unit — <span id="reUnProperty"></span>`,
  size: 'small',
  body: textField('Unit label', { id: 'reUnLabel', placeholder: '3C', required: true }),
  saveText: 'Add Unit',
  onOpen(id: number, name: string) {
    propertyId = id;
    // Set as text, so a name containing markup characters is shown literally.
    document.getElementById('reUnProperty')!.textContent = name;
    field('reUnLabel').value = '';
  },
  async save(request_key) {
    const unit_label = field('reUnLabel').value;
    await request('POST', '/api/pm/units', { property_id: propertyId, unit_label, request_key });
    showNotice('Unit added', 'success');
    void realEstateChanged();
  },
});

export const reOpenNewProperty = (): Promise<boolean> => openModal('rePropertyModal');
/**
 * Both arguments reach the onOpen of the unit modal, in this order.
 */
export const reOpenNewUnit = (id: number, name: string): Promise<boolean> => openModal('reUnitModal', id, name);
