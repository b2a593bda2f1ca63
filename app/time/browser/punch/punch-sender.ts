// Sends punches. When an answer is lost nobody knows whether the punch counts, and a second try would be refused: then what
// the server has is read, and who wanted to clock in and is clocked in has done so.
import { RequestError } from '../../../frame/browser/request.ts';
import type { OpenPunch } from '../../common/time-clock.ts';

export type PunchKind = 'in' | 'out';

/** For one person's punch, with all its tries. */
export class PunchSender {
  private readonly readOpenPunch: () => Promise<OpenPunch | null>;
  private isUnsure = false;

  constructor(readOpenPunch: () => Promise<OpenPunch | null>) {
    this.readOpenPunch = readOpenPunch;
  }

  /** Resolves once the punch is on the server, and throws why it isn't. */
  async send(kind: PunchKind, post: () => Promise<unknown>): Promise<void> {
    try {
      await post();
    } catch (error) {
      const isAnswered = error instanceof RequestError;
      if (isAnswered && !(this.isUnsure && error.status === 409)) throw error;
      this.isUnsure = true;
      if (!(await this.isDone(kind))) throw new Error('Your punch did not arrive. Please try again.', { cause: error });
    }
  }

  private async isDone(kind: PunchKind): Promise<boolean> {
    try {
      return ((await this.readOpenPunch()) !== null) === (kind === 'in');
    } catch (cause) {
      throw new Error("The server doesn't answer. Please try again in a moment.", { cause });
    }
  }
}
