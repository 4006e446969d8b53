import { type RecordTypes, tableName } from '#core/shared/records.ts';
import { request, type Refused, type Route } from '#core/shared/route.ts';
import { companyCore } from '#book/companies/shared/company-core.ts';
import { updateContact } from '#book/contacts/shared/contact-routes.ts';
import { contactMerge } from '#book/contacts/shared/merge.ts';
import { createActivity, settleActivity } from '#day/calendar/shared/activity-routes.ts';
import { readLayout, saveLayout } from '#book/record-page/shared/layout-routes.ts';
import { saveUpload } from '#book/imports/shared/upload.ts';
import { filledLists, saveList } from '#book/lists/shared/list-routes.ts';
import { editNote } from '#book/notes/shared/note-routes.ts';
import { bulkTags, bulkUpdate } from '#book/records/shared/bulk-routes.ts';
import { dupesMerge } from '#book/records/shared/duplicates.ts';
import { oneRecord, recordList, removeRecord, saveRecord } from '#book/records/shared/record-routes.ts';
import { documentFile, fileDocument, refileDocument, renameDocument } from '#book/documents/shared/document.ts';
import { recordSearch } from '#book/search/shared/record-search.ts';
import { searchAll } from '#book/search/shared/search-all.ts';
import { readConfig, writeConfig } from '#frame/settings/shared/config-routes.ts';
import type { RunningApp } from '../kit/app.ts';
import type { Chance } from './chance.ts';
import { outwardActs, type Outside } from './outside.ts';
import type { Promises, Written } from './promises.ts';

/** One who uses the app through its routes, with records of their own, so that no two answer for one field. */
export interface Hand {
  app: RunningApp;
  name: string;
  chance: Chance;
  promises: Promises;
  /** Where mails, pages and records go. */
  outside: Outside;
  /** Hears of each refusal. */
  refused(where: string, sentence: string): void;
}

type Type = 'company' | 'contact' | 'opportunity';
export type Act = (count: number) => Promise<unknown>;

