// A record of errors that outlives the process: one JSON file a day, so that errors can be reviewed, counted and marked
// resolved after the fact. Nothing here throws; whoever reports an error has trouble enough.
import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { addDays } from '../../common/dates.ts';
import { todayLocal } from '../../common/local-dates.ts';

export interface ErrorEntry {
  id: string;
  timestamp: string;
  message: string;
  stack: string | null;
  type: string;
  context: Record<string, unknown>;
  resolved: boolean;
  resolvedAt?: string;
}

export interface ErrorSummary {
  totalErrors: number;
  unresolvedErrors: number;
  resolvedErrors: number;
  errorsByType: Record<string, number>;
  mostCommonErrors: Array<{ message: string; count: number }>;
  oldestUnresolved: ErrorEntry | null;
  newestError: ErrorEntry | null;
}

const mostEntriesPerDay = 500;
const keptDays = 30;
const usualDays = 7;

/** The folder of the server's day files, among the program's own unless LOG_FOLDER names another. */
export function logFolder(): string {
  return process.env.LOG_FOLDER || join(import.meta.dirname, '../../../logs');
}

/** Appends an error to today's file. Answers the entry's id, or null when it could not be written. */
export function logError(error: unknown, context: Record<string, unknown> = {}): string | null {
  return attempt('Failed to log error:', null, () => {
    const entry = entryOf(error, context);
    const file = dayFile(todayLocal());
    const entries = readEntries(file);
    writeEntries(file, [...(entries ?? []), entry].slice(-mostEntriesPerDay));
    if (!entries) cleanupOldLogs();
    console.log('📝 Error logged:', `${entry.message.slice(0, 100)}...`);
    return entry.id;
  });
}

/** The entries of today and the days before, newest first. */
export function getRecentErrors(days = usualDays): ErrorEntry[] {
  return attempt('Failed to get recent errors:', [], () => {
    const today = todayLocal();
    const files = Array.from({ length: days }, (_, daysAgo) => dayFile(addDays(today, -daysAgo)));
    return files
      .flatMap((file) => (readEntries(file) ?? []).reverse())
      .sort((a, b) => b.timestamp.localeCompare(a.timestamp));
  });
}

export function getUnresolvedErrors(days = usualDays): ErrorEntry[] {
  return getRecentErrors(days).filter((entry) => !entry.resolved);
}

export function markErrorResolved(id: string): boolean {
  return attempt('Failed to mark error resolved:', false, () => {
    for (const file of dayFiles()) {
      const entries = readEntries(file);
      const entry = entries?.find((each) => each.id === id);
      if (!entries || !entry) continue;
      Object.assign(entry, { resolved: true, resolvedAt: new Date().toISOString() });
      writeEntries(file, entries);
      return true;
    }
    return false;
  });
}

export function getErrorSummary(days = usualDays): ErrorSummary {
  const errors = getRecentErrors(days);
  const unresolved = errors.filter((entry) => !entry.resolved);
  const messages = countBy(errors, (entry) => entry.message.slice(0, 100));
  return {
    totalErrors: errors.length,
    unresolvedErrors: unresolved.length,
    resolvedErrors: errors.length - unresolved.length,
    errorsByType: Object.fromEntries(countBy(errors, (entry) => entry.type)),
    mostCommonErrors: [...messages]
      .map(([message, count]) => ({ message, count }))
      .sort((a, b) => b.count - a.count)
      .slice(0, 10),
    oldestUnresolved: unresolved.at(-1) ?? null,
    newestError: errors[0] ?? null,
  };
}

/** Deletes the files that are older than the last thirty days; answers how many. */
export function cleanupOldLogs(): number {
  return attempt('Failed to cleanup old logs:', 0, () => {
    const oldestKept = dayFile(addDays(todayLocal(), 1 - keptDays));
    const outdated = dayFiles().filter((file) => file < oldestKept);
    for (const file of outdated) rmSync(file);
    if (outdated.length > 0) console.log(`🧹 Cleaned up ${outdated.length} old error log files`);
    return outdated.length;
  });
}

function entryOf(error: unknown, context: Record<string, unknown>): ErrorEntry {
  const isError = error instanceof Error;
  const now = new Date();
  const random = Array.from({ length: 9 }, () => Math.floor(Math.random() * 36).toString(36)).join('');
  return {
    id: `err_${now.getTime()}_${random}`,
    timestamp: now.toISOString(),
    message: isError ? error.message : String(error),
    stack: (isError && error.stack) || null,
    type: isError ? error.constructor.name : 'Error',
    context: { ...context, nodeVersion: process.version, platform: process.platform },
    resolved: false,
  };
}

function dayFile(date: string): string {
  return join(logFolder(), `errors-${date}.json`);
}

function dayFiles(): string[] {
  const folder = logFolder();
  mkdirSync(folder, { recursive: true });
  const names = readdirSync(folder).filter((name) => /^errors-\d{4}-\d{2}-\d{2}\.json$/.test(name));
  return names.map((name) => join(folder, name));
}

/** Null for a file that is missing or damaged. */
function readEntries(file: string): ErrorEntry[] | null {
  try {
    const entries = JSON.parse(readFileSync(file, 'utf8'));
    return Array.isArray(entries) ? entries : null;
  } catch {
    return null;
  }
}

/** In place of the old file only when it is whole: on a full disk the day keeps what it had. */
function writeEntries(file: string, entries: ErrorEntry[]): void {
  const unfinished = `${file}.new`;
  mkdirSync(dirname(file), { recursive: true });
  try {
    writeFileSync(unfinished, JSON.stringify(entries, null, 2));
    renameSync(unfinished, file);
  } catch (error) {
    rmSync(unfinished, { force: true });
    throw error;
  }
}

function countBy(entries: ErrorEntry[], keyOf: (entry: ErrorEntry) => string): Map<string, number> {
  const counts = new Map<string, number>();
  for (const entry of entries) counts.set(keyOf(entry), (counts.get(keyOf(entry)) ?? 0) + 1);
  return counts;
}

function attempt<T>(complaint: string, otherwise: T, work: () => T): T {
  try {
    return work();
  } catch (error) {
    console.error(complaint, error);
    return otherwise;
  }
}
