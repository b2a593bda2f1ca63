// Each finding stands beside what the last run on this machine found, so that a slow step is seen on the day it is made.
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

export interface Finding {
  what: string;
  value: number;
  unit: string;
  /** What the value is compared with, in words: the same work done by hand, in the same run. */
  beside?: string;
  /** The value must not be lower, or not be higher. */
  atLeast?: number;
  atMost?: number;
}

let missedTargets = 0;

const resultsFile = join(import.meta.dirname, 'last-results.json');
const lastResults = readLastResults();
/** What the indented findings below it belong to. */
let heading = '';

function readLastResults(): Record<string, number> {
  try {
    return JSON.parse(readFileSync(resultsFile, 'utf8'));
  } catch {
    return {};
  }
}

export function report({ what, value, unit, beside, atLeast, atMost }: Finding): void {
  const isMet = value >= (atLeast ?? Number.NEGATIVE_INFINITY) && value <= (atMost ?? Number.POSITIVE_INFINITY);
  if (!isMet) missedTargets += 1;
  const target = atLeast === undefined ? atMost && `at most ${atMost}` : `at least ${atLeast}`;
  if (!what.startsWith(' ')) heading = what;
  const name = `${process.argv[2]}: ${what === heading ? what : heading + what}`;
  const last = lastResults[name];
  const details = [beside, target && `target: ${target}`, last !== undefined && `last time ${format(last)}`]
    .filter(Boolean)
    .join('; ');
  console.log(`${isMet ? '✔' : '✖'} ${what}: ${format(value)} ${unit}${details && ` (${details})`}`);
  lastResults[name] = value;
  writeFileSync(resultsFile, JSON.stringify(lastResults, null, 1));
}

export function missedTargetCount(): number {
  return missedTargets;
}

export function median(values: readonly number[]): number {
  const sorted = [...values].sort((left, right) => left - right);
  const middle = sorted.length / 2;
  return ((sorted[Math.floor(middle)] ?? 0) + (sorted[Math.ceil(middle) - 1] ?? 0)) / 2;
}

/** The median time of several runs in milliseconds. A first run that is not counted warms the caches. */
export async function medianMs(runs: number, work: () => Promise<unknown>): Promise<number> {
  await work();
  const times: number[] = [];
  for (let run = 0; run < runs; run++) {
    const startedAt = performance.now();
    await work();
    times.push(performance.now() - startedAt);
  }
  return median(times);
}

export function format(value: number): string {
  return value >= 100 ? String(Math.round(value)) : String(Number(value.toPrecision(3)));
}
