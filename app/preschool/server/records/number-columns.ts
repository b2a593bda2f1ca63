// Numbers of forms that their columns take only within limits, refused in words before the database does.
import { isEmptyField } from '../../../frame/common/field-rules.ts';
import { badRequest } from '../../../frame/server/refusal.ts';

interface Limits {
  least?: number;
  most?: number;
  /** What an empty field means; without it that is refused too. */
  usual?: number;
}

const largest = 2_147_483_647;

export const wholeNumber =
  (sentence: string, { least = 0, most = largest, usual }: Limits = {}) =>
  (value: unknown): number => {
    if (isEmptyField(value) && usual !== undefined) return usual;
    const number = isEmptyField(value) ? Number.NaN : Number(value);
    if (!(Number.isInteger(number) && number >= least && number <= most)) throw badRequest(sentence);
    return number;
  };
