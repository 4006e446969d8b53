import { type Handlers, on } from '#core/page/handlers.ts';
import type { ViewState } from '#day/start/shared/view.ts';
import type { RecordHit } from '#book/search/shared/record-search.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import type { PublishBody, TeamPerson } from '#zones/hub/shared/payload.ts';
import { isLive } from '#zones/hub/shared/zone.ts';
import { _roomBlocksFromLegacy, agendaText, projection, startWith } from '../../shared/blocks.ts';
import { znStarter } from '../../shared/new-zone/blocks.ts';
import type { Prefill } from '../../shared/routes.ts';
import type { ZoneTemplate } from '../../shared/templates.ts';
import { _roomDefaultTitle } from '../../shared/title.ts';
import { typedTeam } from '../../shared/typed-team.ts';
import { keyOf } from '../people.ts';
import { ownLogo } from '../state.ts';

export interface Member extends TeamPerson {
  on: boolean;
}
export interface Options {
  title: string;
  /** Their people, by id. */
  cons: { [contactId: string]: boolean };
  team: Member[];
  /** More of the user's side, one a line: name, role and address between bars. */
  extras: string;
  partners: { [partnerId: string]: boolean };
  blocks: Block[];
  /** The id of the block that is being edited. */
  open: string;
  goalDate: string;
  goalLabel: string;
  agenda: string;
  expires: string;
  /** A new password, that of the live zone, none any more, or none. */
  pwMode: 'new' | 'keep' | 'clear' | '';
  password: string;
  pwSet: boolean;
  privacy: string;
  privacyUrl: string;
  privacyLabel: string;
  logoMine: string;
  logoTheirs: string;
  accent: string;
  phone: string;
}
export interface Reader {
  ref: string;
  name: string;
  role: string;
}
export interface ZnView extends ViewState {
  view: 'zn';
  /** Whom for, the people, the page, the dates, privacy and look, what happens, the result. */
  step: number;
  q: string;
  hits: RecordHit[] | undefined;
  ent?: { type: string; id: string; name: string };
  pf?: Prefill;
  draftAt: string;
  live: boolean;
  o: Options;
  tpls: ZoneTemplate[];
  teamQ: string;
  teamHits: TeamPerson[] | undefined;
  /** Whose eyes the preview has; empty for anyone with the link. */
  pvAs: string;
  viewers: Reader[];
  pvKeys: string;
  adding: boolean;
  busy: boolean;
  busyText?: string;
  error: string;
  result?: { id: string; url: string };
  pf2?: Prefill;
}

const [mostOfTeam, mostSeen] = [25, 200];

type Context = ReturnType<Handlers['_zvsWizCtx']>;
export const stage = (): Context => on._zvsWizCtx();
export function mine(): ZnView | undefined {
  const { cur } = stage().ST;
  return cur?.view === 'zn' ? (cur as ZnView) : undefined;
}
/** The same with a record, as long as it can still be changed. */
export function laidOut(): (ZnView & Required<Pick<ZnView, 'ent' | 'pf'>>) | undefined {
  const view = mine();
  return view?.ent && view.pf && view.step < 7 ? (view as ZnView & Required<Pick<ZnView, 'ent' | 'pf'>>) : undefined;
}
/** Changes a state, and draws it if the user is still there. */
export function drawn(view: ZnView, change: Partial<ZnView> = {}): void {
  const moves = change.step !== undefined && change.step !== view.step;
  Object.assign(view, change);
  if (mine() !== view) return;
  stage().render();
  if (moves) stage().stage()?.scrollTo(0, 0);
}

export const emptyOptions = (): Options => ({
  title: '',
  cons: {},
  team: [],
  extras: '',
  partners: {},
  blocks: [],
  open: '',
  goalDate: '',
  goalLabel: '',
  agenda: '',
  expires: '',
  pwMode: '',
  password: '',
  pwSet: false,
  privacy: '',
  privacyUrl: '',
  privacyLabel: '',
  logoMine: '',
  logoTheirs: '',
  accent: '',
  phone: '',
});

const ticks = (ids: readonly string[] = []): { [id: string]: boolean } => Object.fromEntries(ids.map((id) => [id, true]));

