// The people, partners and companies that are linked to an event.
import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { empty, pill, row, sectionHead } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { eventAttendees, type EventPartner, type TeamPerson } from '../../shared/routes.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    evAtt?: TeamPerson[];
    evPtn?: EventPartner[];
    evCos?: { id: string; name: string }[];
  }
}

function personRow({ id, type, name, title, company, role }: TeamPerson): Html {
  const detail = [title, company].filter(Boolean).join(' · ');
  return row({ title: name, detail, press: call('_openEntityPage', type, id), ...(role && { actions: pill(role, 'muted') }) });
}

function group(title: string, rows: Html[]): Html | '' {
  return rows.length ? html`${sectionHead({ title, count: rows.length })}${rows}` : '';
}

registerSection({
  type: 'event_attendees',
  label: 'Team and partners',
  desc: 'Who hosts the event, who supports it, and the companies linked to it',
  category: 'event',
  defaultSize: { w: 5, h: 3 },
  fits: ['event'],
  async loadEntity({ id }) {
    const answer = await ask(eventAttendees, { recordId: id });
    return answer.ok ? { evAtt: answer.attendees, evPtn: answer.partners, evCos: answer.companies } : { evAtt: [], evPtn: [], evCos: [] };
  },
  count: ({ evAtt = [] }) => evAtt.length,
  renderEntity({ evAtt = [], evPtn = [], evCos = [] }) {
    if (!evAtt.length && !evPtn.length && !evCos.length)
      return empty({ text: 'Nobody is linked yet. Link the hosts to this event, and the page names them.' });
    return html`${evAtt.map(personRow)}
    ${group(
      'Partners',
      evPtn.map(({ id, type, name, email }) => row({ title: name, detail: email, press: call('_openEntityPage', type, id) })),
    )}
    ${group(
      'Companies',
      evCos.map(({ id, name }) => row({ title: name, press: call('_openEntityPage', 'company', id) })),
    )}`;
  },
});
