/*
 * Shows one modal for both creating and editing a service, and sends the result to the products
 * API. `onOpen` keeps the record it is given in `edited`, and `save` chooses between PUT and POST
 * by that variable, so what is saved depends on the last opening. After the request a notice is
 * shown and `productsChanged` is awaited.
 */
import { html } from '../../../frame/browser/draw.ts';
import {
  amountField,
  fillRecord,
  notesField,
  numberField,
  readRecord,
  textField,
} from '../../../frame/browser/form-fields.ts';
import { mountModal, openModal, saveModal } from '../../../frame/browser/modal.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { productsChanged } from '../../../inventory/browser/changes.ts';
import type { Service } from './basics.ts';

const id = 'dovariServiceModal';
let edited: Service | undefined;

const modal = mountModal({
  id,
  title: html`<span id="dovariServiceHeading"></span>`,
  size: 'small',
  saveText: 'Save service',
  body: html`${textField('Name', { name: 'name', required: true })}
    <div class="form-grid">${numberField('Minutes', { name: 'default_duration_minutes', min: 1, max: 1440, value: '60' })}
      ${amountField('Price', { name: 'unit_price', required: true })}</div>
    ${notesField('Description', { name: 'description' })}`,
  onOpen(service?: Service) {
    edited = service;
    document.getElementById('dovariServiceHeading')!.textContent = service ? 'Edit Service' : 'New Service';
    // Spread order matters: 60 is the preset for a new service, and a stored duration such as 90
    // replaces it.
    fillRecord(modal.querySelector('form')!, { default_duration_minutes: 60, ...service });
  },
  async save(request_key) {
    const values = readRecord(modal.querySelector('form')!);
    // A duration left empty is sent as 60, because `Number('')` is 0 and falls through the `||`.
    const body = {
      ...values,
      default_duration_minutes: Number(values.default_duration_minutes) || 60,
      is_active: true,
    };
    // The request key goes along only when a service is created; an update names its record by id.
    if (edited) await request('PUT', `/api/products/${edited.id}`, { ...body, product_type: 'service' });
    else await request('POST', '/api/products', { ...body, product_type: 'service', request_key });
    showNotice(edited ? 'Service updated!' : 'Service created!', 'success');
    await productsChanged();
  },
});

export const dovariOpenServiceModal = (service?: Service): Promise<boolean> => openModal(id, service);
export const dovariEditService = async (serviceId: number): Promise<boolean> =>
  dovariOpenServiceModal(await request('GET', `/api/products/${serviceId}`));
export const dovariSaveService = (): Promise<boolean> => saveModal(id);
