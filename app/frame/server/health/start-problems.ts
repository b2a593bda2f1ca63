// What keeps the server from starting, in one sentence for whoever started it: in a terminal or with the desktop program.
import { validatePort } from '../../common/ports.ts';
import { oldestPostgres, startProblemMark, takenPort } from '../../common/start-problems.ts';
import { isConnectionError } from '../database.ts';
import { oldVersion } from '../internal/database-wait.ts';

/** The sentence; where nobody has foreseen the error, also the error itself. */
export function reportStartProblem(error: unknown, port: string): void {
  const sentence = describeStartProblem(error, port);
  console.error(startProblemMark + (sentence ?? messageOf(error)));
  if (!sentence) console.error(error);
}

/** Null for a problem that only the error's own words explain. */
export function describeStartProblem(error: unknown, port: string): string | null {
  const cause = rootOf(error);
  const { code = '', message = '', syscall, hostname } = cause;
  const wrong = ['PORT', 'DB_PORT', 'DB_PORT_FALLBACK'].find((name) => !validatePort(process.env[name]));
  if (code === 'ERR_SOCKET_BAD_PORT')
    return `${wrong} is "${process.env[wrong ?? '']}". A port is a number from 1 to 65535.`;
  if (code === 'EADDRINUSE') return takenPort(port) + anotherPort(Number(port) + 1);
  if (code === 'EACCES' && syscall === 'listen') return `Port ${port} is for administrators only.${anotherPort(3000)}`;

  if (message.startsWith('PAYROLL_ENCRYPTION_KEY')) return message;
  if (/^(invalid IP address|invalid range)/.test(message))
    return `TRUSTED_PROXIES is "${process.env.TRUSTED_PROXIES}". It takes addresses such as 10.0.0.5 or 10.0.0.0/8, with commas between.`;

  const { DB_HOST = 'localhost', DB_PORT = '5432', DB_NAME = 'corvanta_pro_db', DB_USER = '' } = process.env;
  const server = `PostgreSQL at ${DB_HOST}:${DB_PORT}`;
  const user = DB_USER || 'corvanta_pro_user';
  if (/^(ENOTFOUND|EAI_AGAIN)$/.test(code)) return `The database server "${hostname ?? DB_HOST}" can't be found.`;
  if (code === oldVersion)
    return `${server} is version ${message}. The program needs version ${oldestPostgres} or newer: install that beside it or in its place.`;
  if (code === '57P03') return `${server} isn't ready yet. Try again in a few minutes.`;
  if (code === '53300') return `${server} takes no more connections.`;
  if (isConnectionError(cause)) return `${server} doesn't answer. Check that it runs and can be reached.`;
  if (/^28/.test(code) || message.includes('client password must be a string')) {
    return `${server} doesn't let the user "${user}" in: ${message}.`;
  }
  if (code === '3D000') return `${server} has no database "${DB_NAME}".`;
  if (/^(42501|3F000|25006)$/.test(code)) {
    return `The database user "${user}" may not create or change tables in "${DB_NAME}": ${message}.`;
  }
  return null;
}

/** Only who starts the server in a terminal can say so. */
function anotherPort(port: number): string {
  const command = { start: 'npm start', dev: 'npm run dev' }[process.env.npm_lifecycle_event ?? ''];
  return command ? ` Choose another: PORT=${port} ${command}` : '';
}

interface SystemError {
  code?: string;
  message?: string;
  syscall?: string;
  hostname?: string;
}

/** What went wrong first, below the explanations that were put around it. */
function rootOf(error: unknown): SystemError {
  if (error instanceof AggregateError && error.errors.length > 0) return rootOf(error.errors[0]);
  if (error instanceof Error && error.cause) return rootOf(error.cause);
  return (error ?? {}) as SystemError;
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
