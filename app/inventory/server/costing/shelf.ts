// One product at one location: the layers in which goods came in, and what left them at which cost. Values are whole
// cents, so that the asset account always holds what the open layers are worth, less what was sold before it came in.
// Nothing here knows of the database.
import { shareCents } from '../../../frame/common/money.ts';
import type { CostingMethod } from '../../common/products.ts';
import type { DocumentMark } from './stock-document.ts';

/** A change of stock. Quantities are ten-thousandths, above 0 into the location. */
export interface Movement extends DocumentMark {
  id: number;
  productId: number;
  locationId: number;
  quantity: number;
  /** What goods that came in were worth then. */
  cents: number;
  /** Carries what the goods cost; none where the document's own entry does. */
  costAccountId: number | null;
}

/** Goods that came in together. */
export interface Layer {
  id: number;
  movementId: number;
  date: string;
  /** What is left of them, and what that is worth. */
  quantity: number;
  cents: number;
  assetAccountId: number;
}

/** Goods of an outgoing movement that came from one layer. */
export interface LayerUse {
  /** None until it is stored. */
  id: number | null;
  movement: Movement;
  /** None for goods that were not there: the next ones that come in cover them. */
  layer: Layer | null;
  quantity: number;
  cents: number;
  assetAccountId: number;
}

/** Goods that left some time ago cost more than was known then, or less when `cents` is below 0. */
export interface CostCorrection {
  movement: Movement;
  assetAccountId: number;
  cents: number;
}

export class Shelf {
  readonly changedLayers = new Set<Layer>();
  /** Those without a quantity are to be forgotten. */
  readonly changedUses = new Set<LayerUse>();
  readonly corrections: CostCorrection[] = [];
  /** What removed goods had cost beyond what the rest of the shelf is worth. */
  unborneCents = 0;
  /** By asset account: value that averages have moved there from layers on other accounts, or away below 0. */
  readonly revalued = new Map<number, number>();
  private readonly method: CostingMethod;
  private layers: Layer[];
  private readonly uses: LayerUse[];

  /** Takes the open layers, all uses without a layer, and whatever movements that are to be undone have to do with. */
  constructor(method: CostingMethod, layers: readonly Layer[], uses: readonly LayerUse[]) {
    this.method = method;
    this.layers = layers.toSorted((a, b) => (a.date === b.date ? a.id - b.id : a.date < b.date ? -1 : 1));
    this.uses = [...uses];
  }

  /** What is on hand and what it is worth. Both are below 0 when more was sold than came in. */
  total(): { quantity: number; cents: number } {
    const [here, missing] = [sumUp(this.layers), sumUp(this.shortUses())];
    return { quantity: here.quantity - missing.quantity, cents: here.cents - missing.cents };
  }

  /** Goods come in. Whatever was sold before them is covered first. */
  add(layer: Layer): void {
    this.layers.push(layer);
    this.coverShortUses();
  }

  /**
   * Goods leave by the costing method. `estimate` tells the likely cost of those that are not there, which are answered.
   */
  take(movement: Movement, assetAccountId: number, estimate: (missing: number) => number): number {
    let missing = -movement.quantity;
    for (let layer = this.nextLayer(); layer && missing > 0; layer = this.nextLayer()) {
      const quantity = Math.min(missing, layer.quantity);
      this.addUse({ movement, layer, quantity, ...this.draw(layer, quantity) });
      missing -= quantity;
    }
    if (missing > 0)
      this.addUse({ movement, layer: null, quantity: missing, cents: estimate(missing), assetAccountId });
    return missing;
  }

  /** Whether some of the goods that came in with the movement are gone. */
  isTouched(movement: Movement): boolean {
    return this.uses.some((use) => use.layer?.movementId === movement.id);
  }

  /** The movement never happened: its goods return to their layers at what they had cost, or leave the shelf. */
  undo(movement: Movement): void {
    for (const use of this.uses) {
      if (use.movement !== movement) continue;
      if (use.layer) {
        use.layer.quantity += use.quantity;
        use.layer.cents += use.cents;
        this.changedLayers.add(use.layer);
      }
      this.changeUse(use, { quantity: 0, cents: 0 });
    }
    const opened = this.layers.find((layer) => layer.movementId === movement.id);
    if (opened) this.remove(opened, movement.cents);
    this.coverShortUses();
  }

