// For published use: a request that shows the loading overlay and its own errors. Screens use `request`.
import { ENV } from '../environment.ts';
import { hideLoading, showLoading } from '../loading.ts';
import { showFailure } from '../notice.ts';
import { getApiHeaders, refusalOf } from '../request.ts';

/** Resolves to the JSON of the answer. An error is shown, and thrown on so that the caller can stop. */
export async function apiCall(url: string, options: RequestInit = {}): Promise<unknown> {
  showLoading();
  try {
    const answer = await fetch(url, { ...options, headers: getApiHeaders() });
    if (!answer.ok) throw await refusalOf(answer);
    return await answer.json();
  } catch (error) {
    logApiError(url, error);
    showFailure(error);
    throw error;
  } finally {
    hideLoading();
  }
}

export function logApiError(endpoint: string, error: unknown, context: unknown = {}): void {
  console.error('API Error:', endpoint, (error as Error)?.message ?? error, context, new Date().toISOString());
  if (ENV.DEBUG) console.error('Full API error:', error);
}

/** What was typed is logged in debug mode only. */
export function logValidationError(fieldName: string, error: unknown, formData: unknown): void {
  const typed = ENV.DEBUG ? formData : '[hidden]';
  console.warn('Validation Error:', fieldName, (error as Error)?.message ?? error, typed, new Date().toISOString());
}
