// The lines in the form of a group or an assembly that say what it consists of.
import { type Content, html, nothing } from '../../../frame/browser/draw.ts';
import { field } from '../../../frame/browser/form.ts';
import { figureOf, figureText } from '../../../frame/browser/inputs/figure-field.ts';
import { askFor } from '../../../frame/browser/latest.ts';
import { type Line, LineTable, lineSheet } from '../../../frame/browser/line-table.ts';
import type { Item } from '../../../frame/browser/lists.ts';
import { showFailure } from '../../../frame/browser/notice.ts';
import { chooseStored, itemPicker } from '../../../frame/browser/picker.ts';
import { request } from '../../../frame/browser/request.ts';

/**
 * All that differs between groups and assemblies, so that the sheet and the lines need no cases of
 * their own.
 */
interface ComponentKind {
  /** Of the body of the table. */
  id: string;
  /** The last part of the address that answers the lines. */
  path: 'group-components' | 'assembly-components';
  /**
   * The names under which the server knows the two values. They are used to read a stored line and
   * again to write it back, so both directions have to share them.
   */
  columns: { product: string; quantity: string };
  classes: { product: string; quantity: string };
  quantityTitle: string;
  hasYield: boolean;
  /**
   * Decides which items the picker shows for this kind.
   */
  offers(item: Item): boolean;
  /** Stands behind the name of items that consist of others themselves. */
  mark: { type: string; text: string };
}

/**
 * `satisfies` checks the entries without widening the type, so `ComposedType` is exactly the two
 * keys and a third kind would join it by being added here.
 */
const kinds = {
  group: {
    id: 'productGroupComponentsList',
    path: 'group-components',
    columns: { product: 'member_product_id', quantity: 'default_quantity' },
    classes: { product: 'gc-member-select', quantity: 'gc-qty' },
    quantityTitle: 'Default qty',
    hasYield: false,
    // A group may hold nearly everything, other groups included, but no lines that only calculate.
    offers: ({ product_type: type }) => type !== 'subtotal' && type !== 'discount',
    mark: { type: 'group', text: ' (Group)' },
  },
  inventory_assembly: {
    id: 'productAssemblyBomList',
    path: 'assembly-components',
    columns: { product: 'component_product_id', quantity: 'quantity_per_unit' },
    classes: { product: 'as-component-select', quantity: 'as-qpu' },
    quantityTitle: 'Qty per unit',
    hasYield: true,
    // Only items of these two types can be components. An assembly may itself be part of another
    // one.
    offers: ({ product_type: type }) => type === 'inventory' || type === 'inventory_assembly',
    mark: { type: 'inventory_assembly', text: ' (Assembly)' },
  },
} satisfies Record<string, ComponentKind>;

export type ComposedType = keyof typeof kinds;

/**
 * The index signature is there because the columns for product and quantity have different names
 * in the two kinds.
 */
interface StoredComponent {
  id?: number;
  name: string;
  yield_percent?: string | null;
  [column: string]: unknown;
}

/**
 * Draws the empty table with the id by which the constructor of `ComponentLines` finds it. The
 * yield heading has to appear under the same condition as the yield cell there.
 */
export const componentSheet = (type: ComposedType): Content => {
  const { id, quantityTitle, hasYield }: ComponentKind = kinds[type];
  return lineSheet(
    id,
    html`<th>Component</th><th class="col-amount amount">${quantityTitle}</th>
      ${hasYield ? html`<th class="col-amount amount">Yield %</th>` : nothing}`,
  );
};

/**
 * Ties the table to the item in the form: `load` fills it from the server, and `read` gives back
 * what is to be saved. Between the two, `isRead` tells whether the lines on the page can be
 * trusted to replace the stored ones.
 */
export class ComponentLines {
  private readonly kind: ComponentKind;
  private readonly lines: LineTable<StoredComponent>;
  /** What couldn't be read is not saved either: it would replace the stored lines. */
  private isRead = false;

