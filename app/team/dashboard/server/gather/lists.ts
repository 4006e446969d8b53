// What else the team added in a stretch of time: contacts, leads, notes and mails.
import type { App } from '#core/server/app.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { notByUser, textOf } from '#book/notes/shared/note.ts';
import { mailIndex } from '#mail/mailbox/server/door.ts';
import type { TeamEntry } from '#team/sync/shared/journal.ts';
import type { Window } from '../../shared/windows.ts';
import type { Rep } from '../roster.ts';
import type { Accounts } from './accounts.ts';
import { ms, text, within } from './values.ts';

export interface Happened {
  at: number;
  rep: Rep;
  company: string;
}
export interface Lists {
  contacts: (Happened & { name: string; email: string; jobTitle: string; source: string })[];
  leads: (Happened & { name: string; source: string })[];
  notes: (Happened & { title: string; text: string; evaluated: boolean })[];
  mails: (Happened & { sequence: string; step: number })[];
}
export const noLists = (): Lists => ({ contacts: [], leads: [], notes: [], mails: [] });

/** What the user added in the time. */
export async function ownLists({ store, use }: App, window: Window, rep: Rep, accounts: Accounts): Promise<Lists> {
  const lists = noLists();
  const isOwn = (row: { syncedFromInstall?: unknown; companyId?: unknown; partnerId?: unknown }): boolean =>
    !row.syncedFromInstall && accounts.isWork(row.companyId || row.partnerId) && accounts.isTold(row);
  const contactFields = [
    'createdAt',
    'syncedFromInstall',
    'companyId',
    'partnerId',
    'company',
    'name',
    'email',
    'jobTitle',
    'title',
    'source',
  ] as const;
  await eachInSteps(await store.findLiteSoon('contact', contactFields), (row) => {
    const at = ms(row.createdAt);
    if (!within(window, at) || !isOwn(row)) return;
    const company = accounts.nameOf(row.companyId || row.partnerId) || text(row.company);
    lists.contacts.push({
      at,
      rep,
      company,
      name: text(row.name),
      email: text(row.email),
      jobTitle: text(row.jobTitle) || text(row.title),
      source: text(row.source),
    });
  });
  await eachInSteps(
    await store.findLiteSoon('lead', ['convertedAt', 'converted', 'syncedFromInstall', 'companyId', 'company', 'name', 'source']),
    (row) => {
      const at = ms(row.convertedAt);
      if (row.converted && within(window, at) && isOwn(row))
        lists.leads.push({
          at,
          rep,
          company: accounts.nameOf(row.companyId) || text(row.company),
          name: text(row.name),
          source: text(row.source),
        });
    },
  );
  const written: string[] = [];
  await eachInSteps(await store.findLiteSoon('note', ['createdAt', 'companyId', ...notByUser]), (row) => {
    if (within(window, ms(row.createdAt)) && !notByUser.some((mark) => row[mark]) && isOwn(row)) written.push(row.id);
  });
  await eachInSteps(written, (id) => {
    const note = store.get('note', id);
    if (!note || !accounts.isTold(note)) return;
    const { title = '', companyId, createdAt, aiEvaluation } = note;
    lists.notes.push({
      at: ms(createdAt),
      rep,
      company: accounts.nameOf(companyId),
      title,
      text: textOf(note).slice(0, 400),
      evaluated: Boolean(aiEvaluation),
    });
  });
  await eachInSteps(await use(mailIndex).mails(), ({ id, at, snt, acct }) => {
    if (!snt || !acct || !within(window, ms(at)) || !accounts.isWork(acct) || !accounts.isTold({ id: acct })) return;
    const [sent] = store.findLiteIds('email_send', ['sequenceName', 'stepNum'], [id]);
    const [sequence, step] = [text(sent?.sequenceName), Number(sent?.stepNum) || 0];
    lists.mails.push({ at: ms(at), rep, company: accounts.nameOf(acct), sequence, step });
  });
  return lists;
}

/** Puts an entry of a colleague's into the list that it belongs to. */
export function addEntry(lists: Lists, { kind, entityRef, payload, t: at }: TeamEntry, rep: Rep): void {
  const { name = '', email = '', company = '' } = entityRef;
  const of = { at, rep, company };
  if (kind === 'contact_new') lists.contacts.push({ ...of, name, email, jobTitle: text(payload['title']), source: '' });
  if (kind === 'lead_converted') lists.leads.push({ ...of, name, source: text(payload['source']) });
  if (kind === 'note')
    lists.notes.push({
      ...of,
      title: text(payload['title']),
      text: text(payload['body']) || text(payload['aiEvaluation']),
      evaluated: Boolean(payload['aiEvaluation']),
    });
  if (kind === 'email_out') lists.mails.push({ ...of, sequence: text(payload['sequenceName']), step: Number(payload['stepNum']) || 0 });
}
