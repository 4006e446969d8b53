// The day behind them, for each buyer who came along.
import type { App } from '#core/server/app.ts';
import { xmlText } from '#core/shared/xml-text.ts';
import { text } from '#book/records/shared/first-text.ts';
import { buyers, forDays, personKeys } from '#packs/homes/server/door.ts';
import { dayLabel } from '../../shared/day-mails.ts';
import type { RatedShowing } from '../ratings/pool.ts';
import { scoreOf } from '../ratings/pool.ts';
import type { DayMail } from './send.ts';
import { _sdGroupStamp, answersOf, type RatedDay, type StopSaid } from './rated-day.ts';

export interface Reader {
  id: string;
  name: string;
  email: string;
  zone: string;
}

/** Who came along and can be written to. */
export function readersOf(app: App, dayId: string): Reader[] {
  return app
    .use(buyers)
    ._bzBuyers(dayId)
    .filter(({ email }) => email)
    .map(({ id, name, email }) => ({ id, name, email, zone: app.use(forDays).zoneLink(id)?.url ?? '' }));
}

const boxes = ['The homes you saw', 'Homes that fit you', 'Your favorites', 'Ask a question'];

function card({ label, stop, said }: StopSaid, isForAgent: boolean): { html: string; text: string } {
  const { score } = scoreOf(said);
  const people = said.map((one) => ({
    who: isForAgent ? text(one.buyer) || 'A buyer' : 'You said',
    answers: answersOf(one),
    note: text(one.feedback),
  }));
  const sub = text(stop.sub);
  const drawn = people.map(
    ({ who, answers, note }) =>
      `<p style="margin:8px 0 2px"><b>${xmlText(who)}</b></p>${answers.map(([question, answer]) => `<div>${xmlText(question)}: ${xmlText(answer)}</div>`).join('')}${note && `<p style="margin:4px 0"><i>“${xmlText(note)}”</i></p>`}`,
  );
  const percent = score === null ? '' : `${score}%`;
  return {
    html: `<div style="border:1px solid #e6e9f0;border-radius:8px;padding:14px;margin:10px 0"><h3 style="margin:0">${xmlText(label)} ${percent}</h3>${sub && `<div>${xmlText(sub)}</div>`}${drawn.join('')}</div>`,
    text: [
      [label, percent].filter(Boolean).join(' · '),
      ...people.flatMap(({ who, answers, note }) => [
        ...(isForAgent ? [who] : []),
        ...answers.map(([question, answer]) => `- ${question}: ${answer}`),
        ...(note ? [`- “${note}”`] : []),
      ]),
    ].join('\n'),
  };
}

/** With a reader, only their own words; without one it is the agent's copy, with everybody's. */
export function summaryMail(app: App, { day, stops }: RatedDay, from: string, reader?: Reader): DayMail {
  const key = reader ? app.use(personKeys)._zevirPersonKey(reader.id) : '';
  const isOwn = ({ buyerKey, buyerRef }: RatedShowing): boolean => buyerKey === key || buyerRef === `contact:${reader?.id}`;
  const shown = reader ? stops.map((one) => ({ ...one, said: one.said.filter(isOwn) })) : stops;
  const cards = shown.map((one) => card(one, !reader));
  const recap = text(day.bzRecap?.text);
  const when = dayLabel(text(day.date).slice(0, 10));
  const opening = `Here are the homes we saw on ${when}.`;
  const hello = `Hi ${reader?.name.split(' ')[0] || from.split(' ')[0] || 'there'},`;
  const links = boxes.map(
    (label) =>
      `<a href="${xmlText(reader?.zone ?? '')}" style="display:inline-block;border:1px solid #7c3aed;border-radius:8px;padding:10px;margin:4px">${label}</a>`,
  );
  return {
    key: reader?.id ?? '',
    stamp: _sdGroupStamp(shown),
    to: reader?.email ?? text(app.loadConfig().userEmail),
    subject: reader ? `The homes we saw on ${when}` : `Your copy: ${text(day.name) || `the showing day of ${when}`}`,
    text: [hello, opening, recap, ...cards.map((one) => one.text), reader?.zone && `Your page: ${reader.zone}`, from]
      .filter(Boolean)
      .join('\n\n'),
    html: `<p>${xmlText(hello)}</p><p>${xmlText(opening)}</p>${recap && `<p>${xmlText(recap)}</p>`}${cards.map((one) => one.html).join('')}${reader?.zone ? `<p>${links.join('')}</p>` : ''}<p>${xmlText(from)}</p>`,
  };
}
