// The check on the form as a template.
import { field } from '../../../frame/browser/form.ts';
import { readAmountField } from '../../../frame/browser/inputs/amount-field.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { centsToDecimal } from '../../../frame/common/money.ts';
import { readTrackingFields } from '../../../ledger/browser/dimensions/dimension-pickers.ts';
import { lacksSomething, type MemorizedEntry, memorizedLine } from '../memorizing.ts';
import type { CheckLines } from './check-lines.ts';
import { readCheckPayee } from './check-payee.ts';

/** Null after telling the user what is missing. */
export function readMemorizedCheck(lines: CheckLines): MemorizedEntry | null {
  // A field that yields no amount counts as 0, so it falls under the missing "Amount" below
  // instead of needing a case of its own.
  const [amount, account] = [readAmountField(field('checkAmount')) ?? 0, field('checkBankAccount').value];
  const complete = lines.completeLines();
  const problem = lines.missingAccountMessage();
  // This comes before the list of needs, so a split line without its account is reported by itself
  // and the user gets one notice at a time.
  if (problem) {
    showNotice(problem, 'error');
    return null;
  }
  const needs = {
    Amount: amount > 0,
    'Bank Account': account !== '',
    'At least one split line with an account and amount': complete.length > 0,
  };
  if (lacksSomething(needs)) return null;
  // The sum is taken in cents and compared exactly. Lines of 6000 and 3000 against a check of
  // 10000 give 9000, so the template is refused. When it passes, the debits below equal the single
  // credit to the bank account.
  const total = complete.reduce((sum, line) => sum + line.cents, 0);
  if (total !== amount) {
    const [spread, whole] = [total, amount].map(centsToDecimal);
    showNotice(`Distribution total ($${spread}) must equal check amount ($${whole}) before memorizing.`, 'error');
    return null;
  }
  const number = field('checkNumber').value.trim();
  const name = number ? `Check #${number}` : 'Check';
  const memo = field('checkMemo').value.trim();
  // A split line keeps its own memo, then falls back to the memo of the check, then to its name:
  // "Check #1024", or plain "Check" without a number. The bank line starts at the second step.
  const text = memo || name;
  const payee = readCheckPayee();
  return {
    transaction_type: 'Check',
    description: `${name} - ${field('checkPayeeName').value.trim() || 'Unknown'}`,
    ...(memo && { check_memo: memo }),
    reference: number || null,
    ...(payee.entityId && { entity_type: payee.entityType, entity_id: payee.entityId }),
    payee_address: field('checkPayeeAddress').value.trim() || null,
    ...readTrackingFields('check'),
    entries: [
      ...complete.map(({ line, accountId, cents, memo }) =>
        memorizedLine(accountId, 'debit', cents, memo || text, { ...payee, ...lines.tagsOf(line) }),
      ),
      memorizedLine(account, 'credit', amount, text, payee),
    ],
  };
}
