// Posts to addresses that users have typed. Every manager of a company can name one and read what it answers, so the
// server must not open its own network to them: an address there is refused after its name was resolved, and wherever
// an answer redirects to, nobody follows.
import { lookup } from 'node:dns';
import http, { type IncomingMessage } from 'node:http';
import https from 'node:https';
import type { LookupFunction } from 'node:net';
import { isOwnNetwork } from '../../../frame/server/addresses.ts';
import { refuseInDemo } from '../../../frame/server/demo.ts';

export interface OutsideAnswer {
  status: number;
  /** What the answer begins with. */
  text: string;
}

const keptCharacters = 1000;

/** Rejects when no answer came, with the reason in words. */
export function postOutside(
  address: string,
  body: string,
  headers: Record<string, string>,
  timeoutMs: number,
): Promise<OutsideAnswer> {
  refuseInDemo('A webhook');
  const url = new URL(address);
  // A number needs no look-up, so it is checked here.
  refuseOwnNetwork(url.hostname.replace(/^\[|\]$/g, ''));
  const { request } = url.protocol === 'http:' ? http : https;
  return new Promise((resolve, reject) => {
    request(url, {
      method: 'POST',
      headers: { ...headers, 'Content-Length': Buffer.byteLength(body) },
      // A connection of its own: one that was kept may have been opened by somebody who may go anywhere.
      agent: false,
      lookup: lookUpOutside,
      signal: AbortSignal.timeout(timeoutMs),
    })
      .on('response', async (answer) => resolve({ status: answer.statusCode!, text: await readBeginning(answer) }))
      .on('error', (error) => reject(new Error(reasonOf(error, timeoutMs))))
      .end(body);
  });
}

const lookUpOutside: LookupFunction = (name, options, done) => {
  lookup(name, { ...options, all: true }, (error, addresses) => {
    if (error) return done(error, []);
    try {
      for (const { address } of addresses) refuseOwnNetwork(address);
    } catch (refusal) {
      return done(refusal as Error, []);
    }
    if (options.all) done(null, addresses);
    else done(null, addresses[0]!.address, addresses[0]!.family);
  });
};

function refuseOwnNetwork(address: string): void {
  if (isOwnNetwork(address) && process.env.WEBHOOKS_TO_OWN_NETWORK !== 'true')
    throw new Error('This address belongs to the own network of the server, which webhooks cannot reach');
}

/** The status has arrived by now: an answer that breaks off still counts. */
async function readBeginning(answer: IncomingMessage): Promise<string> {
  let text = '';
  try {
    for await (const part of answer.setEncoding('utf8')) {
      text += part;
      if (text.length >= keptCharacters) break;
    }
  } catch {}
  return text.slice(0, keptCharacters);
}

function reasonOf(error: Error & { code?: string }, timeoutMs: number): string {
  if (error.name === 'AbortError') return `No answer within ${timeoutMs / 1000} seconds`;
  return error.message || error.code || 'The address could not be reached';
}
