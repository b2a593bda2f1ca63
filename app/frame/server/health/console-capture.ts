// Keeps the newest lines of the server's console for the log viewer. The lines still reach the process output.
import { inspect } from 'node:util';
import { filterSensitiveData } from '../../common/redaction.ts';

export interface LogEntry {
  /** ISO 8601, UTC, with milliseconds. */
  timestamp: string;
  level: 'info' | 'warn' | 'error';
  message: string;
}

const MAX_SERVER_LOGS = 1000;
const longestMessage = 2000;

/** Oldest first. */
export const serverLogBuffer: LogEntry[] = [];

/** Writes to the process output alone, for lines that must not enter the buffer. */
export const plainConsole = {
  log: console.log.bind(console),
  info: console.info.bind(console),
  warn: console.warn.bind(console),
  error: console.error.bind(console),
};

const levels = { log: 'info', info: 'info', warn: 'warn', error: 'error' } as const;
const listeners = new Set<(entry: LogEntry) => void>();

/** Has every console line cleaned and captured until the answered function is called. */
export function captureConsole(): () => void {
  for (const writer of Object.keys(levels) as Array<keyof typeof levels>) {
    console[writer] = (...args: unknown[]) => {
      plainConsole[writer](...args.map(printable));
      captureServerLog(levels[writer], args);
    };
  }
  return () => Object.assign(console, plainConsole);
}

export function captureServerLog(level: LogEntry['level'], args: readonly unknown[]): void {
  const entry = { timestamp: new Date().toISOString(), level, message: messageOf(args) };
  serverLogBuffer.push(entry);
  if (serverLogBuffer.length > MAX_SERVER_LOGS) serverLogBuffer.splice(0, serverLogBuffer.length - MAX_SERVER_LOGS);
  for (const listener of listeners) listener(entry);
}

/** Follows the lines as they come, until the answered function is called. */
export function onServerLog(listener: (entry: LogEntry) => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** The text is copied: a mere cut would keep all of a long one in memory. */
function messageOf(args: readonly unknown[]): string {
  const message = cleanText(args.map(textOf).join(' ').slice(0, longestMessage));
  return Buffer.from(message.slice(0, longestMessage)).toString();
}

/** For the process output. What stands in other objects is escaped there. */
function printable(argument: unknown): unknown {
  if (typeof argument === 'string') return cleanText(argument);
  return argument instanceof Error ? cleanText(inspect(argument)) : argument;
}

/**
 * One line, and further ones set in, so that nobody's text can pass for a line of its own. Codes by which a terminal moves its
 * cursor or changes its title are left out.
 */
function cleanText(text: string): string {
  const lines = text.replace(/(\r\n|[\n\v\f\r\x85\u2028\u2029])(?! {4})/g, '\n    ');
  return lines.replace(/(?![\n\t])\p{Cc}/gu, '');
}

function textOf(argument: unknown): string {
  // JSON knows nothing of what an error says.
  if (typeof argument !== 'object' || argument === null || argument instanceof Error) return String(argument);
  try {
    return JSON.stringify(filterSensitiveData(argument));
  } catch {
    return String(argument);
  }
}
