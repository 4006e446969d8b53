import type { App } from '#core/server/app.ts';
import type { Write } from '#core/server/store.ts';
import { firstAddress } from '#core/shared/header-addresses.ts';
import { accountWith } from '#book/companies/server/door.ts';
import { notes } from '#book/notes/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { publishing } from '#zones/hub/server/door.ts';
import { workZones } from '#zones/work-zones/server/door.ts';
import { personKey } from '#zones/work-zones/shared/rules.ts';
import { removePersonFrom, zonesOf } from './partner-pages.ts';

/** A merge moves people before their pages, and takes their former partner away at its end. */
const settleMs = 30_000;

/** The app may stop before a page is looked at: those who are due stand on it until then. */
async function noteDue(app: App, partnerId: string, contactId: string, isDue: boolean): Promise<void> {
  for (const { id } of await zonesOf(app, partnerId)) {
    const { leavers = [] } = app.store.get('work_zone', id) ?? {};
    if (leavers.includes(contactId) === isDue) continue;
    const others = leavers.filter((one) => one !== contactId);
    await app.store.patch('work_zone', id, { leavers: isDue ? [...others, contactId] : others }, { actor: 'system' });
  }
}

/** Looks at the pages that were due when the app stopped. */
export async function closeDue(app: App): Promise<void> {
  for (const { partnerId = '', leavers = [] } of app.use(workZones).all())
    for (const contactId of leavers) await closePagesOf(app, contactId, partnerId);
}

export async function closePagesOf(app: App, contactId: string, partnerId: string): Promise<void> {
  await closeFor(app, contactId, partnerId);
  await noteDue(app, partnerId, contactId, false);
}

/** Who works elsewhere reads the accounts of their former firm no more: the new one may be among them. */
async function closeFor(app: App, contactId: string, partnerId: string): Promise<void> {
  const { store } = app;
  const [contact, partner] = [store.get('contact', contactId), accountWith(store, partnerId)];
  const home = contact && accountWith(store, firstText(contact, 'companyId', 'partnerId'));
  if (!home || home.id === partnerId || partner?.type !== 'partner') return;
  const email = personKey(firstAddress(contact.email ?? ''));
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
  if (!before || before === record['partnerId']) return;
  app.after('the pages of who left a partner', settleMs, () => closePagesOf(app, record.id, before));
  await noteDue(app, before, record.id, true);
}
