import type { App } from '#core/server/app.ts';
import { comparable } from '#book/records/shared/comparable.ts';
import type { NotProspect } from '#outreach/automations/server/door.ts';
import type { EmailTrack } from '#outreach/tracking/shared/track.ts';

/** How a zone knows the reader of a mail: `team`, `partner`, `buyer`, or empty. Somebody listed twice is of the owner's side. */
async function zoneViewerKind({ store }: App, { toKey, to, entityId = '' }: EmailTrack): Promise<string> {
  const address = comparable(toKey || to?.[0]);
  const zones = address && entityId ? await store.find('prospect_room', { entityId }) : [];
  const all = zones.flatMap(({ content }) => Object.values(content?.viewers ?? {}));
  const kinds = all.filter(({ email }) => comparable(email) === address).map(({ kind }) => comparable(kind) || 'buyer');
  return kinds.findLast((kind) => kind === 'team' || kind === 'partner') ?? kinds[0] ?? '';
}

/** An invitation to a zone that went to somebody of the owner's side. */
export async function notZoneTeam(row: EmailTrack, _person: unknown, app: App): Promise<NotProspect | null> {
  if (comparable(row.via) !== 'zone_invite' || row.viewerKind) return null;
  const kind = await zoneViewerKind(app, row);
  return kind && kind !== 'buyer' ? { why: 'zone-team', label: `${kind === 'partner' ? 'a partner' : 'your team'} on the zone` } : null;
}
