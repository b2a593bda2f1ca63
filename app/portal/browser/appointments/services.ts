// What can be booked. Services are products like others, and stand on invoices.
import { html } from '../../../frame/browser/draw.ts';
import { request } from '../../../frame/browser/request.ts';
import { listInTab } from '../../../frame/browser/tabbed-view.ts';
import type { Service } from './basics.ts';
import { dovariOpenServiceModal } from './service-form.ts';

/**
 * The pane is handed to `listInTab` with a description of the list; what is particular to services
 * is the columns, the reading and the way into the form.
 */
export const show = (pane: HTMLElement): Promise<void> =>
  listInTab<Service, unknown>(pane, {
    records: 'services',
    columns: [
      { title: 'Service Name', show: (service) => service.name },
      { title: 'Duration', className: 'col-type', show: (service) => `${service.default_duration_minutes || 60} min` },
      { title: 'Price', className: 'col-amount', leads: true, show: (service) => service.unit_price },
      {
        title: 'Status',
        className: 'col-status roomy',
        // Borrows two existing looks: `status-paid` when active, `status-void` otherwise.
        show: ({ is_active: isActive }) =>
          html`<span class="status status-${isActive ? 'paid' : 'void'}">${isActive ? 'Active' : 'Inactive'}</span>`,
      },
    ],
    nameOf: (service) => service.name,
    // The address narrows products to services, and the plain array is wrapped as `rows`.
    read: async () => ({ rows: await request<Service[]>('GET', '/api/products?type=service') }),
    // Opening a row and its Edit action both pass the record as listed; "Add Service" passes none,
    // which the form takes as a new one.
    open: (service) => dovariOpenServiceModal(service),
    rowActions: [{ text: 'Edit', icon: 'edit', run: (service) => dovariOpenServiceModal(service) }],
    create: { text: 'Add Service', icon: 'add', run: () => dovariOpenServiceModal() },
    empty: {
      icon: 'tag',
      title: 'No services yet.',
      text: 'Add your first service to get started.',
    },
  });
