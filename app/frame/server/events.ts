// The event socket: what the server tells pages without being asked. A sign-in elsewhere, the progress of a long
// import, and the server's own log lines, which reach the primary administrator only.
import type { Server as HttpServer, IncomingMessage } from 'node:http';
import { type Socket, Server as SocketServer } from 'socket.io';
import { fieldsOf } from '../common/field-rules.ts';
import { isAllowedOrigin } from './access/origins.ts';
import { sessionDigest } from './access/sessions.ts';
import { query } from './database.ts';
import { onServerLog, plainConsole, serverLogBuffer } from './health/console-capture.ts';
import { isDemoMode } from './settings.ts';

interface LiveSession {
  digest: string;
  userId: number;
  isPrimaryAdmin: boolean;
}

const sessionCheckMs = 10_000;

/** The windows of each connected user, by user id. */
export const connectedClients = new Map<number, Set<Socket>>();

/** Log viewers with the session that admitted each of them. */
const logAudience = new Map<Socket, LiveSession>();

/** Serves the event socket on the API's own port. Answers the function that closes it. */
export function attachEvents(httpServer: HttpServer): () => Promise<void> {
  const events = new SocketServer(httpServer, {
    maxHttpBufferSize: 10_000,
    allowRequest: (request, decide) => decide(null, isAllowedOrigin(request.headers.origin, request)),
    cors: (request: Pick<IncomingMessage, 'headers'>, answer: (error: null, options: { origin: boolean }) => void) =>
      answer(null, { origin: isAllowedOrigin(request.headers.origin, request) }),
  });
  events.on('connection', welcome);
  const stopLog = onServerLog((entry) => {
    for (const socket of logAudience.keys()) socket.emit('serverLog', entry);
  });
  const sessionCheck = setInterval(dismissEndedSessions, sessionCheckMs).unref();
  return async () => {
    clearInterval(sessionCheck);
    stopLog();
    await events.close();
  };
}

/**
 * Signs the user's windows out at once, except those of the session that goes on. Where none is connected, the next
 * session check does it.
 */
export function notifySessionTakeover(
  userId: number,
  message: string,
  keptToken = '',
  reason = 'session_taken_over',
): void {
  const kept = sessionDigest(keptToken);
  for (const [socket, { digest, userId: reader }] of logAudience)
    if (reader === userId && digest !== kept) logAudience.delete(socket);
  const windows = [...(connectedClients.get(userId) ?? [])].filter((socket) => socket.data.digest !== kept);
  if (windows.length === 0) {
    console.warn('No WebSocket connection found for user', userId, ' - they will be kicked out via polling');
    return;
  }
  for (const socket of windows) {
    console.log(`📢 Sending session_invalidated to user ${userId} on socket ${socket.id}`);
    socket.emit('session_invalidated', { reason, message });
  }
}

/** Moves the progress bar of the import screen, in whichever of the user's windows it is. Never fails the import. */
export const emitImportProgress = (userId: unknown, payload: unknown): void =>
  emitProgress(userId, 'import-progress', payload);

/** Tells the user's windows how far some long work of theirs is, which never fails for that. */
export function emitProgress(userId: unknown, event: string, payload: unknown): void {
  try {
    for (const socket of connectedClients.get(Number(userId)) ?? []) socket.emit(event, payload);
  } catch (error) {
    console.warn(`${event}: socket emit failed`, (error as Error).message);
  }
}

/**
 * Lets windows load anew in which books are open that were just replaced: they hold ids of records that are gone. Without
 * a company it was all data.
 */
export function notifyDataReplaced(companyId: number | null): void {
  for (const windows of connectedClients.values())
    for (const socket of windows) socket.emit('data_replaced', { companyId });
}

/**
 * Ends the log of everybody whose session has ended or who has handed the administration on. While the database is
 * away everybody stays: that is when the log is needed.
 */
export async function dismissEndedSessions(): Promise<void> {
  if (logAudience.size === 0) return;
  try {
    const live = await findSessions([...logAudience.values()].map((session) => session.digest));
    const readers = new Set(live.filter(mayReadLog).map((session) => session.digest));
    for (const [socket, { digest }] of logAudience) if (!readers.has(digest)) logAudience.delete(socket);
  } catch (error) {
    plainConsole.error('The sessions of the log viewers could not be checked:', (error as Error).message);
  }
}

function welcome(socket: Socket): void {
  plainConsole.log('🔌 WebSocket client connected:', socket.id);
  const answer = (event: string, handle: (socket: Socket, fields: Record<string, unknown>) => Promise<void>) =>
    socket.on(event, (payload) =>
      handle(socket, fieldsOf(payload)).catch((error) => console.error(`Event ${event} failed:`, error)),
    );
  answer('identify', identify);
  answer('requestLogHistory', admitToLog);
  socket.on('disconnect', () => {
    console.log('🔌 WebSocket client disconnected:', socket.id);
    logAudience.delete(socket);
    unregister(socket);
  });
}

async function identify(socket: Socket, { userId, sessionToken }: Record<string, unknown>): Promise<void> {
  const session = await findSession(sessionToken);
  if (!session || session.userId !== Number(userId) || socket.disconnected) return;
  console.log(`👤 Client identified: userId=${session.userId}, socketId=${socket.id}`);
  unregister(socket);
  Object.assign(socket.data, { userId: session.userId, digest: session.digest, sessionToken });
  connectedClients.set(session.userId, (connectedClients.get(session.userId) ?? new Set()).add(socket));
}

function unregister(socket: Socket): void {
  const { userId } = socket.data;
  const windows = connectedClients.get(userId);
  windows?.delete(socket);
  if (windows?.size === 0) connectedClients.delete(userId);
}

/** A log viewer proves its session by itself and stays out of the registry: it is no window that gets notices. */
async function admitToLog(socket: Socket, { userId, sessionToken }: Record<string, unknown>): Promise<void> {
  const session = await findSession(sessionToken ?? socket.data.sessionToken);
  const isOwn = userId === undefined || session?.userId === Number(userId);
  if (!session || !isOwn || !mayReadLog(session) || socket.disconnected) return;
  logAudience.set(socket, session);
  socket.emit('logHistory', serverLogBuffer);
}

/** The lines speak of every company and user, which is nobody else's business. */
function mayReadLog(session: LiveSession): boolean {
  return session.isPrimaryAdmin && !isDemoMode();
}

async function findSession(token: unknown): Promise<LiveSession | undefined> {
  return typeof token === 'string' ? (await findSessions([sessionDigest(token)]))[0] : undefined;
}

async function findSessions(digests: string[]): Promise<LiveSession[]> {
  const { rows } = await query<LiveSession>(
    `SELECT session.session_token AS digest, users.id AS "userId", users.is_primary_admin AS "isPrimaryAdmin"
     FROM active_sessions session JOIN users ON users.id = session.user_id AND users.is_active
     WHERE session.session_token = ANY($1) AND session.is_active AND session.expires_at > now()`,
    [digests],
  );
  return rows;
}
