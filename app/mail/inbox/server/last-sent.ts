/** When the user last wrote to whom: an answer may have gone out under another subject. */
import type { App } from '#core/server/app.ts';
import { service, type Service } from '#core/server/feature.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { keptBy } from '#core/server/perf/table-watch.ts';
import type { Write } from '#core/server/store.ts';
import { _emailHeaderAddrs } from '#core/shared/header-addresses.ts';
import { mailIndex } from '#mail/mailbox/server/door.ts';
import { _mailHappened, directionOf, timeOf, wentByItself, type AnyMail, type MailTable } from '#mail/mailbox/shared/message.ts';
import type { InboxMessage } from '../shared/message.ts';
import type { Identities } from '../shared/routes.ts';

type Times = Map<string, string>;
export interface LastSentTimes {
  times(): Promise<ReadonlyMap<string, string>>;
  noteWrite(write: Write): void;
}
export const lastSent: Service<LastSentTimes> = service('when the user last wrote to whom');

const tables = ['email', 'email_send'] as const;
const atOnce = 50;
const isMailTable = (table: string): table is MailTable => tables.some((one) => one === table);

function note(times: Times, at: string, lines: readonly unknown[]): void {
  for (const { email } of lines.flatMap(_emailHeaderAddrs)) if (at > (times.get(email) ?? '')) times.set(email, at);
}

/** Read once; from then on each mail that goes out is added. One that is taken back has it read again. */
export function makeLastSent(app: App): LastSentTimes {
  let version = 0;
  let built: Times | undefined;
  const times = keptBy(
    app,
    'last sent mail',
    () => version,
    async () => {
      const found: Times = new Map();
      const sent = (await app.use(mailIndex).mails()).filter(({ dir, bok }) => dir === 'out' && bok);
      const some = Array.from({ length: Math.ceil(sent.length / atOnce) }, (_, at) => sent.slice(at * atOnce, (at + 1) * atOnce));
      await eachInSteps(some, (mails) => {
        const [lines, unasked] = [new Map<string, unknown[]>(), new Set<string>()];
        for (const table of tables) {
          const ids = mails.flatMap(({ tbl, id }) => (tbl === table ? id : []));
          for (const row of app.store.findLiteIds(table, ['to', 'cc', 'sequenceId', 'isNotice'], ids)) {
            lines.set(row.id, [String(row.to ?? ''), String(row.cc ?? '')]);
            if (wentByItself(row)) unasked.add(row.id);
          }
        }
        for (const { id, at, addr } of mails) if (!unasked.has(id)) note(found, at, [addr, ...(lines.get(id) ?? [])]);
      });
      built = found;
      return found;
    },
  );
  return {
    times,
    noteWrite({ action, table, record, previous }) {
      if (!isMailTable(table)) return;
      const wentOut = (mail: AnyMail | null | undefined): boolean =>
        Boolean(mail) && directionOf(mail!, table) === 'out' && _mailHappened(mail!) && !mail!.deletedAt && !wentByItself(mail!);
      const [mail, before] = [record as AnyMail, (action === 'delete' ? record : previous) as AnyMail | undefined];
      if (wentOut(before) && (action === 'delete' || !wentOut(mail))) version += 1;
      else if (built && wentOut(mail)) note(built, timeOf(mail), [mail.to, mail.cc, mail.contactEmail]);
    },
  };
}

/** For the senders of some messages, so that one whom the user has answered elsewhere no longer waits. */
export async function lastSentTo(app: App, messages: readonly InboxMessage[]): Promise<NonNullable<Identities['lastSent']>> {
  const times = await app.use(lastSent).times();
  const senders = messages.flatMap(({ dir, from, addr }) =>
    dir === 'in' ? _emailHeaderAddrs(from || addr).map(({ email }) => email) : [],
  );
  return Object.fromEntries([...new Set(senders)].flatMap((address) => (times.has(address) ? [[address, times.get(address)!]] : [])));
}