  /** What is gone of the layer was sold short then, at the cost that is in the books already. */
  private remove(layer: Layer, bookedCents: number): void {
    const uses = this.uses.filter((use) => use.layer === layer && use.quantity > 0);
    for (const use of uses) this.changeUse(use, { layer: null });
    this.layers = this.layers.filter((each) => each !== layer);
    // Averages move value from dear layers to cheap ones, which now has to come back.
    const movedCents = bookedCents - layer.cents - sumUp(uses).cents;
    const { quantity, cents: worth } = sumUp(this.layers);
    const borneCents = quantity === 0 ? 0 : Math.min(movedCents, worth);
    if (borneCents !== 0) this.spread(worth - borneCents);
    this.unborneCents += movedCents - borneCents;
    this.revalue(layer.assetAccountId, movedCents);
  }

  private nextLayer(): Layer | undefined {
    if (this.method === 'AVERAGE') this.spread(sumUp(this.layers).cents);
    const isOpen = (layer: Layer) => layer.quantity > 0;
    return this.method === 'LIFO' ? this.layers.findLast(isOpen) : this.layers.find(isOpen);
  }

  /** Takes goods out of a layer and answers what they cost. */
  private draw(layer: Layer, quantity: number): { cents: number; assetAccountId: number } {
    const cents = shareCents(layer.cents, quantity, layer.quantity);
    layer.quantity -= quantity;
    layer.cents -= cents;
    this.changedLayers.add(layer);
    return { cents, assetAccountId: layer.assetAccountId };
  }

  /** Divides this value among the open layers, so that each unit is worth the same. */
  private spread(cents: number): void {
    const whole = sumUp(this.layers).quantity;
    const given = { quantity: 0, cents: 0 };
    for (const layer of this.layers) {
      if (layer.quantity === 0) continue;
      given.quantity += layer.quantity;
      const share = shareCents(cents, given.quantity, whole) - given.cents;
      given.cents += share;
      if (layer.cents === share) continue;
      this.revalue(layer.assetAccountId, share - layer.cents);
      this.changedLayers.add(Object.assign(layer, { cents: share }));
    }
  }

  private revalue(assetAccountId: number, cents: number): void {
    this.revalued.set(assetAccountId, (this.revalued.get(assetAccountId) ?? 0) + cents);
  }

  private shortUses(): LayerUse[] {
    return this.uses.filter((use) => use.layer === null && use.quantity > 0);
  }

  private coverShortUses(): void {
    for (const use of this.shortUses()) {
      for (let layer = this.nextLayer(); layer && use.quantity > 0; layer = this.nextLayer()) this.cover(use, layer);
    }
  }

  private cover(use: LayerUse, layer: Layer): void {
    const { movement, assetAccountId } = use;
    const quantity = Math.min(use.quantity, layer.quantity);
    const estimatedCents = shareCents(use.cents, quantity, use.quantity);
    const drawn = this.draw(layer, quantity);
    this.addUse({ movement, layer, quantity, ...drawn });
    this.changeUse(use, { quantity: use.quantity - quantity, cents: use.cents - estimatedCents });
    this.corrections.push({ movement, assetAccountId, cents: -estimatedCents }, { movement, ...drawn });
  }

  private addUse(use: Omit<LayerUse, 'id'>): void {
    const added = { id: null, ...use };
    this.uses.push(added);
    this.changedUses.add(added);
  }

  private changeUse(use: LayerUse, change: Partial<LayerUse>): void {
    this.changedUses.add(Object.assign(use, change));
  }
}

function sumUp(parts: readonly { quantity: number; cents: number }[]): { quantity: number; cents: number } {
  const sum = { quantity: 0, cents: 0 };
  for (const part of parts) {
    sum.quantity += part.quantity;
    sum.cents += part.cents;
  }
  return sum;
}
