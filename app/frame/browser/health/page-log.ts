// The one capture of the page's console. Problem reports take its errors and warnings along, the log viewer shows all lines.
// Both may leave the page, so fields with a sensitive name never get into it.
import { filterSensitiveData } from '../../common/redaction.ts';
import { isAborted } from '../request.ts';

export interface LogEntry {
  /** ISO 8601, UTC, with milliseconds. */
  timestamp: string;
  level: 'info' | 'warn' | 'error';
  message: string;
}

/** Something that went wrong. The same one again and again stands here once. */
export interface Fault {
  type: 'error' | 'warning' | 'unhandled_error' | 'unhandled_rejection';
  timestamp: string;
  message: string;
  /** How often it came in a row, from 2 on, and when last. */
  repeated?: number;
  lastTimestamp?: string;
}

const MAX_LOG_ENTRIES = 100;
const longestMessage = 5_000;
const levels = { log: 'info', info: 'info', warn: 'warn', error: 'error' } as const;

/** Both oldest first. */
export const bugReportLogs: Fault[] = [];
export const browserLogs: LogEntry[] = [];
let mostLines = 1_000;
const listeners = new Set<() => void>();

/** Writes to the browser's console alone. */
export const plainConsole = {
  log: console.log.bind(console),
  info: console.info.bind(console),
  warn: console.warn.bind(console),
  error: console.error.bind(console),
};

/** Captures for the page's whole life; what is written still reaches the browser's console. */
export function capturePageLog(): void {
  for (const writer of Object.keys(levels) as Array<keyof typeof levels>) {
    console[writer] = (...args: unknown[]) => {
      plainConsole[writer](...args);
      const message = messageOf(args);
      const level = levels[writer];
      if (level !== 'info') addFault(level === 'warn' ? 'warning' : 'error', message);
      addLine(level, message);
    };
  }
  window.addEventListener('error', ({ message, filename, lineno, colno }) => {
    const fault = `${message} at ${filename}:${lineno}:${colno}`;
    addFault('unhandled_error', fault);
    addLine('error', `Uncaught Error: ${fault}`);
  });
  window.addEventListener('unhandledrejection', ({ reason }) => {
    if (isAborted(reason)) return;
    const fault = String(reason?.message ?? reason);
    addFault('unhandled_rejection', fault);
    addLine('error', `Unhandled Promise Rejection: ${fault}`);
  });
}

/** How many lines are kept from now on. */
export function keepBrowserLogs(most: number): void {
  mostLines = most;
  browserLogs.splice(0, browserLogs.length - mostLines);
}

/** Hears of each line. Answers a function that ends the listening. */
export function onBrowserLog(listener: () => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

/** The faults as a problem report carries them: the newest ones, as many as fit. */
export function faultsAsText(longest = 50_000): string {
  const lines = bugReportLogs.map(({ timestamp, type, message, repeated, lastTimestamp }) => {
    const repeats = repeated ? ` (${repeated} times, last at ${lastTimestamp})` : '';
    return `[${timestamp}] ${type}: ${message}${repeats}`;
  });
  return lines.join('\n').slice(-longest);
}

/** A loop that fails again and again must not push out everything else. */
function addFault(type: Fault['type'], message: string): void {
  const text = message.slice(0, longestMessage);
  const now = new Date().toISOString();
  const newest = bugReportLogs.at(-1);
  if (newest?.message === text && newest.type === type) {
    newest.repeated = (newest.repeated ?? 1) + 1;
    newest.lastTimestamp = now;
    return;
  }
  bugReportLogs.push({ type, timestamp: now, message: text });
  if (bugReportLogs.length > MAX_LOG_ENTRIES) bugReportLogs.shift();
}

function addLine(level: LogEntry['level'], message: string): void {
  browserLogs.push({ timestamp: new Date().toISOString(), level, message: message.slice(0, longestMessage) });
  if (browserLogs.length > mostLines) browserLogs.shift();
  for (const listener of listeners) listener();
}

function messageOf(args: readonly unknown[]): string {
  return args.map(textOf).join(' ');
}

function textOf(argument: unknown): string {
  if (argument instanceof Error) {
    const frame = argument.stack?.split('\n')[1]?.trim();
    return `${argument.name}: ${argument.message}${frame ? ` (${frame})` : ''}`;
  }
  if (typeof argument !== 'object') return String(argument);
  try {
    return JSON.stringify(filterSensitiveData(argument), null, 2) ?? String(argument);
  } catch {
    // It holds itself.
    return String(argument);
  }
}
