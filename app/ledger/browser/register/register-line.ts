// A saved line of the register. Its markup is as plain as it can be: a page has a hundred of them, and is drawn anew after
// each entry.
import { html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { mayWrite } from '../../../frame/browser/state.ts';
import { typeIcon } from '../../../frame/browser/type-icon.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import type { RegisterLine } from '../../common/register-line.ts';
import { getAccountFullPath } from '../accounts/account-path.ts';
import { reconciliationMarks } from '../reconciliation/reconciliation-marks.ts';
import { memoOf } from './register-state.ts';

/** Its buttons are out of the Tab order: the keys of the line do the same, and there would be hundreds of stops. */
export function lineTemplate(line: RegisterLine): TemplateResult {
  const status = reconciliationMarks[line.is_reconciled] ?? reconciliationMarks[0];
  const memo = memoOf(line);
  return html`<tr class=${line.is_voided ? 'register-line voided' : 'register-line'} tabindex="-1" data-line-id=${line.id}
    data-transaction-id=${line.transaction_id}>
    <td>${formatDateDisplay(line.transaction_date)}</td>
    <td class="clip" title=${line.entity_name ?? ''}>${line.entity_name}</td>
    <td class="clip" title=${line.reference ?? ''}>${line.reference}</td>
    <td class="clip" title=${line.transaction_type ?? ''}>${typeIcon(line.transaction_type)}
      <span class="reg-type">${line.transaction_type}</span></td>
    <td class="clip" title=${memo}>${memo}</td>
    <td class="amount">${amount(line.credit_amount)}</td>
    <td class="amount">${amount(line.debit_amount)}</td>
    <td class="clip" title=${offsetPath(line)}>${line.offset_account_name}</td>
    <td class=${Number(line.balance) === 0 ? 'cell-balance amount zero' : 'cell-balance amount'}>${balanceText(line.balance)}</td>
    <td class="register-status"><button type="button" tabindex="-1" ?disabled=${!mayWrite()}
      class="row-button excel-register-action-btn status-${line.is_reconciled}" data-action="status" title=${status.title}
      aria-label=${status.title}>${status.sign}</button></td>
    <td class="cell-actions">${mayWrite() ? lineButtons : nothing}</td>
  </tr>`;
}

const lineButtons = html`<button type="button" tabindex="-1" class="row-button excel-register-action-btn edit"
    data-action="edit" title="Edit Transaction">${icon('edit')}</button><button type="button" tabindex="-1"
    class="row-button excel-register-action-btn copy" data-action="copy" title="Copy Transaction">${icon('copy')}</button><button type="button" tabindex="-1"
    class="row-button excel-register-action-btn delete" data-action="delete" title="Delete Transaction">${icon('delete')}</button>`;

function offsetPath({ offset_account_id: id, offset_account_name: name }: RegisterLine): string {
  const path = getAccountFullPath(id ?? name);
  return typeof path === 'string' ? path : name;
}

function amount(value: string): string {
  return Number(value) === 0 ? '' : balanceText(value);
}

/** The currency sign stands beside the opening balance only. */
export function balanceText(value: number | string): string {
  return formatMoney(toCents(value) ?? 0, '');
}
