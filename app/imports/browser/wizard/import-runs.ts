// Requests of the wizard. Long imports go on without the page: when their answer is lost, the run itself is asked.
import { RequestError, request } from '../../../frame/browser/request.ts';
import { changeJournal } from '../../../ledger/browser/journal/closed-year.ts';
import type { ImportBatch, RunOutcome } from '../../common/migration-answers.ts';

const askAgainMs = 2000;

/** Sends a file with what the server has to know about it. */
export function sendFile<Answer>(path: string, file: File, fields: Record<string, string>): Promise<Answer> {
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) form.append(name, value);
  form.append('file', file);
  return request<Answer>('POST', path, form);
}

/** Null when the user would rather leave a closed year as it is. */
export async function runImport<Outcome extends { success: true }>(
  path: string,
  body: unknown,
): Promise<Outcome | null> {
  const former = await newestBatch();
  try {
    return await changeJournal<Outcome>('create', 'POST', path, body);
  } catch (error) {
    if (!isAnswerLost(error)) throw error;
    const batch = await newestBatch();
    // Every run leaves its batch before it writes anything.
    if (batch === undefined || batch === former)
      throw new Error('The connection broke before the import began. Nothing was imported: please try again.');
    return outcomeOf<Outcome>(batch);
  }
}

/** Accountants who work from afar get no answer that takes longer than their connection waits. */
function isAnswerLost(error: unknown): boolean {
  return error instanceof RequestError ? [408, 502, 504].includes(error.status) : error instanceof TypeError;
}

async function newestBatch(): Promise<number | undefined> {
  const { history } = await request<{ history: ImportBatch[] }>('GET', '/api/qb-import/history');
  return history.length > 0 ? Math.max(...history.map(({ id }) => id)) : undefined;
}

async function outcomeOf<Outcome extends { success: true }>(batch: number): Promise<Outcome> {
  const path = `/api/qb-import/batches/${batch}/outcome`;
  for (;;) {
    const outcome = await request<RunOutcome<Outcome | { success: false; message: string }>>('GET', path);
    if (!outcome.running) {
      if (!outcome.success) throw new Error(outcome.message);
      return outcome;
    }
    await new Promise((resolve) => setTimeout(resolve, askAgainMs));
  }
}
