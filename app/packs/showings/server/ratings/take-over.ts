// The rating pages of a lost computer go on at the one that replaces it, under the links that their buyers have.
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { buyers, personKeys } from '#packs/homes/server/door.ts';
import type { HandOver, Inheritance, Taken } from '#team/policy/server/door.ts';
import { pageAddress } from '#zones/links/shared/page-links.ts';
import { previewKey } from '../../shared/rating-page.ts';
import { agentRef, askService } from './publish.ts';

const type = 'showing_day';

/** Whose keys these are, by contact. */
async function contactsOf(app: App, dayId: string, keys: readonly string[]): Promise<Map<string, string>> {
  const { _zevirPersonKey } = app.use(personKeys);
  const [open, found] = [new Set(keys), new Map<string, string>()];
  const look = (id: string): void => {
    const key = _zevirPersonKey(id);
    if (open.delete(key)) found.set(id, key);
  };
  for (const { id } of app.use(buyers)._bzBuyers(dayId)) look(id);
  // Somebody may have been taken off the day since.
  for (const { id } of open.size ? await app.store.findLiteSoon('contact', []) : []) {
    if (!open.size) break;
    await pause();
    look(id);
  }
  return found;
}

export async function _takeZevir(app: App, token: string, { from }: Inheritance): Promise<Taken> {
  const { store } = app;
  if (store.findLite(type, ['zevirToken']).some(({ zevirToken }) => zevirToken === token)) return 'have';
  const { dayId, agentKey, closedAt, payload } = await askService(app, 'takeover', { zevir: token });
  if (!store.get(type, dayId)) return 'wait';
  const config = app.loadConfig();
  // The agent's key was made of the address that they had at the lost computer.
  const agent = agentKey || app.use(personKeys)._zevirPersonKey(agentRef(config.userEmail ?? ''));
  const linkOf = (key: string): string => `${pageAddress(config, 'zevir')}?r=${token}&p=${key}`;
  const people = await contactsOf(
    app,
    dayId,
    payload.people.filter((key) => key !== agent),
  );
  await store.patch(type, dayId, {
    zevirToken: token,
    agentKey: agent,
    zevirAgentUrl: linkOf(agent),
    zevirPreviewUrl: linkOf(previewKey),
    zevirClosedAt: closedAt,
    zevirLinks: Object.fromEntries([...people].map(([id, key]) => [id, linkOf(key)])),
    zevirHandedFrom: from,
    pageInstallId: config.installId,
  });
  return 'took';
}

const pages = ({ store }: App) => store.findLite(type, ['zevirToken', 'zevirHandedFrom']).filter(({ zevirToken }) => zevirToken);

export const handOver: HandOver = {
  kind: 'Vozi Zevir',
  keep: (app) => pages(app).map(({ zevirToken }) => String(zevirToken)),
  take: _takeZevir,
  ownPages: (app) => pages(app).filter(({ zevirHandedFrom }) => !zevirHandedFrom).length,
};
