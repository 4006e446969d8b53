import { nearDay } from '#book/records/shared/near-day.ts';
import type { Client, Entry } from './book.ts';

const hourMs = 3_600_000;

/** A few things that wait for a yes on the first accounts, and some that were done. */
export function* makeProposals(clients: readonly Client[], now: Date): Generator<Entry> {
  const ago = (hours: number): string => new Date(now.getTime() - hours * hourMs).toISOString();
  const people = clients.slice(0, 5).flatMap(({ people: [first] }) => first ?? []);
  for (const [at, { id: entityId, firstName = '', lastName = '', email = '', jobTitle }] of people.entries()) {
    const [id, who] = [`proposal-${at + 1}`, `${firstName} ${lastName}`];
    const row = {
      id,
      ruleId: 'qvl',
      ruleName: 'Quorvel agents',
      entityType: 'contact',
      entityId,
      who,
      stamp: id,
      at: ago(2 + at),
      status: 'pending',
    };
    const title = `Reply to ${who}: The sensors for the second site`;
    if (at === 2) {
      const change = { field: 'jobTitle', before: jobTitle, after: 'Head of Operations' };
      const why = ['They wrote: “Since Monday I am Head of Operations here.”'];
      const shown = { preview: { kind: 'field', ...change }, action: { type: 'field_update', entityType: 'contact', entityId, ...change } };
      yield {
        table: 'automation_pending',
        record: { ...row, kind: 'qvl.field_update', title: `Set ${who}’s job title to ${change.after}`, why, ...shown },
      };
    } else if (at > 2) {
      const done = { kind: 'qvl.reply_draft', title, how: 'approved', at: ago(20 * at) };
      yield { table: 'automation_pending', record: { ...row, ...done, why: [], status: 'ran', resolvedAt: done.at } };
      yield {
        table: 'work_done',
        record: { ...done, id: `done-${at}`, label: 'Replies drafted', entityId, who, minutes: 6, proposalId: id },
      };
    } else {
      const body = `Hi ${firstName},\n\nYes, the same sensors cover the second site, and one gateway is enough for both rooms. I will send the updated quote today.\n\nBest`;
      const mail = { to: email, subject: 'Re: The sensors for the second site', body };
      const why = [
        `They wrote on ${nearDay(ago(7 + at))} and had waited 5 hours when this was drafted`,
        'They ask: Confirm that one gateway is enough',
      ];
      const shown = { preview: { kind: 'email', ...mail }, action: { type: 'send_draft', draftId: `${id}-draft` } };
      yield {
        table: 'email_send',
        record: { id: `${id}-draft`, ...mail, contactId: entityId, kind: 'qvl', source: 'qvl', status: 'generated' },
      };
      yield { table: 'automation_pending', record: { ...row, kind: 'qvl.reply_draft', title, why, ...shown } };
    }
  }
}
