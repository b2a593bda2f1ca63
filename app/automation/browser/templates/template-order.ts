// The order of the templates, as the user arranges them: by dragging a row, or from its menu.
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { mayWrite } from '../../../frame/browser/state.ts';

interface Arranged {
  /** The ids of all templates in their order, also of those that a search leaves out. */
  ids(): number[];
  /** Shows them in another order. */
  arrange(ids: readonly number[]): void;
  reload(): unknown;
}

export class TemplateOrder {
  private readonly list: Arranged;
  private draggedId: number | null = null;
  private orderBefore: readonly number[] = [];

  constructor(rows: HTMLElement, list: Arranged) {
    this.list = list;
    rows.addEventListener('pointerdown', ({ target }) => {
      const row = rowOf(target);
      if (row && mayWrite()) row.draggable = true;
    });
    rows.addEventListener('dragstart', ({ target, dataTransfer }) => {
      this.draggedId = Number(rowOf(target)?.dataset.id) || null;
      this.orderBefore = list.ids();
      if (dataTransfer) dataTransfer.effectAllowed = 'move';
    });
    rows.addEventListener('dragover', (event) => this.dragOver(event));
    rows.addEventListener('drop', (event) => {
      event.preventDefault();
      this.orderBefore = [];
      void this.save();
    });
    rows.addEventListener('dragend', () => {
      this.draggedId = null;
      // Let go beside the list, or given up with Escape.
      if (this.orderBefore.length > 0) list.arrange(this.orderBefore);
      this.orderBefore = [];
    });
  }

  /** The dragged row takes its new place at once. */
  dragOver(event: DragEvent): void {
    const row = rowOf(event.target);
    if (this.draggedId === null || !row) return;
    event.preventDefault();
    const { top, height } = row.getBoundingClientRect();
    this.place(this.draggedId, Number(row.dataset.id), event.clientY > top + height / 2);
  }

  /** Moves a template up (-1) or down (1) by one place, and keeps the order. */
  async move(id: number, by: -1 | 1, shownIds: readonly number[]): Promise<void> {
    const other = shownIds[shownIds.indexOf(id) + by];
    if (other === undefined) return;
    this.place(id, other, by > 0);
    await this.save();
  }

  async save(): Promise<void> {
    const order = this.list.ids();
    if (order.length === 0) return;
    try {
      await request('PATCH', '/api/memorized-transactions/reorder', { order });
    } catch (error) {
      console.error('The order of the templates was not saved:', error);
      showNotice('Failed to save new order', 'error');
      await this.list.reload();
    }
  }

  private place(id: number, besideId: number, isBelow: boolean): void {
    if (id === besideId) return;
    const before = this.list.ids();
    const ids = before.filter((each) => each !== id);
    ids.splice(ids.indexOf(besideId) + (isBelow ? 1 : 0), 0, id);
    if (ids.some((each, index) => each !== before[index])) this.list.arrange(ids);
  }
}

const rowOf = (target: EventTarget | null) =>
  target instanceof Element ? target.closest<HTMLElement>('tr[data-id]') : null;
