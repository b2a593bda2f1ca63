// Puts the server together: database, routes of all areas, pages, event socket, background work.

import type { AddressInfo } from 'node:net';
import os from 'node:os';
import { finished } from 'node:stream/promises';
import multipart from '@fastify/multipart';
import fastify, { type FastifyInstance, type FastifyReply, type FastifyRequest } from 'fastify';
import { admit } from '../access/access.ts';
import { guardOrigins } from '../access/origins.ts';
import { initJwtSecret } from '../access/token-secret.ts';
import { plainAddress } from '../addresses.ts';
import { sendFailure, sendResult } from '../answers.ts';
import type { Area } from '../area.ts';
import { actAs, actorOf } from '../audit.ts';
import { closeDatabase, query } from '../database.ts';
import { initEncryptionKey, renewEncryptionKey } from '../encryption.ts';
import { attachEvents, notifyDataReplaced } from '../events.ts';
import { captureConsole } from '../health/console-capture.ts';
import { startMemoryMonitor } from '../health/memory-monitor.ts';
import { startJobs } from '../jobs.ts';
import { configureMail } from '../mail.ts';
import { answerOwnRequests } from '../own-routes.ts';
import { duringOpening, joinPauses } from '../pause.ts';
import { removeAbandonedFolders } from '../private-folders.ts';
import { badRequest } from '../refusal.ts';
import type { Call, CallerRules, Route, SignedInCall } from '../routes.ts';
import { registeredSchema, registerSchema, runMigrations } from '../schema.ts';
import { setPlainPort } from '../secure/own-address.ts';
import { listenSecurely } from '../secure/secure-listener.ts';
import { type ReceivedForm, receiveForm } from '../uploads.ts';
import { listenToWebhooks } from '../webhooks.ts';
import { registerEditions } from './editions.ts';
import { serveStaticFiles } from './static-files.ts';

export interface RunningServer {
  url: string;
  port: number;
  close(): Promise<void>;
}

export interface ServerOptions {
  areas: readonly Area[];
  /** 0 takes any free port. */
  port: number;
  /** Absent: all addresses of this computer. */
  host?: string;
  /** Where the same is answered over HTTPS; absent: nowhere. */
  securePort?: number;
  /** The folder with the built pages; without it only the API answers. */
  pages?: string;
  /** How long nothing may arrive of a request that has begun. */
  patienceMs?: number;
}

const bodyLimit = 5 * 1024 * 1024;
/** Of one upload. */
const formLimits = { fileSize: 100 * 1024 * 1024, files: 20, fields: 200 };

/** Brings the database up to date and listens. Rejects when either fails; nothing is left open then. */
export async function startServer(options: ServerOptions): Promise<RunningServer> {
  const release = new AsyncDisposableStack();
  try {
    const port = await start(options, release);
    return { url: `http://localhost:${port}`, port, close: () => release.disposeAsync() };
  } catch (error) {
    await release.disposeAsync();
    throw error;
  }
}

/** The routes without anybody outside who reaches them, for tools that work while no server runs. Answers how that ends. */
export async function openRoutes(areas: readonly Area[]): Promise<() => Promise<void>> {
  const release = new AsyncDisposableStack();
  try {
    await prepare({ areas }, release);
    return () => release.disposeAsync();
  } catch (error) {
    await release.disposeAsync();
    throw error;
  }
}

/** Answers the port. What it opens is closed in reverse order: the database last. */
async function start(options: ServerOptions, release: AsyncDisposableStack): Promise<number> {
  const { areas, port, host = everyAddress(), securePort } = options;
  release.defer(captureConsole());
  const app = await prepare(options, release);
  release.defer(attachEvents(app.server));
  await app.listen({ port, host });
  const { port: openPort } = app.server.address() as AddressInfo;
  setPlainPort(openPort);
  if (securePort !== undefined) release.defer(await listenSecurely(app.server, securePort, host));
  for (const { accompany } of areas) if (accompany) release.defer(accompany(openPort));
  release.defer(startMemoryMonitor());
  release.defer(startJobs(areas.flatMap((area) => area.jobs ?? [])));
  return openPort;
}

