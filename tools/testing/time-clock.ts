// People at a time clock, for tests.
import type { Answer, CompanySession } from './session.ts';

/** The smallest thing that counts as a photo. */
export const photo = `data:image/jpeg;base64,${Buffer.from([0xff, 0xd8, 0xff, 0xe0, 0, 0]).toString('base64')}`;
export const position = { latitude: 0, longitude: -73.98, accuracy_meters: 12 };

export async function hire(books: CompanySession, first_name: string, record: object = {}): Promise<number> {
  return (await books.post('/api/employees', { first_name, last_name: 'Berg', ...record })).body.id;
}

/** Calls as a device on which nobody is signed in. */
export async function callFrom(
  url: string,
  headers: Record<string, string>,
  method: string,
  path: string,
  body?: object,
): Promise<Answer> {
  const answer = await fetch(url + path, {
    method,
    headers: { ...headers, 'Content-Type': 'application/json' },
    body: body && JSON.stringify(body),
  });
  const text = await answer.text();
  return { status: answer.status, body: text.startsWith('{') ? JSON.parse(text) : text, headers: answer.headers };
}
