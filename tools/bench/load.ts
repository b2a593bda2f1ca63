// Sends requests over a number of connections at once, with as little work of its own as possible: a slow caller would
// hide how fast the server is.

import { once } from 'node:events';
import { connect } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';

export interface LoadRequest {
  method: string;
  path: string;
  headers: Record<string, string>;
  body?: unknown;
}

/** How many answers a second the server gives when every connection asks again as soon as it has its answer. */
export async function measureRate(
  url: string,
  connections: number,
  seconds: number,
  nextRequest: () => LoadRequest,
): Promise<number> {
  const { hostname, port } = new URL(url);
  const startedAt = performance.now();
  const endsAt = startedAt + seconds * 1000;
  const counts = await Promise.all(
    Array.from({ length: connections }, () => keepAsking(hostname, Number(port), endsAt, nextRequest)),
  );
  const answers = counts.reduce((sum, count) => sum + count, 0);
  return answers / ((performance.now() - startedAt) / 1000);
}

async function keepAsking(host: string, port: number, endsAt: number, nextRequest: () => LoadRequest): Promise<number> {
  const socket = connect({ host, port, noDelay: true });
  await once(socket, 'connect');
  let answers = 0;
  let received = '';
  try {
    while (performance.now() < endsAt) {
      socket.write(requestText(nextRequest()));
      do received += await nextChunk(socket);
      while (!isComplete(received));
      if (!/^HTTP\/1\.1 20[01]/.test(received)) throw new Error(`The server refused: ${received}`);
      received = '';
      answers += 1;
    }
  } finally {
    socket.destroy();
  }
  return answers;
}

function requestText({ method, path, headers, body }: LoadRequest): string {
  const content = body === undefined ? '' : JSON.stringify(body);
  const lines = Object.entries(headers).map(([name, value]) => `${name}: ${value}\r\n`);
  const contentHeaders =
    content && `Content-Type: application/json\r\nContent-Length: ${Buffer.byteLength(content)}\r\n`;
  return `${method} ${path} HTTP/1.1\r\nHost: localhost\r\n${lines.join('')}${contentHeaders}\r\n${content}`;
}

function nextChunk(socket: ReturnType<typeof connect>): Promise<string> {
  return new Promise((resolve, reject) => {
    socket.once('data', (chunk: Buffer) => {
      socket.off('error', reject);
      // One character for each byte, so that the length of the text is the length of the answer.
      resolve(chunk.toString('latin1'));
    });
    socket.once('error', reject);
  });
}

function isComplete(received: string): boolean {
  const headerEnd = received.indexOf('\r\n\r\n');
  if (headerEnd < 0) return false;
  const length = /\r\ncontent-length: (\d+)/i.exec(received)?.[1];
  return received.length >= headerEnd + 4 + Number(length ?? 0);
}

/** Asks again and again until the work is done. */
export async function timesWhile(ask: () => Promise<unknown>, work: Promise<unknown>): Promise<number[]> {
  let isDone = false;
  work.finally(() => {
    isDone = true;
  });
  const times: number[] = [];
  while (!isDone) {
    const startedAt = performance.now();
    await ask();
    times.push(performance.now() - startedAt);
    await delay(20);
  }
  return times;
}
