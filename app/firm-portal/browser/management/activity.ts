// What the company's people have done in the portal, and how much it is used.
import { formatMoment } from '../../../frame/browser/local-dates.ts';
import { request } from '../../../frame/browser/request.ts';
import { state } from '../../../frame/browser/state.ts';
import { listInTab } from '../../../frame/browser/tabbed-view.ts';
import type { PortalActivity, PortalFigures } from '../../common/firm-portal.ts';

/**
 * Texts for the actions known here. An action without an entry appears under its raw name, in the
 * column as well as in nameOf, so a new kind of event is listed even before it gets a text.
 */
const actions: Record<string, string> = {
  register: 'Registered',
  login: 'Signed in',
  document_upload: 'Sent a document',
};

/**
 * The list gets rows and figures from one read: the events fill the columns, and the summary goes
 * to the count functions above them.
 */
export const show = (pane: HTMLElement): Promise<void> =>
  listInTab<PortalActivity, PortalFigures>(pane, {
    records: 'events',
    figures: [
      { title: 'Users', count: ({ users }) => users.total },
      { title: 'Signed in within 30 days', count: ({ users }) => users.active30d },
      { title: 'Messages from clients', count: ({ messages }) => messages.fromClients },
      { title: 'Documents from clients', count: ({ documents }) => documents.fromClients },
      { title: 'Events of the last 7 days', count: ({ recentActivity }) => recentActivity },
    ],
    columns: [
      { title: 'When', show: ({ created_at: created }) => formatMoment(created) },
      { title: 'Who', show: ({ actor_name: name }) => name ?? 'Client' },
      { title: 'What', show: ({ action }) => actions[action] ?? action },
      { title: 'Details', className: 'roomy', show: ({ details }) => details ?? '' },
      { title: 'From', className: 'spare', show: ({ ip_address: address }) => address ?? '' },
    ],
    nameOf: ({ action }) => actions[action] ?? action,
    async read(query) {
      // Both parameters have to be in the query. Number(null) is 0, and page 0 would give a
      // negative offset below.
      const [page, pageSize] = [Number(query.get('page')), Number(query.get('limit'))];
      const { companyId } = state;
      // The list counts pages from 1, while the server takes an offset: page 3 with 25 rows a page
      // asks for limit=25 and offset=50.
      const range = new URLSearchParams({ limit: String(pageSize), offset: String((page - 1) * pageSize) });
      // The two requests run side by side. If either fails the whole read rejects, so events don't
      // come back without their figures.
      const [{ activities, total }, { analytics }] = await Promise.all([
        request<{ activities: PortalActivity[]; total: number }>(
          'GET',
          `/api/firm-portal/activity/${companyId}?${range}`,
        ),
        request<{ analytics: PortalFigures }>('GET', `/api/firm-portal/analytics/${companyId}`),
      ]);
      // The server gives only the total, so the pages are counted here and rounded up: 51 events
      // at 25 a page make 3 pages, no events make 0.
      const pagination = { page, pageSize, totalCount: total, totalPages: Math.ceil(total / pageSize) };
      return { rows: activities, pagination, summary: analytics };
    },
    empty: {
      icon: 'clock',
      title: 'Nothing has happened yet',
      text: 'Sign-ins and documents of your client appear here.',
    },
  });
