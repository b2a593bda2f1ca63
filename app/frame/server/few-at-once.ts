// Work that takes connections to the database away from everybody for long. One person gets only so much of it at a time.
import { Refusal } from './refusal.ts';
import type { CompanyCall } from './routes.ts';

type Person = Pick<CompanyCall, 'localUserId' | 'companyId'>;

/** Answers what does such work for a caller, and refuses it with the sentence while as much of theirs is under way. */
export function fewAtOnce(most: number, sentence: string) {
  const running = new Map<number, number>();
  return async <Result>({ localUserId, companyId }: Person, work: () => Promise<Result>): Promise<Result> => {
    // A remote accountant is known by the company alone.
    const person = localUserId ?? -companyId;
    const count = running.get(person) ?? 0;
    if (count >= most) throw new Refusal(429, sentence);
    running.set(person, count + 1);
    try {
      return await work();
    } finally {
      const left = running.get(person)! - 1;
      if (left > 0) running.set(person, left);
      else running.delete(person);
    }
  };
}
