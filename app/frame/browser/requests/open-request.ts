// Requests of people who are not signed in. They carry no session and always go to the own server.
import { whileBusy } from '../busy-button.ts';
import { originalFetch } from '../request.ts';

const noAnswer = 'Failed to connect to server. Please try again.';

/** Resolves to the answer's JSON. A refusal throws the server's sentence, else the given one. */
export async function postOpenly(
  address: string,
  body: unknown,
  { failure = noAnswer, headers = {} }: { failure?: string; headers?: Record<string, string> } = {},
): Promise<any> {
  const answer = await originalFetch(address, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...headers },
    body: JSON.stringify(body),
  }).catch((cause) => {
    throw new Error(noAnswer, { cause });
  });
  const content = await answer.json().catch((cause: unknown) => {
    throw new Error(noAnswer, { cause });
  });
  if (!answer.ok || content.success === false) throw new Error(content.error || failure);
  return content;
}

/** Runs the form's request with its button out of use and saying so. */
export async function withBusyButton(
  form: HTMLFormElement,
  busyText: string,
  work: () => Promise<void>,
): Promise<void> {
  await whileBusy((form.closest('.modal') ?? form).querySelector('[type="submit"]'), busyText, work);
}
