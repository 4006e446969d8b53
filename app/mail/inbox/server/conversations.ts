/** Which conversation each of all stored messages belongs to. Worked out in steps, and again only when mail comes or goes. */
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { LargeMap } from '#core/server/large-map.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy, watchFields } from '#core/server/perf/table-watch.ts';
import type { Write } from '#core/server/store.ts';
import { mailIndex } from '#mail/mailbox/server/door.ts';
import type { IndexedMail } from '#mail/mailbox/shared/inbox-lists.ts';
import { _inboxCleanSubject, _mailGroupThreads, _mailMsgIds, bare, sets, type Groupable } from '../shared/turns/threads.ts';

export interface Conversations {
  /** Gives the same text for the ids of one conversation. */
  keys(): Promise<(id: string) => string>;
  /** Gives the ids of all that stand in one conversation with a message, its own too. */
  threads(): Promise<(id: string) => readonly string[]>;
  noteWrite(write: Write): void;
}
export const conversations: Service<Conversations> = service('conversations');

function groupable({ id, at, dir, subject, addr, msgid, irt, root }: IndexedMail): Groupable {
  return { id, at, dir, subject, addr, messageId: msgid, inReplyTo: irt, references: root };
}

/** Heaps of mail that share an id, or a subject and a person. No conversation spans two, so each can be grouped by itself. */
async function heapsOf(mails: readonly IndexedMail[]): Promise<Iterable<IndexedMail[]>> {
  const { find, join } = sets(mails.length);
  const firstWith = new Map<string, number>();
  await eachInSteps(mails.entries(), ([at, mail]) => {
    for (const tie of [..._mailMsgIds(groupable(mail)).map(bare), `${mail.addr} ${_inboxCleanSubject(mail.subject).toLowerCase()}`]) {
      const first = firstWith.get(tie);
      if (first === undefined) firstWith.set(tie, at);
      else join(at, first);
    }
  });
  const heaps = new Map<number, IndexedMail[]>();
  await eachInSteps(mails.entries(), ([at, mail]) => heaps.get(find(at))?.push(mail) ?? heaps.set(find(at), [mail]));
  return heaps.values();
}

export function makeConversations(app: App): Conversations {
  const fields = ['messageId', 'inReplyTo', 'references', 'subject'];
  const { version, noteWrite } = watchFields(app.store, { email: fields, email_send: fields });
  const threads = keptBy(app, 'conversations', version, async () => {
    const threadOf = new LargeMap<readonly string[]>();
    await eachInSteps(await heapsOf(await app.use(mailIndex).mails()), (heap) => {
      if (heap.length < 2) return;
      for (const { ids } of _mailGroupThreads(heap.map(groupable))) for (const id of ids) threadOf.set(id, ids);
    });
    return (id: string) => threadOf.get(id) ?? [id];
  });
  return {
    threads,
    async keys() {
      const threadOf = await threads();
      return (id) => threadOf(id)[0]!;
    },
    noteWrite,
  };
}
