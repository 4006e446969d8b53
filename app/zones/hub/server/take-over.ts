// The pages of a lost computer go on at the one that replaces it: at their addresses, with what readers did there.
import { randomBytes } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { AnyRecord, TableName } from '#core/shared/records.ts';
import { ownName } from '#core/shared/self.ts';
import { anyRecords, customTypes } from '#book/records/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { plainAddress } from '#team/sharing/shared/transport.ts';
import { packed, unpacked, type HandOver, type Inheritance, type Taken } from '#team/policy/server/door.ts';
import { _roomUrl } from '../shared/addresses.ts';
import type { LocalRecord } from '../shared/operations.ts';
import type { ZonePayload } from '../shared/payload.ts';
import { isLive, type Zone } from '../shared/zone.ts';
import { publishing, rooms } from './door.ts';

/** So long the record that a page is about may take to arrive. */
const patienceMs = 6 * 3_600_000;

const normal = (text: unknown): string =>
  String(text ?? '')
    .toLowerCase()
    .normalize('NFKD')
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim();

type Subject = Pick<LocalRecord, 'entityType' | 'entityId'>;

const pagesOfKind = (app: App, kind: string) => app.gather('zones').flatMap(({ ownPages }) => ownPages?.[kind] ?? [])[0];

/** For a page that doesn't say what it is about. */
async function _matchByTitle(app: App, kind: string, title: string): Promise<Subject | undefined> {
  const pages = pagesOfKind(app, kind);
  const wanted = normal(title);
  const fields = ['name', 'title', 'address', 'entityName'] as const;
  for (const type of (wanted && pages?.about) || []) {
    if (!app.use(customTypes).all().has(type)) continue;
    const rows = await app.store.findLiteSoon(type as TableName, fields);
    const found = rows.find((row) => fields.some((field) => normal(row[field]) === wanted));
    if (found) return { entityType: pages!.entityType, entityId: found.id };
  }
  return undefined;
}

/** The record that the page was published from, once it is here. */
function subjectHere(app: App, local: LocalRecord): Subject | undefined {
  const { entityType, entityId } = local;
  return !entityId || app.use(anyRecords).find([entityId]).has(entityId) ? { entityType, entityId } : undefined;
}

/** What the service tells anew, what is large, and who wrote the record. */
const notLeft = new Set(
  `id roomToken content rawBlocks activity viewLog engage engageTab linksTaken lastPulledAt reread1120 previewKey passwordSet publishedAt
  createdAt createdBy createdByInstallId updatedAt updatedBy updatedByInstallId`.split(/\s+/),
);
interface Left {
  token: string;
  /** What its owner did there, such as whom they invited, and up to where they heard of what readers did. */
  zone: Partial<Zone>;
}
const leave = ({ roomToken = '', ...zone }: Zone): Promise<string> =>
  packed({ token: roomToken, zone: Object.fromEntries(Object.entries(zone).filter(([field]) => !notLeft.has(field))) } satisfies Left);

/** Older installs left the token alone. */
const readLeft = (kept: string): Promise<Left> | Left => (/^[\da-f]{32}$/.test(kept) ? { token: kept, zone: {} } : unpacked<Left>(kept));

/** Another page of this computer's own may have the same id. */
const idHere = ({ store }: App, id: string | undefined): string =>
  id && !store.get('prospect_room', id) ? id : `Room-${randomBytes(5).toString('hex')}`;

export async function _takeRoom(app: App, kept: string, { from, firstAt }: Inheritance): Promise<Taken> {
  const { store } = app;
  const { token, zone: left } = await readLeft(kept);
  const config = app.loadConfig();
  const [before] = await store.find('prospect_room', { roomToken: token });
  if (before?.handedFrom) return 'have';
  const { payload, meta } = await app.use(rooms)._roomFnCall(config, { op: 'roomTakeOver', room: token });
  const { local, previewKey, passwordSet, createdAt, updatedAt } = meta;
  const { kind = '', title = '' } = payload as ZonePayload & { kind?: string };
  const about = local?.entityType ? subjectHere(app, local) : await _matchByTitle(app, kind, title);
  if (!about && app.now() - firstAt < patienceMs) return 'wait';

  const now = new Date(app.now()).toISOString();
  const id = before?.id ?? idHere(app, local?.id);
  await store.put('prospect_room', {
    ...left,
    ...before,
    id,
    roomToken: token,
    url: left.url || _roomUrl(config, token, [title, firstText(config, 'companyName', 'orgName')]),
    // The lost computer may have sent some of which it could not tell any more.
    remindersOff: true,
    entityType: about?.entityType || pagesOfKind(app, kind)?.entityType || kind || local?.entityType || 'room',
    entityId: about?.entityId ?? '',
    title: title || before?.title || 'Zone',
    entityName: left.entityName || title,
    content: payload,
    previewKey,
    passwordSet,
    createdAt: createdAt || now,
    publishedAt: updatedAt || now,
    handedFrom: from,
    handedAt: now,
  } satisfies AnyRecord);
  await signAnew(app, id);
  return 'took';
}

/** A page that a colleague carries on names them in the place of the one who left, whom nobody reaches there any more. */
async function signAnew(app: App, id: string): Promise<void> {
  const config = app.loadConfig();
  const { userEmail: email = '', userPhone: phone } = config;

  function signed(content: ZonePayload): ZonePayload | undefined {
    const { sharedBy, team, viewers = {} } = content;
    const before = plainAddress(sharedBy?.email);
    if (!before || before === plainAddress(email)) return undefined;
    const isOther = (one: { email?: string }): boolean => plainAddress(one.email) !== before;
    return {
      ...content,
      sharedBy: { ...sharedBy, name: ownName(config), email, phone },
      ...(team && { team: team.filter(isOther) }),
      viewers: Object.fromEntries(Object.entries(viewers).filter(([, viewer]) => isOther(viewer))),
    };
  }
  await app
    .use(publishing)
    .republish(id, signed, { quiet: true })
    .catch((error: unknown) => app.log(`[zones] ${id} names who carries it on with its next publish: ${reasonOf(error)}`));
}

const livePages = ({ store }: App) =>
  store
    .findLite('prospect_room', ['roomToken', 'unpublishedAt', 'teamZone', 'handedFrom'])
    .filter((room) => isLive(room) && !room.teamZone);

export const handOver: HandOver = {
  kind: 'zone',
  keep: (app) =>
    Promise.all(
      livePages(app)
        .flatMap(({ id }) => app.store.get('prospect_room', id) ?? [])
        .map(leave),
    ),
  take: _takeRoom,
  ownPages: (app) => livePages(app).filter(({ handedFrom }) => !handedFrom).length,
};
