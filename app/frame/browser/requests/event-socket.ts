// The page's connection for events that the server sends by itself, such as the end of a session that was taken
// over elsewhere.
import type { Socket } from 'socket.io-client';
import { hideServiceOfflineBanner, showServiceOfflineBanner } from '../health/service-notices.ts';
import { showNotice } from '../notice.ts';
import { state } from '../state.ts';
import { readStored } from '../storage.ts';

const failuresUntilBanner = 3;

let socket: Socket | null = null;
/** By this window, which hears from the answer to its own request how that went. */
let isReplacing = false;
let isDataReplaced = false;

/** The connection, or null before it is made and after the session has ended. */
export function eventSocket(): Socket | null {
  return socket;
}

export function isConnected(): boolean {
  return socket?.connected ?? false;
}

/**
 * For work that replaces the books of a company, or without one those of all. Where they are open in this page, it stays
 * until it has told how that went, and its caller loads it anew then.
 */
export async function whileReplacingData<Answer>(
  companyId: number | null,
  work: () => Promise<Answer>,
): Promise<Answer> {
  isReplacing = true;
  isDataReplaced = false;
  try {
    const answer = await work();
    isReplacing = isOpen(companyId);
    return answer;
  } catch (error) {
    isReplacing = false;
    // Only the answer was lost.
    if (isDataReplaced) loadAnew();
    throw error;
  }
}

const isOpen = (companyId: number | null | undefined) => !companyId || companyId === state.companyId;

/** Connects as the signed-in user; `onTakenOver` hears when the server ends this session. */
export async function connectEvents(onTakenOver: (message?: string) => unknown): Promise<void> {
  const token = readStored('token');
  const userId = state.user?.id;
  if (!token || !userId) return;
  if (sessionStorage.getItem(replacedKey)) tellReplacement();
  sessionStorage.removeItem(replacedKey);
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
  connection.on('session_invalidated', (event?: { message?: string }) => {
    const present = readStored('token');
    // A window that slept hears of it late: its user may have signed in again in another one, which shares the session.
    if (present && present !== token) void connectEvents(onTakenOver);
    else onTakenOver(event?.message);
  });
  connection.on('data_replaced', (event?: { companyId?: number | null }) => followReplacement(event?.companyId));
}

/** What the page holds are ids of records that are gone. */
function followReplacement(companyId: number | null | undefined): void {
  if (!isOpen(companyId)) return;
  if (isReplacing) isDataReplaced = true;
  else loadAnew();
}

const replacedKey = 'booksReplaced';

/** Somebody may be in the middle of an entry here. The browser lets them stay then, to write down what they have typed. */
function loadAnew(): void {
  sessionStorage.setItem(replacedKey, 'true');
  tellReplacement();
  location.reload();
}

/** Stays for those who come back to their desk. */
function tellReplacement(): void {
  const sentence = 'These books were just replaced by a backup or a file. Look whether your latest entries are there.';
  showNotice(sentence, 'warning', null, 10 * 60_000);
}

export function disconnectEvents(): void {
  socket?.removeAllListeners();
  socket?.disconnect();
  socket = null;
}
