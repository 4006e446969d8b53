// What kind a zone is, and how one of each kind is made.
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, icon, logoTile, openMenu, pill, type IconKey } from '#core/page/kit.ts';
import { request } from '#core/shared/route.ts';
import { companyLogo } from '#book/companies/shared/logo.ts';
import type { ZoneEvent } from '#zones/hub/shared/room-inbox.ts';
import type { ZoneRow } from '#zones/hub/shared/zone.ts';
import { kindOf, type Kind } from '../shared/kinds.ts';

type Row = Partial<ZoneRow>;

export const _SA_ZKINDS: [key: Kind, plural: string, description: string, colour: string][] = [
  ['customer', 'Customer Zones', 'A page made for a customer or prospect', '#7b6dff'],
  ['work', 'Work Zones', 'The accounts that you work with one teammate', '#0ea5e9'],
  ['partner', 'Partner Zones', 'The accounts that you work with a partner', '#0d9488'],
  ['sales', 'Sales Zones', 'A manager’s page: the team, the forecast, the QBR', '#ea580c'],
  ['home', 'Rudi Zadus', 'A home buyer’s page', '#16a34a'],
  ['seller', 'Seller pages', 'A home seller’s page', '#b45309'],
  ['team', 'Team Zones', 'Retired; kept for their history', '#0ea5e9'],
  ['shared', 'Shared with me', 'Zones that a teammate shared with you', '#64748b'],
];
const pillTexts: Record<Kind, string> = {
  customer: 'CUSTOMER ZONE',
  work: 'WORK ZONE',
  partner: 'PARTNER ZONE',
  sales: 'SALES ZONE',
  home: 'RUDI ZADU',
  seller: 'SELLER PAGE',
  team: 'TEAM ZONE',
  shared: 'SHARED WITH ME',
};
const pillHints: { [Key in Kind]?: string } = {
  sales: 'A Sales Zone — a manager’s page: every rep who publishes to it, the forecast and the QBR',
  customer: 'A Customer Zone — a page made for a customer or prospect',
};
const colourOf = (kind: Kind): string => _SA_ZKINDS.find(([key]) => key === kind)?.[3] ?? '';

export function kindPill(kind: Kind): Html {
  return html`<span class="pill zone-ink" style="--k:${colourOf(kind)}" title="${pillHints[kind]}">${pillTexts[kind]}</span>`;
}

export function _zvZoneKindPill(row: Row): Html {
  return pillHints[kindOf(row)] ? kindPill(kindOf(row)) : html``;
}

export function _zvZoneIsSales({ salesZone, entityType, partnerZone }: Row): boolean {
  return Boolean(salesZone) && entityType === 'work_zone' && !partnerZone;
}

function kindOfAct({ variant, roomId }: ZoneEvent, rows: Row[]): Kind | undefined {
  if (variant !== 'work') return variant === 'team' ? 'team' : undefined;
  const row = rows.find(({ id }) => id === roomId);
  return row?.partnerZone ? 'partner' : row?.salesZone ? 'sales' : 'work';
}

export const _zvZoneKind: { kindOf: typeof kindOfAct; KIND: Record<string, { text: string; colour: string }> } = {
  kindOf: kindOfAct,
  KIND: Object.fromEntries(
    (['team', 'work', 'partner', 'sales'] as const).map((kind) => [kind, { text: pillTexts[kind], colour: colourOf(kind) }]),
  ),
};

export function _zvZoneActPill(item: ZoneEvent): Html {
  const kind = kindOfAct(item, on._saRoomsData.rooms);
  return kind ? kindPill(kind) : html``;
}

const pageStart = Date.now();

/** Fetched anew once a page load; the letters stay where the company has no logo. */
export function zoneTile(name: string, companyId: string | false | undefined, size: 20 | 28 | 44 = 28): Html {
  return logoTile({
    name,
    size,
    picture: companyId ? `${request(companyLogo, { id: companyId }).path}&v=${on._zvBootT || pageStart}` : undefined,
  });
}

export function _zvZoneRowLogoWants({ entityId, entityType }: Row): boolean {
  return Boolean(entityId) && /^company$|partner/.test(entityType || 'company');
}

export function _zvZoneRowLogo(row: Row): Html {
  return _zvZoneRowLogoWants(row) ? zoneTile(row.entityName || row.title || '', row.entityId) : html``;
}

export interface KindBox {
  k: string;
  name: string;
  color: string;
  icon: IconKey;
  who: string;
  what: string;
  get: string[];
  hosted?: boolean;
  /** What starts making one: the name of a page function, or the id of a button. */
  call?: string;
  press?: string;
  soon?: boolean;
  /** False while what it is for is not set up, such as a pack. */
  offered?(): boolean;
}

/** Other features append their own. */
export const _zvZoneKinds: KindBox[] = [
  {
    k: 'customer',
    name: 'Customer Zone',
    color: colourOf('customer'),
    icon: 'globe',
    hosted: true,
    who: 'For a customer or prospect',
    what: 'One live page for the whole evaluation.',
    get: ['The plan and pricing', 'Documents and calls', 'A place to ask'],
  },
  {
    k: 'work',
    name: 'Work Zone',
    color: colourOf('work'),
    icon: 'users',
    hosted: true,
    who: 'For a teammate',
    what: 'The accounts that you work together.',
    get: ['Where each stands', 'What waits on them'],
    call: '_wzWizard',
  },
  {
    k: 'partner',
    name: 'Partner Zone',
    color: colourOf('partner'),
    icon: 'handshake',
    hosted: true,
    who: 'For a partner',
    what: 'Your joint accounts, in their look.',
    get: ['Joint deals', 'Materials'],
    call: '_zvPartnerZonePick',
  },
  {
    k: 'sales',
    name: 'Sales Zone',
    color: colourOf('sales'),
    icon: 'trending',
    hosted: true,
    who: 'For your manager',
    what: 'Every rep who publishes to it.',
    get: ['The team', 'The forecast', 'The QBR'],
  },
  {
    k: 'share',
    name: 'Shared account',
    color: '#4f46e5',
    icon: 'share',
    who: 'For somebody with zovira',
    what: 'One account, live in both apps.',
    get: ['Notes and deals', 'A chat'],
  },
];
const readers: Record<string, string> = { work: 'teammate', partner: 'partner', sales: 'manager' };

