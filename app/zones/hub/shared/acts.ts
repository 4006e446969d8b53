import type { Config } from '#core/shared/config.ts';
import '#core/shared/self.ts';
import type { Viewer, ZonePayload } from './payload.ts';
import type { Zone } from './zone.ts';

export type ActKind =
  | 'view'
  | 'tab'
  | 'doc'
  | 'media'
  | 'click'
  | 'download'
  | 'question'
  | 'answer'
  | 'comment'
  | 'request'
  | 'form'
  | 'task'
  | 'quote'
  | 'ping'
  | 'drop'
  | 'note'
  | 'reply'
  | 'intake';

/** One thing that a reader did. */
export interface Act {
  kind: ActKind | (string & {});
  /** By the service's clock, and the act's id: no two of a zone share it. */
  at: string;
  /** As the reader gave it. */
  name?: string;
  /** The key of the reader in `viewers`. */
  ref?: string;
  /** Who it was, on some rows. */
  email?: string;
  byEmail?: string;
  by?: string;
  who?: string;
  /** The section, document, link, step or file. */
  label?: string;
  secs?: number;
  text?: string;
  /** `<type>:<id>` of what a question or a file is about. */
  about?: string;
  /** The `at` of a follow-up's root question, and of an answer's question. */
  parent?: string;
  qid?: string;
  category?: string;
  to?: string[];
  formTitle?: string;
  /** The reference that the owner gave the form. */
  formRef?: string;
  fields?: Record<string, string>;
  taskId?: string;
  done?: boolean;
  requested?: boolean;
  changedKeys?: string[];
  /** The name of its sending, by which the service knows it again. */
  once?: string;
  /** Of a file that was left: its handle at the service, its type and its bytes. */
  h?: string;
  mime?: string;
  size?: number;
}

/** What the service knows of each reader, by reference. */
export interface ReaderMarks {
  /** When they last opened the page. */
  viewLog?: Record<string, string>;
  /** Milliseconds with the page in front of them, in all and by section. */
  engage?: Record<string, number>;
  engageTab?: Record<string, Record<string, number>>;
  /** When a browser took their personal link; absent while the next one would get in without the password. */
  linksTaken?: Record<string, string>;
}

/** The owner of this install, in lower case. */
export interface Me {
  emails: Set<string>;
  name: string;
}

type Readers = Pick<Zone, 'variant' | 'content'>;
const plain = (text: unknown): string =>
  String(text ?? '')
    .trim()
    .toLowerCase();

/** Reading, not asking. */
export function isPassive({ kind }: Pick<Act, 'kind'>): boolean {
  return kind === 'view' || kind === 'doc' || kind === 'media' || kind === 'tab';
}

export const QUIET_FORMS: readonly string[] = ['wz_ack'];

/** Stays on the record, but is in none of the owner's lists and never new. */
export function isHousekeeping(act: Act | null | undefined): boolean {
  return act?.kind === 'form' && QUIET_FORMS.includes(act.formTitle ?? '');
}

export function viewerOf({ content }: Pick<Zone, 'content'>, ref: string | undefined): Viewer | undefined {
  return ref && content?.viewers && Object.hasOwn(content.viewers, ref) ? content.viewers[ref] : undefined;
}

/** Whom a request names beside the seller's own people: nothing is sent to them, so its owner has to know. */
export function namedBeside({ to = [] }: Act, { sharedBy, team = [] }: ZonePayload): string {
  const own = new Set([sharedBy, ...team].flatMap((one) => [plain(one?.name), plain(one?.email)]));
  return to.filter((one) => !own.has(plain(one))).join(', ');
}

/** Whether whoever did this is on the owner's side. On a Team or Work Zone the team is the audience, so only the owner is. */
export function _roomInternalView(zone: Readers, config: Config | null, act: Act | null | undefined): boolean {
  if (!act) return false;
  const viewer = viewerOf(zone, act.ref);
  const name = plain(act.name);
  const hasOwnName = name !== '' && name === plain(config?.userName);
  if (zone.variant === 'team' || zone.variant === 'work') {
    const own = plain(config?.userEmail);
    return viewer ? Boolean(viewer.internal) || (own !== '' && own === plain(viewer.email)) : hasOwnName;
  }
  if (!viewer && (hasOwnName || !name)) return hasOwnName;
  const known = viewer ?? Object.values(zone.content?.viewers ?? {}).find((one) => plain(one?.name) === name);
  return plain(known?.kind) === 'team' || plain(known?.role) === 'internal';
}

export function meOf(config: Config, identity?: { emails?: Iterable<string> }): Me {
  const addresses = [config.userEmail, ...(identity?.emails ?? [])].map(plain);
  return { emails: new Set(addresses.filter((address) => address.indexOf('@') > 0)), name: plain(config.userName) };
}

export function isOwn(zone: Readers, act: Act | null | undefined, me: Me | undefined): boolean {
  if (!act || !me) return false;
  // A personal link tells whose it is; a customer may bear the owner's name.
  const reader = plain(viewerOf(zone, act.ref)?.email);
  if (reader) return me.emails.has(reader);
  const names = [act.email, act.byEmail, act.by, act.name, act.who].map(plain);
  return names.some((name) => name && (name === me.name || me.emails.has(name)));
}

/** What the owner did is no news to them; their answers stay, for a question is shown with its answers. */
export function hideOwn(zone: Readers, act: Act | null | undefined, me: Me | undefined): boolean {
  return act?.kind !== 'answer' && isOwn(zone, act, me);
}
