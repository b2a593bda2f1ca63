// What was said since the page has loaded. It belongs to one company and one user, and is stored nowhere.
import type { ConversationEntry } from '../agent/agent-loop.ts';

export const aiConversationHistory: ConversationEntry[] = [];

export const forgetConversation = (): void => void aiConversationHistory.splice(0);

/** What the user has asked before the latest answer. */
export const lastRequest = (): string => aiConversationHistory.at(-2)?.content ?? '';
