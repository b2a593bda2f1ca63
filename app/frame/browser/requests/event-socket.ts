// The page's connection for events that the server sends by itself, such as the end of a session that was taken
// over elsewhere.
import type { Socket } from 'socket.io-client';
import { hideServiceOfflineBanner, showServiceOfflineBanner } from '../health/service-notices.ts';
import { state } from '../state.ts';
import { readStored } from '../storage.ts';

const failuresUntilBanner = 3;

let socket: Socket | null = null;
/** Started by this window, which hears of their end from the answer to its own request. */
let ownReplacements = 0;
let isDataReplaced = false;

/** The user's other windows. The server tells nobody of a replacement who has asked for it, in whichever window. */
const otherWindows = new BroadcastChannel('data-replaced');
otherWindows.onmessage = ({ data }) => followReplacement(data.companyId);

/** The connection, or null before it is made and after the session has ended. */
export function eventSocket(): Socket | null {
  return socket;
}

export function isConnected(): boolean {
  return socket?.connected ?? false;
}

/**
 * For work that replaces the books of a company, or without one those of all: the page stays until it has told how that
 * went.
 */
export async function whileReplacingData<Answer>(
  companyId: number | null,
  work: () => Promise<Answer>,
): Promise<Answer> {
  ownReplacements += 1;
  isDataReplaced = false;
  try {
    const answer = await work();
    otherWindows.postMessage({ companyId });
    return answer;
  } catch (error) {
    // Only the answer was lost.
    if (isDataReplaced) location.reload();
    throw error;
  } finally {
    ownReplacements -= 1;
  }
}

/** Connects as the signed-in user; `onTakenOver` hears when the server ends this session. */
export async function connectEvents(onTakenOver: (message?: string) => unknown): Promise<void> {
  const token = readStored('token');
  const userId = state.user?.id;
  if (!token || !userId) return;
  disconnectEvents();
  const { io } = await import('socket.io-client');
  // The session may have ended while the client was loading.
  if (readStored('token') !== token) return;
  const connection = io();
  socket = connection;
  let failures = 0;
  connection.on('connect', () => {
    failures = 0;
    hideServiceOfflineBanner();
    connection.emit('identify', { userId, sessionToken: token });
  });
  // One failure while reconnecting is normal.
  connection.on('connect_error', () => {
    failures += 1;
    if (failures === failuresUntilBanner) showServiceOfflineBanner();
  });
  connection.on('session_invalidated', (event?: { message?: string }) => onTakenOver(event?.message));
  connection.on('data_replaced', (event?: { companyId?: number | null }) => followReplacement(event?.companyId));
}

/** What the page holds are ids of records that are gone. */
function followReplacement(companyId: number | null | undefined): void {
  if (companyId && companyId !== state.companyId) return;
  if (ownReplacements > 0) isDataReplaced = true;
  else location.reload();
}

export function disconnectEvents(): void {
  socket?.removeAllListeners();
  socket?.disconnect();
  socket = null;
}
