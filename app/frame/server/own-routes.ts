// Requests that this program sends to its own routes without a way through the network: whoever fills books as people do
// at the pages passes the same checks.
import type { FastifyInstance } from 'fastify';

export interface OwnRequest {
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  path: string;
  headers?: Record<string, string>;
  body?: object;
}

export interface OwnAnswer {
  status: number;
  /** The parsed JSON, or the text of anything else. */
  body: any;
}

let server: FastifyInstance | undefined;

/** Called with the server that has all routes. Answers how that ends. */
export function answerOwnRequests(app: FastifyInstance): () => void {
  server = app;
  return () => {
    server = undefined;
  };
}

export async function askOwnRoutes({ method, path, headers = {}, body }: OwnRequest): Promise<OwnAnswer> {
  if (!server) throw new Error('The server has ended');
  // Only the form itself knows what stands between its parts.
  const form = body instanceof FormData ? new Response(body) : null;
  const answer = await server.inject({
    method,
    url: path,
    headers: form ? { ...headers, 'content-type': form.headers.get('content-type')! } : headers,
    payload: form ? Buffer.from(await form.arrayBuffer()) : body,
  });
  const isJson = String(answer.headers['content-type']).includes('json') && answer.payload !== '';
  return { status: answer.statusCode, body: isJson ? answer.json() : answer.payload };
}
