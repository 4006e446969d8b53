import type { HomeMarks } from '#packs/homes/shared/zone-payload.ts';
import type { BlockRow } from '#zones/hub/shared/blocks.ts';
import type { ReaderRefusal, RoomState } from '#zones/hub/shared/operations.ts';
import type { Viewer, ZonePayload } from '#zones/hub/shared/payload.ts';
import { findToken } from '../../shared/links.ts';

export interface Store {
  get(key: string): string;
  set(key: string, value: string): void;
  /** Whether what was set will be there after a reload. */
  lasts(key: string): boolean;
}

/** Where the browser refuses its storage, what is kept lasts as long as the page. */
function guarded(kind: 'localStorage' | 'sessionStorage'): Store {
  const instead = new Map<string, string>();
  return {
    lasts: (key) => !instead.has(key),
    get(key) {
      try {
        return instead.get(key) ?? window[kind].getItem(key) ?? '';
      } catch {
        return '';
      }
    },
    set(key, value) {
      try {
        if (value) window[kind].setItem(key, value);
        else window[kind].removeItem(key);
      } catch {
        instead.set(key, value);
      }
    },
  };
}
export const inBrowser: Store = guarded('localStorage');
export const inTab: Store = guarded('sessionStorage');

export interface FormSpec {
  fields: string[];
  title: string;
  once?: boolean;
  ref?: string;
  prose?: boolean;
}
/** What the last drawing put on the page; a control names its entry by position. */
export interface Drawn {
  /** The sections, and on a Work Zone the pages. */
  panes: { key: string; label: string }[];
  forms: FormSpec[];
  quotes: string[][];
  cases: BlockRow[];
  decks: BlockRow[];
  quoteDocs: string[];
}
export const nothingDrawn = (): Drawn => ({ panes: [], forms: [], quotes: [], cases: [], decks: [], quoteDocs: [] });

export interface ZoneState {
  TOKEN: string;
  PW: string;
  /** The reader's key in `viewers`; empty on the shared link. */
  REF: string;
  /** This browser, and this load of the page. */
  DEV: string;
  SID: string;
  /** The owner's preview key; with it the owner peeks at the live page. */
  PK: string;
  PEEK: boolean;
  /** Inside the builder: the service is neither read nor written. */
  PREVIEW: boolean;
  PAYLOAD?: ZonePayload;
  VIEWER?: Viewer;
  LIVESIG: string;
  TASKSTATE: RoomState['taskState'];
  QSTATE?: RoomState['quoteState'];
  QLIST: RoomState['questions'];
  QANS: RoomState['answers'];
  comments: RoomState['comments'];
  /** What was done with the homes of a buyers' page. */
  HOMES: HomeMarks;
  /** Readers who have the zone open now. */
  live: number;
  /** Why the zone does not show. */
  refusal?: Partial<ReaderRefusal>;
  /** The section that was switched to last, the one in view, and those that are open. */
  active: string;
  inView: string;
  open?: Set<string>;
  drawn: Drawn;
}

export const query: URLSearchParams = new URLSearchParams(location.search);
export const randomId = (): string => Array.from(crypto.getRandomValues(new Uint32Array(4)), (part) => part.toString(36)).join('');
const token = findToken(document.querySelector<HTMLMetaElement>('meta[name="zv-link"]')?.content ?? '', new URL(location.href));
const previewKey = query.get('pk') ?? '';

export const zone: ZoneState = {
  TOKEN: token,
  PW: inTab.get(`zv_pw_${token}`),
  // Whoever signed in by a code reads as themselves on any link.
  REF: (!previewKey && inBrowser.get(`zv_ref_${token}`)) || query.get('ref') || query.get('p') || '',
  DEV: inBrowser.get('zv_dev') || randomId(),
  SID: randomId(),
  PK: previewKey,
  PEEK: previewKey !== '',
  PREVIEW: query.get('preview') === '1' && !previewKey,
  LIVESIG: '',
  TASKSTATE: {},
  QLIST: [],
  QANS: [],
  comments: [],
  HOMES: {},
  live: 0,
  active: '',
  inView: '',
  drawn: nothingDrawn(),
};
inBrowser.set('zv_dev', zone.DEV);

export function holdPayload(payload: ZonePayload): void {
  zone.PAYLOAD = payload;
  zone.VIEWER = Object.hasOwn(payload.viewers ?? {}, zone.REF) ? payload.viewers?.[zone.REF] : undefined;
}

/** The name that a sign-in by code answered. */
export function verifiedName(): string {
  try {
    return (JSON.parse(inBrowser.get(`zv_ident_${token}`)) as { name?: string }).name ?? '';
  } catch {
    return '';
  }
}

/** Whom the zone knows to be here. The owner, who may be looking with a reader's eyes, stays themself. */
export function knownReader(): { name?: string; email?: string } {
  return (zone.PEEK ? zone.PAYLOAD?.sharedBy : zone.VIEWER) ?? {};
}

export function _whoName(): string {
  return knownReader().name || verifiedName() || inBrowser.get('zv_room_name');
}

/** The name that is attached to an act. */
export function whoAmI(): string {
  return document.querySelector<HTMLInputElement>('#cName')?.value.trim() || _whoName();
}

/** A personal link names its reader, so nothing is remembered of them. */
export function rememberName(name: string): void {
  if (!knownReader().name) inBrowser.set('zv_room_name', name);
}

let draw = (): void => {};
export function drawWith(how: () => void): void {
  draw = how;
}
/** Brings the page in step with its state. */
export function redraw(): void {
  draw();
}