/** The choices as the record's zone has them; those of a new one where it has none. */
export function optionsOf(pf: Prefill, ent: { type: string; id: string }): Options {
  const { room, roster } = pf;
  const { content = {}, passwordSet = false, expiresAt = '' } = room ?? {};
  const known = content.team ?? [];
  const team = [...new Map([...known, ...roster].map((one) => [keyOf(one), one]))].map(([key, one]): Member => {
    const wasOn = known.some((other) => keyOf(other) === key);
    return { ...one, on: wasOn || !room?.teamSeen?.includes(key) };
  });
  const usual = room ? _roomBlocksFromLegacy(content) : startWith(znStarter(pf), pf.start);
  return {
    ...emptyOptions(),
    title: _roomDefaultTitle(pf),
    cons: ticks(room ? (room.contactIds ?? content.contactIds) : ent.type === 'contact' ? [ent.id] : []),
    team,
    partners: ticks(content.partnerIds),
    blocks: room?.rawBlocks ? structuredClone(room.rawBlocks) : usual,
    goalDate: content.goal?.date ?? '',
    goalLabel: content.goal?.label ?? '',
    agenda: agendaText(content),
    expires: expiresAt.slice(0, 10),
    pwMode: passwordSet ? 'keep' : '',
    pwSet: passwordSet,
    privacy: content.privacyPolicy ?? '',
    privacyUrl: content.privacyUrl ?? '',
    privacyLabel: content.privacyLabel ?? '',
    logoMine: ownLogo(pf),
    logoTheirs: content.logoTheirs ?? '',
    accent: content.accent ?? '',
    phone: content.sharedBy?.phone ?? '',
  };
}
export const isUp = ({ room }: Prefill): boolean => room !== undefined && isLive(room);

/** Everybody of the user's side who is in the zone. */
export function teamOf({ team, extras }: Options): TeamPerson[] {
  const ticked = team.filter((one) => one.on).map(({ name = '', role = '', email = '' }) => ({ name, role, email }));
  return [...ticked, ...typedTeam(extras)];
}

export function partnersOf({ pf, o }: Pick<ZnView, 'pf' | 'o'>): string[] {
  return (pf?.partnerRoster ?? []).flatMap(({ id }) => (o.partners[id] ? id : []));
}

/** Who can be chosen for a block of their own. */
export function readersOf({ pf, o }: Pick<ZnView, 'pf' | 'o'>): { id: string; name: string }[] {
  const partners = new Set(partnersOf({ ...(pf && { pf }), o }));
  return [
    ...(pf?.contacts ?? []).filter(({ id }) => o.cons[id]),
    ...(pf?.partnerRoster ?? []).filter(({ id }) => partners.has(id)),
    ...teamOf(o).map((one) => ({ id: `team:${keyOf(one)}`, name: one.name ?? '' })),
  ].map(({ id, name }) => ({ id, name }));
}

/** For how many a block is that not everyone sees. Whoever is in the zone no more doesn't see it either. */
export function onlyFor(view: Pick<ZnView, 'pf' | 'o'>, { audIds = [], aud = [] }: Block): string {
  const here = readersOf(view).filter(({ id }) => audIds.includes(id)).length;
  return `only for ${(audIds.length ? here : aud.length) || 'people who are not in the zone'}`;
}

/** What a publish sends, and a preview. */
export function znBody(view: Pick<ZnView, 'ent' | 'pf' | 'o'>): PublishBody {
  const { ent, pf, o } = view;
  const password = o.pwMode === 'new' ? o.password.trim() : '';
  return {
    ...projection(
      o.blocks,
      readersOf(view).map(({ id }) => id),
    ),
    entityId: ent?.id ?? '',
    entityType: ent?.type ?? '',
    basedOn: pf?.room?.content?.publishedAt ?? '',
    title: o.title.trim(),
    contacts: (pf?.contacts ?? []).filter(({ id }) => o.cons[id]),
    goalDate: o.goalDate,
    goalLabel: o.goalLabel,
    privacyPolicy: o.privacy,
    privacyUrl: o.privacyUrl,
    privacyLabel: o.privacyLabel,
    expiresAt: o.expires,
    agendaText: o.agenda,
    logoMine: o.logoMine.trim(),
    logoTheirs: o.logoTheirs.trim(),
    accent: o.accent,
    phone: o.phone.trim(),
    team: teamOf(o).slice(0, mostOfTeam),
    teamSeen: o.team.map(keyOf).filter(Boolean).slice(0, mostSeen),
    ...(pf?.partnerRoster.length && { partnerIds: partnersOf(view) }),
    ...(password ? { password } : o.pwSet && o.pwMode !== 'clear' && { keepPassword: true }),
  };
}
