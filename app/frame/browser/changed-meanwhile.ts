// What happens to a record that somebody else has changed since its form read it: the user decides whose content stays.
import { confirmDialog } from './dialogs.ts';
import { RequestError } from './request.ts';

/**
 * Sends a body whose `updated_at` is the one that the form read. Null when the user would rather keep what has been saved
 * meanwhile.
 */
export async function sendUnlessChanged<Body extends { updated_at?: string | null }, Answer>(
  body: Body,
  send: (body: Body) => Promise<Answer>,
  ask: typeof confirmDialog = confirmDialog,
): Promise<Answer | null> {
  try {
    return await send(body);
  } catch (error) {
    if (!(error instanceof RequestError && error.body?.changedMeanwhile)) throw error;
    const replaces = await ask({
      title: 'Changed by somebody else',
      message: `${error.message} Saving puts what stands in your form in its place.`,
      confirmText: 'Save mine',
      danger: true,
      unasked: true,
    });
    return replaces ? sendUnlessChanged({ ...body, updated_at: undefined }, send, ask) : null;
  }
}
