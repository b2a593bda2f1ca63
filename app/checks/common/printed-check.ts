// What a check says, whoever prints it.
import type { Markup } from '../../frame/common/markup.ts';

export interface PrintedCheck {
  /** 'YYYY-MM-DD'. */
  date: string | null;
  payee: string | null;
  /** Several lines. */
  payeeAddress?: string | null;
  amount: number | string;
  memo?: string | null;
  checkNumber?: string | null;
  /** What the check is for, on the stubs of a sheet with one check. */
  splitLines?: readonly StubLine[];
  /** In place of the memo there. */
  stubMemo?: string | null;
  /** Fills the stubs instead, such as a paystub. A stub is 7.5 by 3 inches. */
  stub?: Markup;
}

export interface StubLine {
  accountName: string;
  amount: number | string;
  memo?: string | null;
}
