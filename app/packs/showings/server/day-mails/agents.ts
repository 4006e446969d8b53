// What buyers said of a home, for the agent whose listing it is.
import type { App } from '#core/server/app.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { phrase } from '#core/shared/phrase.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { firstNameOf } from '#book/contacts/shared/called-name.ts';
import { text } from '#book/records/shared/first-text.ts';
import { personName } from '#book/records/shared/record-name.ts';
import { listings } from '#packs/homes/server/door.ts';
import { asked } from '#packs/homes/shared/listing.ts';
import { dayLabel } from '../../shared/day-mails.ts';
import { pooled } from '../ratings/pool.ts';
import { quoted, tiles } from './bars.ts';
import type { DayMail } from './send.ts';
import { _sdGroupStamp, type RatedDay, type StopSaid } from './rated-day.ts';

export interface AgentGroup {
  contactId: string;
  email: string;
  name: string;
  stops: StopSaid[];
}

/** The homes of which buyers said something, by their agents; the user's own are theirs to read here. */
export async function _sdAgentGroups(app: App, { stops }: RatedDay): Promise<AgentGroup[]> {
  const config = app.loadConfig();
  const me = await app
    .use(listings)
    ._bzMe(config)
    .catch(() => undefined);
  const plain = (address: unknown): string => text(address).toLowerCase();
  const [myId, own] = [me?.id || config.agentContactId, [plain(me?.email), plain(config.userEmail)]];
  const groups = new Map<string, AgentGroup>();
  for (const one of stops) {
    const contactId = text(one.stop.agentContactId);
    const said = one.said.filter(({ role }) => role !== 'agent');
    if (!contactId || contactId === myId || !said.length) continue;
    const contact = app.store.get('contact', contactId);
    const email = plain(contact?.email);
    if (!contact || !isFullAddress(email) || own.includes(email)) continue;
    const group = groups.get(contactId) ?? { contactId, email, name: personName(contact) || email, stops: [] };
    group.stops.push({ ...one, said });
    groups.set(contactId, group);
  }
  return [...groups.values()];
}

export function _sdAgentFeedbackMail({ contactId, email, name, stops }: AgentGroup, { day }: RatedDay, from: string): DayMail {
  const homes = stops.map(({ label, said }) => {
    const { structured, narrative = [] } = pooled(said);
    return { label, byField: structured?.byField ?? {}, notes: narrative.map((note) => text(note.text)).filter(Boolean) };
  });
  const opening = `Thank you for letting us in${phrase(' on ', dayLabel(text(day.date).slice(0, 10)))}. Here is what the buyers said.`;
  const plain = homes.flatMap(({ label, byField, notes }) => [
    label,
    ...Object.values(byField).flatMap(({ label: question = '', options, counts = {} }) => {
      const answers = options?.length ? options : Object.keys(counts).map((v) => ({ v, l: v }));
      const given = answers.flatMap(({ v, l }) => (counts[v] ? `${l} (${counts[v]})` : []));
      return given.length ? `- ${asked(question)} ${given.join(', ')}` : [];
    }),
    ...notes.map((note) => `- “${note}”`),
    '',
  ]);
  const drawn = homes.map(
    ({ label, byField, notes }) => `<h3>${xmlText(label)}</h3>${tiles(byField)}${notes.map((note) => `<p>${quoted(note)}</p>`).join('')}`,
  );
  const hello = `Hi ${firstNameOf(name) || 'there'},`;
  return {
    key: contactId,
    stamp: _sdGroupStamp(stops),
    to: email,
    subject: `Feedback on ${homes.map(({ label }) => label).join(', ')}`.slice(0, 200),
    text: [hello, opening, plain.join('\n').trim(), from].join('\n\n'),
    html: `<p>${xmlText(hello)}</p><p>${xmlText(opening)}</p>${drawn.join('')}<p>${xmlText(from)}</p>`,
  };
}
