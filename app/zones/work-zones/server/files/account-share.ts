// The zones of one account, and the files that it gives to all of them.
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { nameOf } from '#book/documents/shared/document.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { extOf } from '#day/briefs/shared/doc-digest.ts';
import { bounded, mostFiles, shareIdOf, type AccountZones, type ShareChoice } from '../../shared/files/account-share.ts';
import { workZones } from '../door.ts';
import { choices } from './files.ts';

const kindOf = ({ lens, partnerId }: { lens: string; partnerId: string }): string =>
  partnerId ? 'Partner Zone' : lens === 'manager' ? 'Sales Zone' : 'Work Zone';

async function filesOf(app: App, cid: string, name: string): Promise<Omit<AccountZones['docs'][number], keyof ShareChoice>[]> {
  const own = (await choices(app, new Map([[cid, name]]))).filter(({ group }) => group);
  return own
    .map(({ doc }) => ({
      id: doc.id,
      name: nameOf(doc),
      ext: extOf(nameOf(doc)),
      at: doc.uploadedAt || doc.createdAt || '',
      hasText: (doc.textLength ?? doc.extractedText?.length ?? 0) > 0,
    }))
    .sort((a, b) => b.at.localeCompare(a.at));
}

export async function stateOf(app: App, cid: string): Promise<AccountZones> {
  const company = app.store.get('company', cid);
  if (!company) throw new Refusal('That account is not on file any more.');
  const name = displayName('company', company);
  const { show, ask, partners } = bounded(app.store.get('account_share', shareIdOf(cid)));
  const zones = (await app.use(workZones).list()).filter(({ accounts }) => accounts.some((one) => one.cid === cid));
  return {
    ok: true,
    cid,
    name,
    zones: zones.map((zone) => ({
      id: zone.id,
      // Each of a partner's people has a page of their own.
      name: [zone.partnerName, zone.name || zone.email].filter(Boolean).join(' · '),
      kind: kindOf(zone),
      live: Boolean(zone.roomId) && !zone.unpublishedAt,
      publishedAt: zone.publishedAt,
    })),
    docs: (await filesOf(app, cid, name)).map((doc) => ({
      ...doc,
      show: show.includes(doc.id),
      ask: ask.includes(doc.id),
      partners: partners.includes(doc.id),
    })),
  };
}

export async function save(app: App, { cid, ...given }: { cid: string } & ShareChoice): Promise<AccountZones> {
  const { docs } = await stateOf(app, cid);
  const own = (ids: readonly string[]): string[] => ids.filter((id) => docs.some((doc) => doc.id === id));
  const owned = { show: own(given.show), ask: own(given.ask), partners: own(given.partners) };
  const longest = Math.max(...Object.values(owned).map((ids) => new Set(ids).size));
  if (longest > mostFiles) throw new Refusal(`At most ${mostFiles} files can be ticked in a column, and one has ${longest}.`);
  const choice = bounded(owned);
  await app.store.put('account_share', { id: shareIdOf(cid), companyId: cid, ...choice });
  return stateOf(app, cid);
}
