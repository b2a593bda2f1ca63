// What many forms and reports ask for at each opening, though it hardly ever changes: a form that has to wait for nothing is
// there at once.
import { freshMs } from './lists.ts';
import { request } from './request.ts';
import { onCompanyChanged } from './state.ts';

export class KeptAnswer<Answer> {
  private readonly path: string;
  private kept: Promise<Answer> | null = null;
  private readAt = 0;

  constructor(path: string) {
    this.path = path;
    onCompanyChanged(() => this.forget());
  }

  /** The answer of the last minute, or a new one. */
  read(): Promise<Answer> {
    return this.kept && Date.now() - this.readAt < freshMs ? this.kept : this.readAnew();
  }

  readAnew(): Promise<Answer> {
    const reading = request<Answer>('GET', this.path);
    this.kept = reading;
    this.readAt = Date.now();
    reading.catch(() => {
      if (this.kept === reading) this.forget();
    });
    return reading;
  }

  /** To be called by whoever changes what it tells. */
  forget(): void {
    this.kept = null;
  }
}
