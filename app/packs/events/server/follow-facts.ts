/** An event's new name, day and place reach the mails, sequences and people that tell of it. */
import { isDeepStrictEqual } from 'node:util';
import type { App } from '#core/server/app.ts';
import { tableName } from '#core/shared/records.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { sendQueue } from '#outreach/sequences/server/door.ts';
import type { EventRecord } from '../shared/event.ts';
import { lookOf } from './invite-look.ts';
import { factsIn, mailLookOf, mailOf } from './mail-body.ts';
import { inTemplate, isOfKind, kinds } from './mail-kinds.ts';
import { writeAnew } from './queued-mails.ts';

/** Puts an event's new name in the place of its old one, where that stands as a whole; within a tag it is part of an address. */
function renamed(words: string, old: string, name: string): string {
  const whole = new RegExp(String.raw`<[^<>]*>|(?<![\p{L}\p{N}])${RegExp.escape(old)}(?![\p{L}\p{N}])`, 'gu');
  return words.replace(whole, (found) => (found === old ? name : found));
}

/** Mails of a summer day that were written before the app knew CEST tell its hour in CET. */
function withSummerTime(body: string, facts: readonly string[]): string {
  const [when] = facts.filter((fact) => fact.endsWith(' CEST<'));
  return when ? body.replaceAll(when.replace(/CEST<$/, 'CET<'), () => when) : body;
}

/** Mails that were written before the app told the last day of an event tell its first alone. */
function withLastDay(body: string, before: EventRecord, facts: readonly string[]): string {
  const alone = factsIn({ ...before, endDate: '' });
  return facts.reduce((words, fact, at) => (fact && alone[at] ? words.replaceAll(alone[at], () => fact) : words), body);
}

/** Without what older mails lack: the links that addresses are by themselves, and the lines that an event is online. */
const asBefore = (body: string): string =>
  body
    .replace(/<a href="(?:https:\/\/)?([^"]+)">((?:https:\/\/)?\1)<\/a>/g, '$2')
    .replace(/<div [^<>]*>(?:Online|And online)(?: [^<>]*)?<\/div>/g, '');

/** What the mails of an event are written from. */
const toldOf = (event: EventRecord): string =>
  JSON.stringify([
    ...factsIn(event),
    ...[['name', 'title'], ['eventUrl', 'registrationUrl'], ['description']].map((fields) => firstText(event, ...fields)),
  ]);

/** An invitation that tells what the page tells follows its texts, agenda and answers too. */
function isToldAnew(before: EventRecord, event: EventRecord): boolean {
  const isDesigned = [before, event].every((one) => lookOf(one) === 'invitation');
  return toldOf(before) !== toldOf(event) || (isDesigned && !isDeepStrictEqual(before.pageBlocks, event.pageBlocks));
}

/** The old name and the new one, where there are two. */
type NewName = readonly [old: string, name: string] | undefined;

const change = { actor: 'system', reason: 'the event changed', onlyChanges: true } as const;

/** A mail that was changed by hand keeps its other words; the others are written anew. */
async function changeMails(app: App, before: EventRecord, event: EventRecord, newName: NewName): Promise<void> {
  const [old, now] = [factsIn(before), factsIn(event)];
  // A day or a place may be open again; a link is only ever replaced.
  const moves = old.flatMap((fact, at) =>
    fact && fact !== now[at] && (now[at] || fact.startsWith('>')) ? [[fact, now[at] || '><'] as const] : [],
  );
  const looks = [await mailLookOf(app, before), await mailLookOf(app, event)] as const;
  for (const { id } of await app.store.find('followup', { eventId: event.id })) {
    // Read anew, for its links may have been moved while the others were written.
    const mail = app.store.get('followup', id);
    if (!mail) continue;
    const kind = Object.values(kinds).find((one) => isOfKind(mail, one));
    const [was, is] = looks.map((look) => kind && mailOf(look, kind).body);
    const written = withLastDay(withSummerTime(mail.body ?? '', old), before, old);
    const moved = moves.reduce((text, [from, to]) => text.replaceAll(from, () => to), written);
    const body =
      is && was && asBefore(was) === asBefore(written) ? is : newName ? renamed(moved, xmlText(newName[0]), xmlText(newName[1])) : moved;
    const names = newName && {
      subject: renamed(mail.subject ?? '', ...newName),
      name: renamed(mail.name ?? '', inTemplate(newName[0]), inTemplate(newName[1])),
      eventName: newName[1],
    };
    await app.store.patch('followup', mail.id, { body, ...names }, change);
  }
}

async function renameSequences({ store, use }: App, eventId: string, newName: NonNullable<NewName>): Promise<void> {
  for (const { id, name = '', description = '' } of await store.find('sequence', { eventId })) {
    await store.patch('sequence', id, { name: renamed(name, ...newName), description: renamed(description, ...newName) }, change);
    for (const { id: rowId, sequenceName = '', followupName = '' } of await store.find('scheduled_email', { sequenceId: id })) {
      const names = {
        sequenceName: renamed(sequenceName, ...newName),
        followupName: renamed(followupName, inTemplate(newName[0]), inTemplate(newName[1])),
      };
      await use(sendQueue).change(rowId, ['pending', 'paused', 'handed'], names);
    }
  }
}

/** Those who were met at an event say so under its name. */
async function renameWhereMet({ store }: App, eventId: string, name: string): Promise<void> {
  const contacts = tableName('contact');
  for (const { id } of await store.find(contacts, { sourceEventId: eventId }))
    await store.patch(contacts, id, { sourceEventName: name } as object, change);
}

export async function followFacts(app: App, before: EventRecord, given: EventRecord): Promise<void> {
  // The link to a page that is gone is replaced by the next one's.
  const event = { ...given, eventUrl: firstText(given, 'eventUrl', 'registrationUrl') || firstText(before, 'eventUrl', 'registrationUrl') };
  if (!isToldAnew(before, event)) return;
  const [old, name] = [firstText(before, 'name', 'title'), firstText(event, 'name', 'title')];
  const newName: NewName = old && name && old !== name ? [old, name] : undefined;
  await changeMails(app, before, event, newName);
  if (newName) {
    await renameSequences(app, event.id, newName);
    await renameWhereMet(app, event.id, name);
  }
  await writeAnew(app, event);
}
