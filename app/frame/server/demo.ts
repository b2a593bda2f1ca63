// What the hosted demo lets its visitors do. They are strangers, so nothing that they enter leaves this server, and the
// language model answers each of them only so often a day.
import { todayLocal } from '../common/local-dates.ts';
import { forbidden, Refusal } from './refusal.ts';
import { isDemoMode, numberSetting } from './settings.ts';

/** Asked by the one client that each outside service has, before it sends anything. */
export function refuseInDemo(feature: string): void {
  if (isDemoMode()) throw demoRefusal(feature);
}

/** The page shows `message` in its notice about the demo. */
export function demoRefusal(feature: string): Refusal {
  const message = `${feature} can't be used in the online demo, where nothing leaves the server. Your own copy has it.`;
  return forbidden(message, { demoBlocked: true, feature, message });
}

/** The one account that any number of visitors use at the same time. Nobody changes who they are. */
export function isSharedAccount(username: string): boolean {
  return isDemoMode() && username === process.env.DEMO_USERNAME;
}

/** What the page tells visitors, who sign in with the shared account when their session has ended. */
export function describeDemo(): Record<string, unknown> {
  if (!isDemoMode()) return { demoMode: false };
  const { DEMO_USERNAME: username, DEMO_PASSWORD: password, DEMO_DOWNLOAD_URL: downloadUrl } = process.env;
  return { demoMode: true, username: username || null, password: password || null, downloadUrl: downloadUrl || null };
}

type Allowance = { allowed: true; remaining: number } | { allowed: false; reason: string; remaining?: 0 };

/** As many as the assistant ever takes for one question after the first. */
const furtherSteps = 19;

/** Counts what visitors ask the language model, in the memory of this server. */
export const demoAiTracker = {
  ipCounts: new Map<string, number>(),
  stepCounts: new Map<string, number>(),
  dailyCount: 0,
  dailyDate: todayLocal(),
  MAX_PER_IP: numberSetting('DEMO_AI_MAX_PER_IP', 10),
  MAX_DAILY: numberSetting('DEMO_AI_MAX_DAILY', 5000),

  check(ip: string): Allowance {
    if (this.dailyDate !== todayLocal()) {
      this.dailyDate = todayLocal();
      this.dailyCount = 0;
      this.ipCounts.clear();
      this.stepCounts.clear();
    }
    const count = this.ipCounts.get(ip) ?? 0;
    if (this.dailyCount >= this.MAX_DAILY)
      return { allowed: false, reason: 'The demo AI has reached its daily usage limit.' };
    if (count >= this.MAX_PER_IP) {
      const reason = `You've used all ${this.MAX_PER_IP} AI messages in this demo session.`;
      return { allowed: false, reason, remaining: 0 };
    }
    return { allowed: true, remaining: this.MAX_PER_IP - count - 1 };
  },

  record(ip: string): void {
    this.ipCounts.set(ip, (this.ipCounts.get(ip) ?? 0) + 1);
    this.dailyCount += 1;
  },

  takeBack(ip: string): void {
    this.ipCounts.set(ip, Math.max(0, (this.ipCounts.get(ip) ?? 0) - 1));
    this.dailyCount = Math.max(0, this.dailyCount - 1);
  },

  /** False when the address has asked nothing to which one more step could belong. */
  takeStep(ip: string): boolean {
    const taken = this.stepCounts.get(ip) ?? 0;
    if (taken >= (this.ipCounts.get(ip) ?? 0) * furtherSteps) return false;
    this.stepCounts.set(ip, taken + 1);
    return true;
  },
};

export interface DemoQuestion {
  ip: string;
  /** The page says that this belongs to a question which was counted. */
  isFurtherStep: boolean;
  signal?: AbortSignal;
}

/** Lets a visitor ask the language model, or says why not. */
export async function askedInDemo<T>({ ip, isFurtherStep, signal }: DemoQuestion, ask: () => Promise<T>): Promise<T> {
  if (!isDemoMode() || (isFurtherStep && demoAiTracker.takeStep(ip))) return ask();
  const allowance = demoAiTracker.check(ip);
  if (!allowance.allowed) throw new Refusal(429, allowance.reason, { errorType: 'rate_limited' });
  // Before the answer is there, or any number of questions would pass at once.
  demoAiTracker.record(ip);
  try {
    return await ask();
  } catch (error) {
    // An answer that nobody waited for has cost as much as any other.
    if (!signal?.aborted) demoAiTracker.takeBack(ip);
    throw error;
  }
}