/** Systems on which IPv6 is switched off refuse its address, though it means the older ones as well. */
function everyAddress(): string {
  const addresses = Object.values(os.networkInterfaces()).flat();
  return addresses.some((address) => address?.family === 'IPv6') ? '::' : '0.0.0.0';
}

/** Brings the database up to date and puts the routes of all areas on it. */
async function prepare(
  { areas, pages, patienceMs = 60_000 }: Pick<ServerOptions, 'areas' | 'pages' | 'patienceMs'>,
  release: AsyncDisposableStack,
): Promise<FastifyInstance> {
  await removeAbandonedFolders();
  release.defer(closeDatabase);
  registerSchema(areas.flatMap((area) => area.schema ?? []));
  registerEditions(areas.flatMap((area) => area.edition ?? []));
  release.defer(await joinPauses(renewAfterRestore));
  await runMigrations(registeredSchema());
  await initJwtSecret(query);
  await initEncryptionKey(query);
  configureMail();
  for (const area of areas) area.connect?.();
  for (const { webhooks } of areas) if (webhooks) release.defer(listenToWebhooks(webhooks));
  const app = await createApp(areas, patienceMs, pages);
  release.defer(() => app.close());
  release.defer(answerOwnRequests(app));
  return app;
}

/** The data may come from an older version, and from another installation with its own key. */
async function renewAfterRestore(): Promise<void> {
  await runMigrations(registeredSchema());
  await renewEncryptionKey(query);
  notifyDataReplaced(null);
}

async function createApp(areas: readonly Area[], patienceMs: number, pages?: string): Promise<FastifyInstance> {
  const app = fastify({
    bodyLimit,
    forceCloseConnections: true,
    routerOptions: { ignoreTrailingSlash: true },
    // Addresses that can't even be decoded.
    frameworkErrors: (error, _request, reply) => void sendFailure(reply, error),
    trustProxy: process.env.TRUSTED_PROXIES || false,
    connectionTimeout: patienceMs,
    http: { headersTimeout: patienceMs },
  });
  dropStalledRequests(app);
  readJson(app);
  writeJson(app);
  app.setErrorHandler((error, _request, reply) => sendFailure(reply, error));
  app.setNotFoundHandler((_request, reply) => reply.status(404).send({ error: 'There is nothing at this address.' }));
  const routes = areas.flatMap((area) => area.routes ?? []);
  await guardOrigins(app, new Set(routes.filter((route) => route.anyOrigin).map((route) => route.path)));
  await app.register(multipart, { limits: formLimits });
  if (pages) await serveStaticFiles(app, pages);
  const rules = areas.flatMap((area) => area.callers ?? []);
  for (const route of routes) addRoute(app, route, rules);
  return app;
}

function addRoute(app: FastifyInstance, route: Route, rules: readonly CallerRules[]): void {
  const takesFiles = route.access === 'upload' || ('takesFiles' in route && route.takesFiles);
  const respond = takesFiles ? answerUpload : answer;
  const admitted: Admit = (call) => admit(route, call, rules);
  app.route({
    method: route.method,
    url: route.path,
    bodyLimit: route.bodyLimit,
    onRequest: route.bodyLimit ? (request, reply) => refuseLarge(route, admitted, request, reply) : undefined,
    handler: (request, reply) => duringOpening(() => respond(route, admitted, request, reply)),
  });
}

/** A few bodies of the size that some routes take fill the memory, so those of strangers aren't read. Files come in parts. */
async function refuseLarge(route: Route, admit: Admit, request: FastifyRequest, reply: FastifyReply): Promise<void> {
  const { 'content-length': length = Number.POSITIVE_INFINITY, 'content-type': type = '' } = request.headers;
  if (Number(length) <= bodyLimit || type.startsWith('multipart/')) return;
  try {
    await duringOpening(() => admit(callOf(request, reply)));
  } catch (error) {
    // Whoever is still sending would take an early answer for a broken connection.
    await finished(request.raw.resume()).catch(() => {});
    await sendFailure(reply, error, route.failure);
  }
}

