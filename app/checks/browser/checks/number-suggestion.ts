// The next number of a checkbook in the field of a form, until somebody types another one there.
import { field } from '../../../frame/browser/form.ts';
import { request } from '../../../frame/browser/request.ts';
import type { NextCheckNumber } from '../../common/check-numbers.ts';
import { claimNumbers, mayUseNumbers } from './taken-numbers.ts';

interface SuggestionOptions {
  /** The id of the field that takes the number. */
  numberId: string;
  /** The bank account that the check is drawn on; the empty text for none yet, and where no number is wanted. */
  bankAccountId(): string;
}

export class NumberSuggestion {
  private readonly options: SuggestionOptions;
  /** What stands in the field and nobody typed. */
  private suggested = '';
  /** After a lost answer the number may be taken by the very check that is sent again. */
  private agreed = '';
  /** The number that is being asked for. */
  private asked: Promise<void> = Promise.resolve();

  constructor(options: SuggestionOptions) {
    this.options = options;
  }

  /** For a form that begins anew: what it puts into the field is its own. */
  forget(): void {
    this.suggested = '';
  }

  /**
   * Asked before the form saves: false when the number is used already and the user would rather take another, which is
   * suggested then.
   */
  async mayUse(requestKey: string): Promise<boolean> {
    const number = field(this.options.numberId).value.trim();
    const bankAccountId = this.options.bankAccountId();
    const question = [requestKey, bankAccountId, number].join();
    if (!number || !bankAccountId || question === this.agreed) return true;
    if (!(await mayUseNumbers(await claimNumbers(Number(bankAccountId), [number])))) {
      await this.update();
      return false;
    }
    this.agreed = question;
    return true;
  }

  /** The number in the field, if somebody has typed it. */
  typed(): string | null {
    const number = field(this.options.numberId).value.trim();
    return number === this.suggested ? null : number || null;
  }

  /** Resolves once the number that was asked for stands in the field: who saves at once wants it too. */
  known(): Promise<void> {
    return this.asked;
  }

  /** Follows another account. Never fails: a number can be typed by hand. */
  update(): Promise<void> {
    this.asked = this.ask();
    return this.asked;
  }

  private async ask(): Promise<void> {
    const number = field(this.options.numberId);
    // It belongs to the checkbook that was chosen before.
    if (this.suggested && number.value === this.suggested) number.value = '';
    const bankAccountId = this.options.bankAccountId();
    if (!bankAccountId || number.value.trim() !== '') return;
    try {
      const path = `/api/checks/next-number?bankAccountId=${bankAccountId}`;
      const { nextNumber } = await request<NextCheckNumber>('GET', path);
      if (number.value.trim() !== '' || this.options.bankAccountId() !== bankAccountId) return;
      this.suggested = nextNumber ?? '';
      number.value = this.suggested;
    } catch (error) {
      console.warn('No check number could be suggested:', error);
    }
  }
}
