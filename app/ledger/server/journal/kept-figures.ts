// Figures over a whole journal, such as how many lines a list has. Adding up half a million of them takes longer than reading
// a page, so each figure is kept until the journal changes.
import type { Runner } from '../../../frame/server/database.ts';

export class KeptFigures<Figure> {
  private readonly kept = new Map<string, { state: string; figure: Figure }>();
  private readonly most: number;

  /** Beyond `most`, the figure goes that was worked out longest ago. */
  constructor(most: number) {
    this.most = most;
  }

  /** `named` tells it from others. It must not depend on anything that changes without the company's data version. */
  async read(client: Runner, companyId: number, named: unknown, workOut: () => Promise<Figure>): Promise<Figure> {
    const key = JSON.stringify([companyId, named]);
    // Whoever writes the company's row leaves another xmin there; a data version may come back with an old backup.
    const { rows } = await client.query<{ state: string }>('SELECT xmin::text AS state FROM companies WHERE id = $1', [
      companyId,
    ]);
    const { state } = rows[0]!;
    const known = this.kept.get(key);
    if (known?.state === state) return known.figure;
    const figure = await workOut();
    this.kept.delete(key);
    this.kept.set(key, { state, figure });
    if (this.kept.size > this.most) this.kept.delete(this.kept.keys().next().value!);
    return figure;
  }
}

/** How many entries or lines lists have. */
export const keptCounts = new KeptFigures<number>(1000);
