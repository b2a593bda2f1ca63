// How an area declares what it answers. Every route says here who may call it; what it doesn't say is closed.
import type { FastifyReply, FastifyRequest } from 'fastify';
import { type DecimalColumn, readDate, readDecimal } from '../common/body-columns.ts';
import { type CheckedBody, isEmptyField } from '../common/field-rules.ts';
import type { CallCompany, Caller, OutsideCaller } from './access/callers.ts';
import { badRequest, notFound } from './refusal.ts';
import type { FileRules, UploadedFile } from './uploads.ts';

export interface Call {
  method: string;
  /** The path without its query. */
  path: string;
  params: Record<string, string>;
  query: Record<string, string | undefined>;
  body: any;
  headers: Record<string, string | undefined>;
  ip: string;
  reply: FastifyReply;
  raw: FastifyRequest;
}

export interface SignedInCall extends Call {
  user: Caller;
  isApiKeyRequest: boolean;
  /** The one company that a remote accountant's grant or an API key covers. */
  boundCompanyId: number | null;
  /** What the company header says, unverified. */
  statedCompanyId: number | null;
  /** The caller's id for columns that refer to users: null for a remote accountant. */
  localUserId: number | null;
  /** Whether members with this role reach the route, whatever company they have it in. */
  isReachedBy(role: string): boolean;
}

export interface CompanyCall extends SignedInCall {
  companyId: number;
  company: CallCompany;
  userRole: string;
}

export interface UploadCall extends CompanyCall {
  /** Deleted when the answer has been sent. */
  files: UploadedFile[];
}

/** What an area says of who may call the routes that are for people with a session. */
export interface CallerRules {
  /** Finds callers who prove themselves in another way, or refuses them; null for requests without such a proof. */
  caller?(call: Call): Promise<OutsideCaller> | null;
  /** All that members with a role reach. Roles that no area names reach everything. */
  reach?: Readonly<Record<string, RoleReach>>;
}

/** Paths as their routes have them, such as '/api/trips/:id'. What lies below one is another route. */
export interface RoleReach {
  /** With GET. */
  reads: readonly string[];
  /** With all other methods. */
  writes: readonly string[];
}

interface RouteBase {
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  path: string;
  /** The sentence for an unexpected failure. */
  failure?: string;
  /** Largest body in bytes, where the usual limit is too small. */
  bodyLimit?: number;
  /** The same for each file of a form. */
  fileLimit?: number;
  /** Which files a form may bring, where not just any. */
  accepts?: FileRules;
  /** Pages of any web site may call it, such as those of other installations. */
  anyOrigin?: true;
}

export interface CompanyRules {
  /** Role names that may call, beside 'admin'. */
  roles?: readonly string[];
  /** The sentence for all others. */
  roleRefusal?: string;
  /**
   * Who may call a route other than GET. 'members' (usual): not viewers and read-only grants. 'viewersToo': it only
   * reads, or touches the caller's own things. 'ownRule': the handler decides, only read-only grants are refused.
   */
  writes?: 'members' | 'viewersToo' | 'ownRule';
}

export type Route =
  /** A signed-in member of the company that the request names. */
  | (RouteBase & CompanyRules & { access?: 'company'; handle(call: CompanyCall): unknown })
  /** The same, with files; the token may also come as the form field `token`. */
  | (RouteBase & CompanyRules & { access: 'upload'; handle(call: UploadCall): unknown })
  /** A member, and the primary administrator in every company: for the routes that manage a company's users. */
  | (RouteBase & CompanyRules & { access: 'userAdmin'; handle(call: CompanyCall): unknown })
  /** An administrator of the company that the path names as `:companyId`, or the primary administrator. */
  | (RouteBase & { access: 'companyAdmin'; handle(call: SignedInCall): unknown })
  /** Anybody signed in. */
  | (RouteBase & { access: 'signedIn'; handle(call: SignedInCall): unknown })
  /** The primary administrator of the installation. */
  | (RouteBase & { access: 'installationAdmin'; handle(call: SignedInCall): unknown })
  /** Everybody. */
  | (RouteBase & { access: 'public'; handle(call: Call): unknown })
  /** Whom an area knows by itself; written with `behind`. */
  | (RouteBase & { access: Guard<Call>; takesFiles?: boolean; handle(call: never): unknown })
  /** The same people beside the company's members; written with `behindOrMember`. */
  | (RouteBase & CompanyRules & { access: OpenGuard<Call>; handle(call: never): unknown });

