// What the test of `frame/server/workers.ts` has done by workers.
import { writeFileSync } from 'node:fs';
import { Refusal } from '../../app/frame/server/refusal.ts';

export const square = (number: number): number => number ** 2;

export function refuse(sentence: string): never {
  throw new Refusal(409, sentence, { code: 'odd' });
}

export function fail(): never {
  throw new TypeError('Broken');
}

export function spin(): never {
  for (;;);
}

/** Writes into the file which process it keeps busy. */
export function spinKnown(file: string): never {
  writeFileSync(file, String(process.pid));
  return spin();
}

/** Takes time and nothing else. */
export function rest(): Promise<never> {
  return new Promise(() => setInterval(() => {}, 1000));
}

export function hoard(): never {
  const kept = [new Array(30_000_000).fill(0.5)];
  for (;;) kept.push(kept[0]!.slice());
}

export function unpack(): never {
  const unpacked = [];
  for (;;) unpacked.push(Buffer.alloc(20_000_000, 1));
}

export function leave(): never {
  process.exit(3);
}
