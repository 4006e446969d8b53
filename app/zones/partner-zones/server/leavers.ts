import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { notes } from '#book/notes/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { publishing } from '#zones/hub/server/door.ts';
import type { Viewers } from '#zones/hub/shared/payload.ts';
import { workZones } from '#zones/work-zones/server/door.ts';
import { isAddress, personKey } from '#zones/work-zones/shared/rules.ts';
import type { Leaver } from '../shared/partner-zone.ts';
import { removePersonFrom, zonesOf } from './partner-pages.ts';

/** A merge moves people before their pages, and takes their former partner away at its end. */
const settleMs = 30_000;

/** The app may stop before a page is looked at: those who are due stand on it until then. */
async function noteDue(app: App, partnerId: string, leaver: Leaver, isDue: boolean): Promise<void> {
  for (const { id } of await zonesOf(app, partnerId)) {
    const { leavers = [] } = app.store.get('work_zone', id) ?? {};
    if (leavers.some((one) => one.id === leaver.id) === isDue) continue;
    const others = leavers.filter((one) => one.id !== leaver.id);
    await app.store.patch('work_zone', id, { leavers: isDue ? [...others, leaver] : others }, { actor: 'system' });
  }
}

/** Looks at the pages that were due when the app stopped. */
export async function closeDue(app: App): Promise<void> {
  for (const { partnerId = '', leavers = [] } of app.use(workZones).all())
    for (const leaver of leavers) await closePagesOf(app, leaver, partnerId);
}

export async function closePagesOf(app: App, leaver: Leaver, partnerId: string): Promise<void> {
  await closeFor(app, leaver, partnerId);
  await noteDue(app, partnerId, leaver, false);
}

const addressOf = (contact: object | undefined): string => personKey(firstAddress(firstText(contact ?? {}, 'email')));

/** Who works elsewhere reads the accounts of their former firm no more: the new one may be among them. */
async function closeFor(app: App, { id, email }: Leaver, partnerId: string): Promise<void> {
  const { store } = app;
  const [contact, partner] = [store.get('contact', id), accountWith(store, partnerId)];
  const home = contact && accountWith(store, firstText(contact, 'companyId', 'partnerId'));
  if (!home || home.id === partnerId || partner?.type !== 'partner') return;
  let closed = 0;
  for (const page of email ? await zonesOf(app, partnerId) : []) {
    const isOwn = personKey(page.email) === email;
    if (isOwn && page.roomId && !page.unpublishedAt)
      await app.use(publishing).unpublish(page.roomId, `its reader is filed at ${home.name} now`);
    else if (!isOwn && page.readers?.some((reader) => personKey(reader.email) === email)) await removePersonFrom(app, page.id, email);
    else continue;
    closed += 1;
  }
  const text = `${displayName('contact', contact)} works at ${home.name} now, and no longer reads the page with your joint accounts.`;
  if (closed) await app.use(notes).addNoteToEntity('partner', partnerId, { text, system: true });
}

/** A partner that is an ordinary company now has no joint accounts to read of. */
async function closeAll(app: App, partnerId: string): Promise<void> {
  for (const { roomId, unpublishedAt } of await zonesOf(app, partnerId))
    if (roomId && !unpublishedAt) await app.use(publishing).unpublish(roomId, 'they are no partner any more');
}

export async function noteLeavers({ action, table, record, previous }: Write, app: App): Promise<void> {
  if (table === 'partner' && action === 'delete' && app.store.get('company', record.id))
    app.after('the pages of a former partner', 0, () => closeAll(app, record.id));
  const before = table === 'contact' && action === 'update' ? firstText(previous ?? {}, 'partnerId') : '';
  if (!before) return;
  // Who goes to another firm often gets another address in the same moment.
  const leaver = { id: record.id, email: addressOf(previous) };
  if (before === record['partnerId']) return readdress(app, before, leaver.email, addressOf(record));
  app.after('the pages of who left a partner', settleMs, () => closePagesOf(app, leaver, before));
  await noteDue(app, before, leaver, true);
}

/** A partner’s person has another address on file: their page and its mails go there, and their link stays. */
async function readdress(app: App, partnerId: string, from: string, to: string): Promise<void> {
  const zones = app.use(workZones);
  if (!from || from === to || !isAddress(to)) return;
  for (const page of await zonesOf(app, partnerId)) {
    const isOwn = personKey(page.email) === from;
    // Who has a page under the new address as well goes on with both.
    if (isOwn ? zones.find(to) : !page.readers?.some((reader) => personKey(reader.email) === from)) continue;
    await readdressReader(app, page.roomId ?? '', from, to);
    await zones.change(page, ({ readers }) =>
      isOwn ? { email: to } : { readers: readers?.map((one) => (personKey(one.email) === from ? { ...one, email: to } : one)) },
    );
  }
}

/** Where the cloud can't be told, the next publish does it, by the reference that is kept here. */
async function readdressReader({ store, use, log }: App, roomId: string, from: string, email: string): Promise<void> {
  const readers = (): Viewers => store.get('prospect_room', roomId)?.content?.viewers ?? {};
  const [ref] = Object.entries(readers()).find(([, reader]) => personKey(reader.email) === from) ?? [];
  if (!ref) return;
  await use(publishing)
    .readdress(roomId, ref, email)
    .catch(async (error: unknown) => {
      log(`[zones] a partner’s reader of ${roomId}: ${reasonOf(error)}`);
      const content = { ...store.get('prospect_room', roomId)?.content, viewers: { ...readers(), [ref]: { ...readers()[ref], email } } };
      await store.patch('prospect_room', roomId, { content });
    });
}
