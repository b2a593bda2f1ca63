// The field that says for which other company of the user a party stands. Its section shows only to who has one.
import { draw, html } from '../../../frame/browser/draw.ts';
import { KeptAnswer } from '../../../frame/browser/kept-answer.ts';
import { latest } from '../../../frame/browser/latest.ts';

interface PartnerCompany {
  id: number;
  name: string;
}

const partnerCompanies = new KeptAnswer<PartnerCompany[]>('/api/consolidation/eligible-partners');

export async function loadIntercompanyPartners(
  selectId: string,
  sectionId: string,
  selectedCompanyId?: number | string | null,
): Promise<void> {
  const select = document.getElementById(selectId) as HTMLSelectElement | null;
  const section = document.getElementById(sectionId);
  if (!select || !section) return;
  section.classList.add('hidden');
  const reading = partnerCompanies.read().catch(() => null);
  const answer = await latest(select, reading);
  if (answer === undefined) return;
  const partners = answer ?? [];
  draw(select, [
    html`<option value="">— Not an intercompany relationship —</option>`,
    ...partners.map(({ id, name }) => html`<option value=${id}>${name}</option>`),
  ]);
  select.value = String(selectedCompanyId ?? '');
  // A partner of somebody else's company stays as it is stored.
  const isOffered = !selectedCompanyId || select.selectedIndex >= 0;
  section.classList.toggle('hidden', partners.length === 0 || !isOffered);
}

/** What a save sends. Without the choice it says nothing, so that the stored partner stays. */
export function readIntercompanyPartner(
  selectId: string,
  sectionId: string,
): { intercompanyPartnerCompanyId?: string } {
  const isShown = !document.getElementById(sectionId)!.classList.contains('hidden');
  return isShown
    ? { intercompanyPartnerCompanyId: (document.getElementById(selectId) as HTMLSelectElement).value }
    : {};
}