type Admit = (call: Call) => Promise<Call>;

async function answer(route: Route, admit: Admit, request: FastifyRequest, reply: FastifyReply): Promise<FastifyReply> {
  try {
    const call = await admit(callOf(request, reply));
    return sendResult(reply, await handle(route, call));
  } catch (error) {
    return sendFailure(reply, error, route.failure);
  }
}

/** Nothing of strangers is written to disk, and the files go whatever the answer is. */
async function answerUpload(
  route: Route,
  admit: Admit,
  request: FastifyRequest,
  reply: FastifyReply,
): Promise<FastifyReply> {
  let form: ReceivedForm<Call> | undefined;
  try {
    const call = callOf(request, reply);
    form = await receiveForm(
      request,
      (token) => {
        if (token) call.headers.authorization ??= `Bearer ${token}`;
        return admit(call);
      },
      route,
    );
    const body = request.isMultipart() ? form.fields : (request.body ?? {});
    const upload = Object.assign(form.sender, { body, files: form.files });
    return sendResult(reply, await handle(route, upload));
  } catch (error) {
    return sendFailure(reply, error, route.failure);
  } finally {
    await form?.discard();
  }
}

/** What is done for somebody signed in is done in their name. */
function handle(route: Route, call: Call): unknown {
  const work = () => route.handle(call as never);
  return 'user' in call ? actAs(actorOf(call as SignedInCall), work) : work();
}

function callOf(request: FastifyRequest, reply: FastifyReply): Call {
  return {
    method: request.method,
    path: request.url.split('?', 1)[0] ?? '/',
    params: request.params as Record<string, string>,
    query: lastValues(request.query as Record<string, string | string[]>),
    body: request.body ?? {},
    headers: request.headers as Record<string, string | undefined>,
    ip: plainAddress(request.ip),
    reply,
    raw: request,
  };
}

/** A parameter that is sent twice counts as its last value, so that no handler meets a list by surprise. */
function lastValues(query: Record<string, string | string[]>): Record<string, string | undefined> {
  return Object.fromEntries(
    Object.entries(query).map(([name, value]) => [name, Array.isArray(value) ? value.at(-1) : value]),
  );
}

/** Those that have stopped on their way. An upload may take as long as it moves, and an answer as long as it needs. */
function dropStalledRequests(app: FastifyInstance): void {
  app.addHook('onRequest', async (request, reply) => {
    // Of a request, this event says that it has not arrived whole.
    request.raw.on('timeout', () => request.raw.destroy());
    reply.raw.on('timeout', () => {});
  });
}

const largeAnswer = 2 ** 16;

/** Large answers leave as bytes: a text would be measured, joined to its headers and turned into bytes one after the other. */
function writeJson(app: FastifyInstance): void {
  app.setReplySerializer((answer) => {
    const text = JSON.stringify(answer);
    // Fastify sends either, though its types know texts alone.
    return text.length > largeAnswer ? (Buffer.from(text) as unknown as string) : text;
  });
}

/** Pages announce JSON with every request, also where they send nothing. */
function readJson(app: FastifyInstance): void {
  const parse = app.getDefaultJsonParser('error', 'error');
  app.addContentTypeParser('application/json', { parseAs: 'string' }, (request, body, done) => {
    if (body === '') done(null, {});
    else
      parse(request, body as string, (error, value) => {
        if (!error && isDeeperThan(mostLevels, value)) done(badRequest('The request could not be read.'));
        else done(error, value);
      });
  });
}

/** Nothing that people enter has more lists within lists, and neither this program nor the database can take any number. */
const mostLevels = 50;

function isDeeperThan(levels: number, value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false;
  return levels === 0 || Object.values(value).some((part) => isDeeperThan(levels - 1, part));
}