/** Everything that the hand may do next. */
export function actsOf(hand: Hand): Act[] {
  const { app, name, chance, promises, refused, outside } = hand;
  const own: Record<Type, string[]> = { company: [], contact: [], opportunity: [] };
  const notes: string[] = [];
  const tasks: string[] = [];
  const files: string[] = [];
  /** Merges that were refused, or never answered, to be pressed again. */
  const unmerged: (() => Promise<boolean>)[] = [];
  const json = { 'content-type': 'application/json' };

  /** The answer; nothing when the server died over it or refused. */
  async function ask<Sent, Answer>(route: Route<Sent, Answer>, sent: Sent, body?: string): Promise<Exclude<Answer, Refused> | undefined> {
    const { path, body: usual } = request(body === undefined ? route : { ...route, method: 'GET' }, sent);
    const given = body ?? usual;
    try {
      const reply = await app.request(path, { method: route.method, ...(given !== undefined && { body: given, headers: json }) });
      const answer = (await reply.json()) as { ok?: boolean; error?: string };
      if (reply.ok && answer.ok !== false) return answer as Exclude<Answer, Refused>;
      refused(`${route.method} ${route.path}`, answer.error ?? `status ${reply.status}`);
    } catch {}
    return undefined;
  }
  async function write<Sent, Answer>(route: Route<Sent, Answer>, sent: Sent, written: Written[], body?: string): Promise<boolean> {
    const isKept = (await ask(route, sent, body)) !== undefined;
    for (const one of written) promises.note(one, isKept);
    return isKept;
  }
  /** The answer; for a record that is gone, one without it. */
  async function read(path: string): Promise<any> {
    const reply = await app.request(path);
    const answer = (await reply.json()) as { error?: string };
    if (!reply.ok && reply.status !== 404) throw new Error(`${path} can’t be read: ${answer.error}`);
    return answer;
  }
  function field(type: keyof RecordTypes, id: string, key: string, value: unknown): Written {
    const { path } = request(oneRecord, { type: tableName(type), id });
    return { place: `${type} ${id} ${key}`, value, read: async () => (await read(path)).record?.[key] };
  }
  const some = (type: Type): string => chance.pick(own[type]) ?? '';

  const nameField = { company: 'companyName', contact: 'firstName', opportunity: 'name' } as const;
  async function create(type: Type, count: number): Promise<void> {
    const id = `${name}-${type}-${count}`;
    const called = `${type} ${name} ${count}`;
    const fields = { id, [nameField[type]]: called, ...(type === 'contact' && { email: `${id}@example.com`, companyId: some('company') }) };
    if (await write(saveRecord, { type: tableName(type), record: fields }, [field(type, id, nameField[type], called)])) own[type].push(id);
  }

  return [
    ...outwardActs(hand, outside, ask, () => some('company')),
    (count) => create('company', count),
    (count) => create('contact', count),
    (count) => create('opportunity', count),
    async (count) => {
      const id = some('company');
      if (id)
        await write(companyCore, { id, fields: { companyDescription: `About ${count}` } }, [
          field('company', id, 'companyDescription', `About ${count}`),
        ]);
    },
    async (count) => {
      const contactId = some('contact');
      if (contactId)
        await write(updateContact, { contactId, updates: { jobTitle: `Buyer ${count}` } }, [
          field('contact', contactId, 'jobTitle', `Buyer ${count}`),
        ]);
    },
    async (count) => {
      const id = `${name}-note-${count}`;
      const text = `Spoke about ${count}. `.repeat(1 + chance.below(300)).trim();
      const note = { id, entityType: 'company', entityId: some('company'), text, date: new Date().toISOString() };
      if (await write(saveRecord, { type: tableName('note'), record: note }, [field('note', id, 'text', text)])) notes.push(id);
    },
    async (count) => {
      const id = chance.pick(notes);
      const text = `Spoke again about ${count}`;
      if (id) await write(editNote, { id, text, noteType: 'note', isTranscript: false, date: '' }, [field('note', id, 'text', text)]);
    },
    async (count) => {
      const made = await ask(createActivity, {
        action: 'create',
        activity: { activityType: 'task', subject: `Call ${name} ${count}`, dueDate: '2030-01-01', companyId: some('company') },
      });
      if (!made) return;
      const { id } = made.activity;
      promises.note(field('activity', id, 'subject', `Call ${name} ${count}`), true);
      tasks.push(id);
    },
    async () => {
      const activityId = chance.pick(tasks);
      if (activityId) await write(settleActivity, { action: 'complete', activityId }, [field('activity', activityId, 'status', 'done')]);
    },
    async (count) => {
      const layout = [{ type: 'notes', enabled: true, x: 1, y: 1 + (count % 50), w: 6, h: 2 }];
      const type = `${name}_type`;
      const { path } = request(readLayout, { type });
      await write(saveLayout, { type, layout }, [
        { place: `layout ${type}`, value: layout[0]?.y, read: async () => (await read(path)).layout?.[0]?.y },
      ]);
    },
    async (count) => {
      const key = `chaos-${name}`;
      await write(writeConfig, { [key]: count }, [{ place: key, value: count, read: async () => (await read(readConfig.path))[key] }]);
    },
    async (count) => {
      const list = `List ${name} ${count}`;
      const items = [{ name: 'One', url: 'https://one.example', domain: 'one.example', note: '' }];
      const find = async (): Promise<boolean> => (await read(filledLists.path)).lists.some((one: { name: string }) => one.name === list);
      // A refused list may not be there, an acknowledged one must be.
      if (await ask(saveList, { name: list, items })) promises.note({ place: list, value: true, read: find }, true);
    },
    async (count) => {
      const ids = own.company.slice(-20);
      const value = `City ${count}`;
      if (!ids.length) return;
      const done = await ask(bulkUpdate, { type: tableName('company'), ids, field: 'companyCity', mode: 'set', value });
      for (const [at, id] of ids.entries()) {
        const result = done?.results[at];
        promises.note(field('company', id, 'companyCity', value), result?.ok === true);
        if (result?.error) refused('one of a bulk update', result.error);
      }
    },
    async (count) => {
      const ids = own.contact.slice(-20);
      if (ids.length) await ask(bulkTags, { type: tableName('contact'), ids, add: [`tag ${count}`], remove: [] });
    },
    async (count) => {
      const rows = Array.from({ length: 1 + chance.below(60) }, (_, at) => ({
        companyName: `Imported ${name} ${count} ${at}`,
        companyUrl: `https://i${name}-${count}-${at}.example`,
      }));
      const done = await ask(
        saveUpload,
        { type: tableName('company'), source: `${name}.csv`, total: rows.length },
        rows.map((row) => JSON.stringify(row)).join('\n'),
      );
      const find = async (): Promise<number> =>
        (await read(request(recordList, { type: tableName('company') }).path)).records.filter((one: { companyName?: string }) =>
          one.companyName?.startsWith(`Imported ${name} ${count} `),
        ).length;
      if (done) promises.note({ place: `import ${name} ${count}`, value: done.summary.created, read: find }, true);
    },
    async () => {
      const [fromId, intoId] = [own.contact[0], own.contact.at(-1)];
      if (!fromId || !intoId || fromId === intoId) return;
      const gone = field('contact', fromId, 'id', undefined);
      // The merge may fill what the kept one lacks, so the merged one's fields are no longer looked for.
      for (const key of ['firstName', 'jobTitle']) promises.forget(field('contact', fromId, key, undefined).place);
      own.contact.shift();
      if (!(await write(contactMerge, { fromId, intoId }, [gone]))) promises.forget(gone.place);
      promises.forget(field('contact', intoId, 'jobTitle', undefined).place);
    },
    async () => {
      const id = own.opportunity.shift();
      if (!id) return;
      if (
        await write(removeRecord, { type: tableName('opportunity'), action: 'delete', id }, [field('opportunity', id, 'name', undefined)])
      )
        return;
    },
    async (count) => {
      const entityId = some('company');
      if (!entityId) return;
      const text = `File ${count}\n`.repeat(1 + chance.below(20_000));
      const done = await ask(
        fileDocument,
        { entityType: 'company', entityId, filename: `${name}-${count}.txt`, mimeType: 'text/plain' },
        text,
      );
      if (!done) return;
      const { path } = request(documentFile, { id: done.document.id });
      promises.note(
        { place: `file ${done.document.id}`, value: text.length, read: async () => (await (await app.request(path)).text()).length },
        true,
      );
      promises.note(field('document', done.document.id, 'filename', done.document.filename), true);
      promises.note(field('document', done.document.id, 'entityId', entityId), true);
      files.push(done.document.id);
    },
    async (count) => {
      const id = chance.pick(files);
      const filename = `Renamed ${count}.txt`;
      if (id) await write(renameDocument, { id, filename }, [field('document', id, 'filename', filename)]);
    },
    async () => {
      const [docId, entityId] = [chance.pick(files), some('company')];
      if (docId && entityId)
        await write(refileDocument, { docId, entityType: 'company', entityId }, [field('document', docId, 'entityId', entityId)]);
    },
    async (count) => {
      // Two records of one account, the second with a person, a note and a file.
      const [keepId, goesId] = [`${name}-kept-${count}`, `${name}-double-${count}`];
      const [contactId, noteId] = [`${goesId}-person`, `${goesId}-note`];
      const under = { entityType: 'company', entityId: goesId };
      const text = `Said to ${name} ${count}`;
      for (const [type, record] of [
        ['company', { id: keepId, companyName: `Kept ${name} ${count}` }],
        ['company', { id: goesId, companyName: `Double ${name} ${count}` }],
        ['contact', { id: contactId, firstName: contactId, companyId: goesId }],
        ['note', { id: noteId, ...under, text }],
      ] as const)
        if (!(await ask(saveRecord, { type: tableName(type), record }))) return;
      const filed = await ask(fileDocument, { ...under, filename: `${goesId}.txt`, mimeType: 'text/plain' }, text);
      if (!filed) return;
      const places = (companyId: string): Written[] => [
        field('contact', contactId, 'companyId', companyId),
        field('note', noteId, 'entityId', companyId),
        field('document', filed.document.id, 'entityId', companyId),
      ];
      for (const one of [...places(goesId), field('company', goesId, 'id', goesId)]) promises.note(one, true);
      const merge = async (): Promise<boolean> => {
        const done = await ask(dupesMerge, { type: tableName('company'), keepId, mergeIds: [goesId] });
        for (const error of done?.errors ?? []) refused('a merge', error);
        const isMerged = done?.errors.length === 0;
        for (const one of [...places(keepId), field('company', goesId, 'id', undefined)]) promises.note(one, isMerged);
        return isMerged;
      };
      if (!(await merge())) unmerged.push(merge);
    },
    async () => {
      const merge = unmerged.shift();
      if (merge && !(await merge())) unmerged.push(merge);
    },
    () => ask(searchAll, { q: `about ${chance.below(100)}` }),
    () => ask(recordSearch, { q: `${name} ${chance.below(100)}` }),
    () => ask(recordList, { type: tableName(chance.pick(['company', 'contact', 'note', 'opportunity'] as const)) }),
  ];
}