/** What starts a zone of this kind; nothing while the feature that makes it is missing. */
function makerOf({ k, soon, call: name = '', press = '' }: KindBox): (() => unknown) | undefined {
  const [named, pressed, reader] = [Reflect.get(window, name) as unknown, document.getElementById(press), readers[k]];
  if (soon) return undefined;
  if (typeof named === 'function') return () => named();
  if (pressed) return () => pressed.click();
  if (reader) return () => on._zvZoneFor(reader);
  return k === 'share' ? () => on.openShareAccountModal() : k === 'customer' ? () => on._zvZoneLaunch() : undefined;
}

const isOffered = ({ offered }: KindBox): boolean => offered?.() !== false;

export async function _zvZoneKindCreate(at: number): Promise<void> {
  const box = _zvZoneKinds[at];
  try {
    await (box && makerOf(box)?.());
  } catch (error) {
    console.warn('[zone-kinds]', error);
  }
}

export function _zvZoneNewMenu(anchor: HTMLElement): void {
  const entries = _zvZoneKinds.flatMap((box, at) =>
    !isOffered(box)
      ? []
      : {
          label: box.name,
          detail: box.who,
          icon: box.icon,
          disabled: !makerOf(box),
          run: () => _zvZoneKindCreate(at),
        },
  );
  openMenu(anchor, entries, 'New zone');
}

/** A kind's icon in its colour, as its box wears it. */
export function kindMark(kind: Kind | 'all'): Html {
  const box = _zvZoneKinds.find(({ k }) => k === kind);
  const colour = box?.color ?? (kind === 'all' ? '#475569' : colourOf(kind));
  return html`<span class="zone-ink" style="--k:${colour}">${icon(box?.icon ?? (kind === 'all' ? 'layers' : kind === 'home' ? 'home' : 'share'))}</span>`;
}

const cloud = html`<svg class="zone-cloud" viewBox="0 0 26 24" width="17" height="16" role="img" aria-label="A page on the web">
  <path d="M6 19a4 4 0 0 1-.9-7.9 4.4 4.4 0 0 1 6-4 5.2 5.2 0 0 1 9.4 3.9A4 4 0 0 1 20 19Z" /></svg>`;

function kindBox(box: KindBox, at: number): Html {
  const make = makerOf(box)
    ? button({ label: 'Make one', small: true, kind: 'line', press: call('_zvZoneKindCreate', at) })
    : pill(box.soon ? 'Soon' : 'Not set up', 'muted');
  return html`<div class="zone-kind">
    <div class="row zone-ink" style="--k:${box.color}">${icon(box.icon)}<h3 class="strong grow">${box.name}</h3>${box.hosted && cloud}</div>
    <p class="sm muted">${box.who}</p><p>${box.what}</p><p class="sm muted grow">${box.get.join(' · ')}</p><div>${make}</div>
  </div>`;
}

type Stop = [title: string, detail: string, colour?: string];

function journey(caption: string, stops: Stop[], between = '→'): Html {
  const drawn = stops.map(
    ([title, detail, colour], at) =>
      html`${at > 0 && between}<span class="zone-stop" style="${colour && `--k:${colour}`}"><b>${title}</b><span class="muted">${detail}</span></span>`,
  );
  return html`<figure><div class="row sm">${drawn}</div><figcaption class="sm muted">${caption}</figcaption></figure>`;
}

export function kindsPanel(): Html {
  const you: Stop = ['Your app', 'you publish'];
  return card({
    title: 'Kinds of zone',
    body: html`<div class="zone-kinds">${_zvZoneKinds.map((box, at) => isOffered(box) && kindBox(box, at))}</div>
      <details class="zone-travel"><summary class="sm muted">How a zone travels</summary><div>
        ${journey('A hosted page that many readers open', [you, ['Hosted page', 'one link each', colourOf('customer')], ['Readers', 'any browser']])}
        ${journey('Passed from one app to another', [you, ['Their app', 'live activity', '#4f46e5']])}
        ${journey(
          'Sealed between exactly two apps',
          [
            ['Your app', 'holds a key'],
            ['Sealed', 'end to end', '#db2777'],
            ['Their app', 'holds a key'],
          ],
          '⇄',
        )}
      </div></details>`,
  });
}

interface PageState {
  isUp: boolean;
  hasExpired: boolean;
  /** Why the service has not taken it down yet. */
  stillOpen?: string | undefined;
  colour?: 'green' | 'red';
}

/** Whether readers can open a zone. */
export function statePill({ isUp, hasExpired, stillOpen, colour = 'green' }: PageState): Html {
  if (stillOpen) return pill('Still up', 'amber');
  if (!isUp) return pill('Not published', 'muted');
  return hasExpired ? pill('Expired', 'amber') : pill('Live', colour);
}
