// Money that clients pay up front, and what is left of it.

import { html } from '../../../frame/browser/draw.ts';
import { capitalize } from '../../../frame/browser/format.ts';
import { mountRecordList } from '../../../frame/browser/record-list.ts';
import { request } from '../../../frame/browser/request.ts';
import type { Retainer } from '../../common/retainers.ts';
import { onRetainersChanged } from '../changes.ts';

/**
 * Shows the retainers as a list whose actions lead to the form and to the moves. Both modules are
 * imported on first use, which also puts off mounting their dialogs until then; later calls get
 * the same loaded module. The list follows onRetainersChanged, so a save in either dialog brings
 * it up to date without a call from here.
 */
const retainerForm = () => import('./retainer-form.ts');
const moves = () => import('./retainer-moves.ts');
/**
 * Maps a status to the look of its badge. A status without an entry, such as "completed", falls
 * back to "void" below.
 */
const looks: Record<string, string> = { active: 'paid', paused: 'soon' };

const retainerList = mountRecordList<Retainer>('retainers', {
  records: 'retainers',
  follows: [onRetainersChanged],
  columns: [
    { title: 'Client', show: (retainer) => retainer.customer_name },
    { title: 'Retainer', show: (retainer) => retainer.retainer_name },
    { title: 'Agreed', className: 'col-amount roomy', show: (retainer) => retainer.retainer_amount },
    { title: 'Collected', className: 'col-amount roomy', show: (retainer) => retainer.total_collected },
    { title: 'Drawn', className: 'col-amount roomy', show: (retainer) => retainer.total_drawn },
    { title: 'Balance', className: 'col-amount', leads: true, show: (retainer) => retainer.balance },
    {
      title: 'Status',
      className: 'col-status roomy',
      show: ({ status }) => html`<span class="status status-${looks[status] ?? 'void'}">${capitalize(status)}</span>`,
    },
  ],
  nameOf: (retainer) => `${retainer.retainer_name} of ${retainer.customer_name}`,
  // The server answers with a bare array, which is wrapped because the list expects its rows under
  // a name.
  read: async () => ({ rows: await request<Retainer[]>('GET', '/api/retainers') }),
  open: async (retainer) => (await retainerForm()).openRetainerModal(retainer),
  rowActions: [
    {
      text: 'Deposit',
      icon: 'deposit',
      // The type given here picks both the dialog's title and the path of the request.
      run: async (retainer) => (await moves()).openRetainerMove(retainer, 'deposit'),
    },
    { text: 'Draw', icon: 'payment', run: async (retainer) => (await moves()).openRetainerMove(retainer, 'draw') },
    {
      text: 'History',
      icon: 'clock',
      reads: true,
      // Marked as `reads`, unlike the two actions above, because looking at the history changes
      // nothing.
      run: async (retainer) => (await moves()).showRetainerHistory(retainer),
    },
  ],
  create: { text: 'New retainer', icon: 'add', run: async () => (await retainerForm()).openRetainerModal() },
  empty: {
    icon: 'cash',
    title: 'No retainers yet',
    text: 'Create a retainer agreement to collect upfront payments from clients.',
  },
});

export async function loadRetainers(): Promise<void> {
  await retainerList.load();
}
