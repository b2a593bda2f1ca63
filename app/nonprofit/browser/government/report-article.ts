// A statement on screen. Accounts of the open fund lead to their entries, orders to themselves.
import { type Content, html } from '../../../frame/browser/draw.ts';
import { findOwner } from '../../../frame/browser/entries.ts';
import { openAccountRegister } from '../../../ledger/browser/register/register.ts';
import { reportTemplate } from '../../../reports/browser/report-rows.ts';
import type { ReportTable } from '../../../reports/common/report-table.ts';
import { vxUi } from '../kit/vx-ui.ts';

/**
 * A row with a record opens that record, even if it has an account as well; if no owner is found
 * for its type, the click does nothing. A row with just an account opens its register, and a row
 * with neither cannot be opened. A whole Report may be passed second, as only its tip and note are
 * read.
 */
export const tableTemplate = (table: ReportTable, { tip, note }: { tip?: string; note?: string } = {}): Content =>
  html`<header><h2>${table.title} ${tip && vxUi.tip(tip)}</h2><p>${table.company} · ${table.period}</p></header>
    ${reportTemplate(table, {
      openFigure: () => undefined,
      openRow: ({ accountId, record, label }) => {
        if (record) return () => findOwner(record.type)?.(record.id);
        return accountId === undefined ? undefined : () => openAccountRegister(accountId, label);
      },
      isOpen: () => false,
      isUnfolded: () => undefined,
    })}${note ? html`<p class="text-muted">${note}</p>` : null}`;