/** Answers the call as the handler gets it, or throws the refusal. */
export type Guard<Admitted extends Call> = (call: Call) => Promise<Admitted>;

/** Finds those whom only the area knows, or refuses them; null for requests that bring nothing of the kind. */
export interface OpenGuard<Admitted extends Call> {
  find(call: Call): Promise<Admitted> | null;
}

type GuardedRoute<Admitted extends Call> = RouteBase &
  (
    | { takesFiles?: false; handle(call: Admitted): unknown }
    | { takesFiles: true; handle(call: Admitted & Pick<UploadCall, 'files'>): unknown }
  );

/** Routes for people without an account here, such as visitors of a portal: the area's guard says who they are. */
export function behind<Admitted extends Call>(
  access: Guard<Admitted>,
  routes: readonly GuardedRoute<Admitted>[],
): Route[] {
  return routes.map((route) => ({ ...route, access }));
}

/** Routes for people without an account here and for members alike. The rules are for members. */
export function behindOrMember<Admitted extends Call>(
  access: OpenGuard<Admitted>,
  routes: readonly (RouteBase & CompanyRules & { handle(call: Admitted | CompanyCall): unknown })[],
): Route[] {
  return routes.map((route) => ({ ...route, access }));
}

/** What a handler answers with another status than 200. */
export class Answer {
  readonly status: number;
  readonly body: unknown;

  constructor(status: number, body: unknown) {
    this.status = status;
    this.body = body;
  }
}

export const created = (body: unknown): Answer => new Answer(201, body);

/** The body as its check cleaned it; the first rule that it breaks is the refusal. */
export function acceptedBody<Body>(checked: CheckedBody<Body>): Body {
  if (!checked.valid) throw badRequest(checked.error);
  return checked.body;
}

/** A record's id as paths, queries and bodies carry it, or null when it can be nobody's id. */
export function readId(value: unknown): number | null {
  const isId = typeof value === 'number' || (typeof value === 'string' && /^\s*\d{1,10}\s*$/.test(value));
  const id = isId ? Number(value) : Number.NaN;
  return Number.isInteger(id) && id > 0 && id <= 2_147_483_647 ? id : null;
}

/** The id of a record that a body names: null for an empty field, and 0 for what can be nobody's, so that it isn't found. */
export function readReference(value: unknown): number | null {
  return isEmptyField(value) ? null : (readId(value) ?? 0);
}

/** Reads a decimal for its column, empty as null, and refuses what is no number or has more digits than the column. */
export function decimalColumn(name: string, column: DecimalColumn): (value: unknown) => string | null {
  return (value) => {
    if (isEmptyField(value)) return null;
    const decimal = readDecimal(value, column);
    if (decimal !== null) return decimal;
    throw badRequest(`${name} must be a number with at most ${column.decimals} decimals`);
  };
}

/** An amount that is never below 0. Numbers are rounded to cents, since programs work them out in binary. */
export function amountColumn(name: string, refused = `${name} can't be below 0`): (value: unknown) => string | null {
  const read = decimalColumn(name, { digits: 15, decimals: 2 });
  return (value) => {
    const amount = read(typeof value === 'number' ? Math.round(value * 100) / 100 : value);
    if (Number(amount) < 0) throw badRequest(refused);
    return amount;
  };
}

/** The day that a field holds, empty as null. Whatever is none is refused. */
export function readDay(value: unknown): string | null {
  const day = readDate(value);
  if (day === null && !isEmptyField(value)) throw badRequest('Dates must be days such as 2027-03-31');
  return day;
}

/** The id in the path; whatever can be nobody's id is refused like a missing record. */
export function pathId(call: Call, missing: string, name = 'id'): number {
  const id = readId(call.params[name]);
  if (id === null) throw notFound(missing);
  return id;
}
