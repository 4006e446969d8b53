// Who no longer works at a customer reads that customer's pages as a stranger would.
import type { App } from '#core/server/app.ts';
import { retries, type Retried } from '#core/server/retries.ts';
import type { Write } from '#core/server/store.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { isInactive } from '#book/contacts/shared/contact-status.ts';
import { notes } from '#book/notes/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { ZonePayload } from '../shared/payload.ts';
import { accountOf } from './account-of.ts';
import { publishing, zoneDesk } from './door.ts';
import { nextBuild } from './next-build.ts';

/** A merge moves people before the pages of their account, and a slip is put right by then. */
const settleMs = 30_000;

const plain = (text: string = ''): string => text.trim().toLowerCase();

/** Sections that were for them alone stay theirs, and so show to nobody. */
function without(content: ZonePayload, ref: string): ZonePayload {
  const { [ref]: gone, ...viewers } = content.viewers ?? {};
  const isGone = ({ name, email }: { name?: string; email?: string }): boolean =>
    gone?.email ? plain(email) === plain(gone.email) : name === gone?.name;
  return {
    ...content,
    viewers,
    contacts: content.contacts?.filter((one) => !isGone(one)),
    contactIds: content.contactIds?.filter((id) => id !== gone?.id),
  };
}

/** Takes a person off the live pages of an account where they worked, unless they are back by now. Throws where one still has them. */
export async function takeOffPages(app: App, contactId: string, accountId: string): Promise<void> {
  const { store } = app;
  const contact = store.get('contact', contactId);
  const isThere = contact?.companyId === accountId || !contact?.companyId;
  if (!contact || (isThere && !isInactive(contact))) return;
  const titles: string[] = [];
  let failed = '';
  const rows = await app.use(zoneDesk).rows();
  for (const { id } of rows.filter((row) => row.published && !row.teamZone && row.contactIds?.includes(contactId))) {
    const zone = store.get('prospect_room', id);
    const [ref] = Object.entries(zone?.content?.viewers ?? {}).find(([, one]) => one.id === contactId) ?? [];
    // A page about the person themselves stays theirs.
    if (!zone || !ref || zone.entityId === contactId || accountOf(app, zone)?.id !== accountId) continue;
    try {
      const contactIds = zone.contactIds?.filter((one) => one !== contactId);
      const change = (content: ZonePayload): ZonePayload => ({ ...without(content, ref), publishedAt: nextBuild(app, content) });
      await app.use(publishing).republish(id, change, { fields: { contactIds }, quiet: true });
      titles.push(zone.title || 'The page');
    } catch (error) {
      failed = reasonOf(error);
      app.log(`[zones] a reader who left is still on ${id}: ${failed}`);
    }
  }
  const text = `${displayName('contact', contact)} is not there any more, and was taken off “${titles.join('”, “')}”.`;
  if (titles.length) await app.use(notes).addNoteToEntity('company', accountId, { text, system: true });
  if (failed) throw new Error(failed);
}

/** The user may be without a network when they hear that somebody has left. */
export const leaving: Retried<{ contactId: string; accountId: string }> = {
  kind: 'zone reader who left',
  attempt: ({ contactId, accountId }, app) => takeOffPages(app, contactId, accountId),
};

export function followLeaver({ action, table, record, previous }: Write, app: App): void {
  if (table !== 'contact' || action !== 'update' || !previous || !app.store.count('prospect_room')) return;
  const [before, now] = [firstText(previous, 'companyId'), firstText(record, 'companyId')];
  const hasLeft = (now && now !== before) || (isInactive(record) && !isInactive(previous));
  if (!before || !hasLeft) return;
  const again = (): Promise<unknown> =>
    app.use(retries).ensure(leaving, `${record.id} ${before}`, { contactId: record.id, accountId: before });
  app.after('the pages of who left a customer', settleMs, () => takeOffPages(app, record.id, before).catch(again));
}
