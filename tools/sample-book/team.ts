import type { TeamEntry } from '#team/sync/shared/journal.ts';
import type { TeamMember } from '#team/dashboard/shared/reps.ts';
import '#team/dashboard/shared/config.ts';
import type { Client, Entry } from './book.ts';
import type { Calendar } from './calendar.ts';
import { emailOf } from './companies.ts';
import { randomOf } from './random.ts';
import { colleagues, own } from './words.ts';

const recaps = [
  'They run two shifts from March and want every cold room watched at night. The plant manager decides, the director signs.',
  'The trial went well: one alarm, and it was right. They want a price for the other four sites.',
  'They compare us with their old alarm, which called too often. A visit to a customer would settle it.',
];
const stages = ['Prospecting', 'Qualified', 'Proposal', 'Negotiation', 'Closed Won'];

/** What two colleagues did in the last weeks, as their computers told it, and the team that the user leads. */
export function* makeTeam(clients: Client[], calendar: Calendar): Generator<Entry> {
  const reps = colleagues
    .slice(3, 5)
    .map(({ name }, at) => ({ name, email: emailOf(name, own.domain), installId: `inst_5a3b1e000000000${at}` }));
  const [user] = colleagues;
  const members: TeamMember[] = [...(user ? [{ name: user.name, email: emailOf(user.name, own.domain) }] : []), ...reps].map(
    ({ name, email }, at) => {
      return { id: `Member-sample-${at}`, name, email };
    },
  );
  for (const record of members) yield { table: 'team_member', record };
  for (const [at, { email: authorEmail, installId }] of reps.entries()) {
    const random = randomOf('team', at);
    let seq = 0;
    const tell = (daysAgo: number, kind: string, about: TeamEntry['entityRef'], payload: object): Entry => {
      const eid = `${installId}:${String((seq += 1)).padStart(6, '0')}`;
      const t = Date.parse(calendar.past(-daysAgo, random.whole(8, 16), random.whole(0, 59)));
      const account = about.company?.toLowerCase() ?? '';
      return {
        table: 'corp_journal',
        record: { id: eid, eid, installId, authorEmail, kind, entityRef: about, payload: { ...payload }, t, side: 'work', account },
      };
    };
    for (const { company: of } of clients.slice(at * 8, at * 8 + 8)) {
      const company = of.companyName ?? '';
      const name = `${random.pick(['Cold room sensors', 'Gateways', 'Yearly service', 'Second site'])}`;
      const amount = random.whole(8, 90) * 500;
      const reached = random.whole(1, 4);
      yield tell(26, 'opp_new', { name, company }, { stage: stages[0], amount });
      for (let stage = 1; stage <= reached; stage += 1)
        yield tell(24 - stage * 5, 'stage_change', { name, company }, { from: stages[stage - 1], to: stages[stage], amount });
      yield tell(
        random.whole(1, 20),
        'call_summary',
        { type: 'company', name: `Call with ${company}`, company },
        {
          summary: random.pick(recaps),
          durationMs: random.whole(9, 48) * 60_000,
          nextSteps: ['Send the price for the other sites', 'Call the plant manager on Thursday'].slice(0, random.whole(1, 2)),
          objections: random.chance(0.4) ? ['The last alarm called too often'] : [],
          transcriptId: `Call-${seq}`,
          hasAudio: true,
        },
      );
      for (let mails = random.whole(1, 5); mails; mails -= 1)
        yield tell(
          random.whole(1, 28),
          'email_out',
          { type: 'contact', email: 'office@example.com', company },
          { subject: 'The cold rooms', via: 'smtp', recipients: 1 },
        );
      yield tell(
        random.whole(1, 28),
        'note',
        { company },
        { title: '', body: 'They want to see it run on another site first.', noteType: '' },
      );
    }
  }
}
