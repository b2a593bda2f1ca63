// All that was ever made of a pack, by period.
import { draw, html, nothing } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { request } from '../../../frame/browser/request.ts';
import type { Edition, Pack } from '../../common/packs.ts';
import { nameDialog } from './dialog-parts.ts';
import { dayOfMoment, periodLabel } from './pack-text.ts';
import { printRevision } from './print.ts';

/**
 * Shows a pack's editions in a table, one row for each revision, with buttons to display or print
 * that revision. The rows are fetched at every opening, so they include what was generated since
 * the last time. Editions and their revisions appear in the order the server sends them; nothing
 * is sorted here.
 */
const modal = mountModal({
  id: 'packHistoryModal',
  title: 'Editions',
  size: 'large',
  body: '',
  // Flattens editions into rows: an edition with three revisions gives three, and only the first
  // carries the visible period. The buttons of all three still name period and revision in their
  // labels, so each can be told apart when read aloud. A revision without a `generated_by_name` is
  // put down to the schedule, and a pack without editions gets a sentence instead of a table.
  async onOpen(pack: Pack) {
    nameDialog(modal, `Editions of ${pack.name}`);
    const { editions } = await request<{ editions: Edition[] }>('GET', `/api/boardroom/packs/${pack.id}/editions`);
    draw(
      modal.querySelector('.modal-body')!,
      editions.length === 0
        ? html`<p>Nothing was generated yet.</p>`
        : html`<table class="table pack-history"><thead><tr><th>Period</th><th>Revision</th><th class="col-date">Generated</th><th class="roomy">By</th>
            <th class="roomy">Since then</th><th class="col-actions"><span class="visually-hidden">Actions</span></th></tr></thead>
          <tbody>${editions.flatMap(({ period_start, period_end, revisions }) =>
            revisions.map(({ id, revision_no: number, generated_at, generated_by_name, stale }, index) => {
              const period = periodLabel(period_start, period_end);
              const name = `${period}, Revision ${number}`;
              return html`<tr><td>${index === 0 ? html`<strong>${period}</strong>` : nothing}</td><td>${number}</td>
                <td class="col-date">${dayOfMoment(generated_at)}</td><td class="roomy">${generated_by_name ?? 'Schedule'}</td>
                <td class="roomy">${stale ? html`<span class="status status-soon">Data changed</span>` : nothing}</td>
                <td class="col-actions"><button type="button" class="btn btn-quiet" title="Display" aria-label="Display ${name}"
                    @click=${() => openModal('packPresentation', id)}>${icon('eye')}</button>
                  <button type="button" class="btn btn-quiet" title="Print" aria-label="Print ${name}"
                    @click=${() => printRevision(id)}>${icon('print')}</button></td></tr>`;
            }),
          )}</tbody></table>`,
    );
  },
});