  /** To be made once the sheet is in the page. */
  constructor(type: ComposedType) {
    const kind: ComponentKind = kinds[type];
    this.kind = kind;
    const yieldHint = 'Yield % (defaults to 100; lower if waste/trim expected)';
    this.lines = new LineTable<StoredComponent>({
      container: document.getElementById(kind.id)!,
      cells: () => html`<td><select class=${kind.classes.product} aria-label="Component"></select></td>
        <td><input class="form-input amount figure-field ${kind.classes.quantity}" value="1" inputmode="decimal" aria-label=${kind.quantityTitle}
          placeholder=${kind.quantityTitle} autocomplete="off"></td>
        ${
          kind.hasYield
            ? html`<td><input class="form-input amount figure-field as-yield" value="100" inputmode="decimal" aria-label="Yield %" title=${yieldHint}
                autocomplete="off"></td>`
            : nothing
        }`,
      wire: (line, record) => this.wireLine(line, record),
      // A line counts once an item is picked. A quantity alone does not make it one, as new lines
      // already start with 1.
      isFilled: (line) => productOf(line).value !== '',
    });
  }

  /** Shows what the item consists of; a new one of nothing yet. */
  async load(productId: number | null): Promise<void> {
    // If another item is loaded before this one has answered, the answer comes back empty and the
    // method ends. The lines then belong to the later call, which also sets `isRead`.
    const asking = askFor(this);
    this.isRead = false;
    // Empties the table before asking, so the components of the item before are not taken for
    // those of this one.
    this.lines.fill();
    if (productId !== null) {
      try {
        const path = `/api/products/${productId}/${this.kind.path}`;
        const answer = await asking.answer(request<{ components: StoredComponent[] }>('GET', path));
        if (!answer) return;
        this.lines.fill(answer.components);
      } catch (error) {
        showFailure(error, '', 'The components could not be read. Saving leaves them as they are.');
        return;
      }
    }
    // Reached by a new item at once and by a stored one only after its lines are in the table.
    this.isRead = true;
  }

  /** In their order; undefined where they are not known. */
  read(): Record<string, unknown>[] | undefined {
    // Differs from an empty list, which says that the item consists of nothing.
    if (!this.isRead) return undefined;
    const { columns, hasYield } = this.kind;
    // Lines without an item are dropped. An assembly line with 2.5 typed and the yield cleared
    // goes out with 2.5 and 100.
    return this.lines.filledLines().map((line) => ({
      [columns.product]: Number(productOf(line).value),
      [columns.quantity]: typedIn(quantityOf(line), '1'),
      ...(hasYield && { yield_percent: typedIn(yieldOf(line)!, '100') }),
    }));
  }

  private wireLine(line: Line, record?: StoredComponent): void {
    const select = productOf(line);
    const { columns, offers, mark } = this.kind;
    // An assembly called Desk appears as "Desk (Assembly)" among the components of another
    // assembly, while a plain item keeps its bare name.
    const label = ({ name, product_type: type }: { name: string; product_type?: string }) =>
      type === mark.type ? name + mark.text : name;
    if (record) {
      // Only stored lines are filled in. A new one keeps the 1 and the 100 from its cells.
      quantityOf(line).value = figureText(String(record[columns.quantity]));
      const share = yieldOf(line);
      if (share) share.value = figureText(record.yield_percent ?? '100');
    }
    itemPicker(select, {
      placeholder: 'Pick component item…',
      label,
      // Keeps an item from being picked as its own component. The ids are compared as text,
      // because the field holds text, and that of a new item matches nothing.
      where: (item) => offers(item) && String(item.id) !== field('productId').value,
    });
    // Follows `itemPicker`, which sets the select up. The stored name goes along, so the label
    // does not have to come from the picker's list.
    if (record) chooseStored(select, record[columns.product], label(record));
  }
}

const productOf = (line: Line) => line.querySelector('select')!;
/**
 * The yield input has the class `amount` too. This finds the quantity only because its cell comes
 * first in the line, so the order of the cells matters.
 */
const quantityOf = (line: Line) => line.querySelector('input.amount') as HTMLInputElement;
/**
 * Null in the lines of a group, which have no such cell. `read` therefore asks for it only where
 * the kind has a yield.
 */
const yieldOf = (line: Line) => line.querySelector<HTMLInputElement>('.as-yield');

function typedIn(input: HTMLInputElement, usual: string): string {
  const figure = figureOf(input);
  // An empty field, a zero and text that is no number all give the usual value. A typed 0 as
  // quantity is therefore saved as 1.
  return Number(figure) ? figure! : usual;
}
