import type { App } from '#core/server/app.ts';
import { eachInSteps, pause } from '#core/server/pause.ts';
import { addressesHeld, addressFields } from '#book/contacts/shared/other-addresses.ts';
import { comparableName } from '#book/records/shared/comparable.ts';
import { text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { setMember } from './deal-people.ts';

/** Tells of any id whether it is a person's here, for some deals or for a pass over all. */
async function makeIsOnFile({ store }: App, isForAll: boolean): Promise<(id: string) => boolean> {
  if (!isForAll) return (id) => store.get('contact', id) !== null;
  const known = new Set((await store.findLiteSoon('contact', [])).map(({ id }) => id));
  return (id) => known.has(id);
}

/**
 * Puts the person on a deal whom it names and has no link to, or one to nobody here, as in the list of another computer: on all deals, or on some. An address tells who it is, else the
 * name among the people of the deal's company. Where two are called that nobody can tell, and the deal stays as it is. One that
 * is linked and not named, as other systems hand deals over, is named too.
 */
export async function joinPeople(app: App, ids?: readonly string[]): Promise<void> {
  const { store } = app;
  const fields = ['contactId', 'contactName', 'contactEmail', 'companyId'] as const;
  const alone: [id: string, key: string][] = [];
  const unnamed: [id: string, contactId: string][] = [];
  const isOnFile = await makeIsOnFile(app, !ids);
  await eachInSteps(ids ? store.findLiteIds('opportunity', fields, ids) : await store.findLiteSoon('opportunity', fields), (deal) => {
    const [email, name] = [text(deal.contactEmail).toLowerCase(), comparableName(text(deal.contactName))];
    if ((email || name) && !(deal.contactId && isOnFile(text(deal.contactId))))
      alone.push([deal.id, email || `${name} at ${text(deal.companyId)}`]);
    if (deal.contactId && !email && !name) unnamed.push([deal.id, text(deal.contactId)]);
  });
  for (const [id, contactId] of unnamed) {
    const person = store.get('contact', contactId);
    if (person && displayName('contact', person)) await setMember(store, id, contactId, true);
    const due = pause();
    if (due) await due;
  }
  if (!alone.length) return;

  const wanted = new Set(alone.map(([, key]) => key));
  const found = new Map<string, string | null>();
  const people = await store.findLiteSoon('contact', [...addressFields, 'firstName', 'lastName', 'name', 'companyId']);
  await eachInSteps(people, (person) => {
    const name = comparableName(displayName('contact', person));
    for (const key of new Set([...addressesHeld(person), `${name} at ${text(person.companyId)}`, `${name} at `]))
      if (wanted.has(key)) found.set(key, found.has(key) ? null : person.id);
  });
  for (const [id, key] of alone) {
    const contactId = found.get(key);
    if (contactId) await setMember(store, id, contactId, true);
    const due = pause();
    if (due) await due;
  }
}
