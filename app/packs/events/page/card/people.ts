// The people, partners and companies that are linked to an event.
import { ask } from '#core/page/ask.ts';
import { call, checked, element } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, chip, empty, row, sectionHead } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import type { EventRecord } from '../../shared/event.ts';
import { eventAttendees, type EventPartner, type TeamPerson } from '../../shared/routes.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    evAtt?: TeamPerson[];
    evPtn?: EventPartner[];
    evCos?: { id: string; name: string }[];
  }
}

/** With a link of their own: what it brings is credited to them. */
function personRow(
  { id, type, name, title, company, role, email }: TeamPerson,
  { id: recId, summaryTo = [] }: EventRecord,
  pageUrl: string,
): Html {
  const detail = [title, company].filter(Boolean).join(' · ');
  const link = button({
    label: 'Copy link',
    small: true,
    press: call('_epCopyRegLink', element, `${pageUrl}?ref=${encodeURIComponent(id)}`),
  });
  const roleChip = (label: string, own: string): Html =>
    chip({ label, on: role === own, press: call('_epTeamRole', recId, id, role === own ? '' : own) });
  const summary = checkbox({
    label: 'Summary',
    checked: summaryTo.includes(id),
    change: call('_epSummaryTo', recId, id, checked),
    more: { title: 'Gets a short mail about the event each morning' },
  });
  const actions = html`${roleChip('Host', 'host')}${roleChip('Support', 'support')}${email && summary}${pageUrl && link}`;
  return row({ title: name, detail, press: call('_openEntityPage', type, id), actions });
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
  headerActions: ({ id, evAtt = [] }) =>
    evAtt.length
      ? html`${button({ label: 'Tell the team', small: true, press: call('_epKickoff', id) })}
        ${button({ label: 'Summary', small: true, press: call('_epSummaryPreview', id) })}
        ${button({ label: 'Send now', small: true, press: call('_epSummarySendNow', element, id) })}`
      : '',
  renderEntity({ record, evAtt = [], evPtn = [], evCos = [] }) {
    if (!evAtt.length && !evPtn.length && !evCos.length)
      return empty({ text: 'Nobody is linked yet. Link the hosts to this event, and the page names them.' });
    return html`${evAtt.map((one) => personRow(one, record as EventRecord, record['unpublishedAt'] ? '' : firstText(record, 'eventUrl')))}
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
