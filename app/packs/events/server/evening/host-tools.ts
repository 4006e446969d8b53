/** What the user does with the event's own people: roles, costs, and the mails to the hosts. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { newId, tableName } from '#core/shared/records.ts';
import type { LinkChange } from '#core/server/store.ts';
import { currencyIn } from '#book/documents/shared/receipt.ts';
import { receipts } from '#book/records/server/door.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { readAmount } from '#book/records/shared/field-format.ts';
import { firstText, text } from '#book/records/shared/first-text.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { whyUnread } from '#book/records/shared/typed-field.ts';
import { wholeAddress } from '#book/records/shared/web-address.ts';
import { _evAttendanceStats, onRoster } from '../../shared/evening/ratings.ts';
import { details, dtl, frame, paragraph } from '../../shared/evening/recap-look.ts';
import { answeredOf } from '../../shared/evening/feedback.ts';
import { addCost, checkinInvite, hostBrief, setTeamRole, shareFeedback } from '../../shared/evening/routes.ts';
import { type EventRecord, placeOf } from '../../shared/event.ts';
import { eventRecords } from '../door.ts';
import { _evWhenWords } from '../mail-body.ts';
import { _evRichText, plainText } from '../../shared/rich-text.ts';
import { _evVirtualOf } from '../../shared/virtual.ts';
import { _evBrandFor, eventTeam } from '../page-payload.ts';
import { checkinLinks, hostsOf, mailAll, type OwnMail } from './own-mail.ts';
import { feedbackDetails, feedbackOf, sumsFiledOn } from './recap.ts';

const gone = 'That event is not on file any more.';
const noHosts = 'Nobody hosts this event yet. Give somebody on its team the role of host.';
const recordId = z.string();
const titleOf = (event: EventRecord): string => firstText(event, 'name', 'title') || 'The event';

/** The hosts who can't be written to, each in words. */
async function withoutAddress(app: App, event: EventRecord): Promise<string[]> {
  const hosts = (await eventTeam(app, event)).filter(({ role, email }) => role === 'host' && !email);
  return hosts.map(({ name }) => `${name} has no email address`);
}

/** Who is linked no more has no role, and gets no summary. */
export async function leftTeam(app: App, { action, a, b }: LinkChange): Promise<void> {
  if (action !== 'unlink') return;
  for (const [id, person] of [
    [a, b],
    [b, a],
  ] as const) {
    const event = app.use(eventRecords).byId(id);
    const { teamRoles = {}, summaryTo = [] } = event?.rec ?? {};
    if (!event || (!teamRoles[person] && !summaryTo.includes(person))) continue;
    const roles = Object.fromEntries(Object.entries(teamRoles).filter(([one]) => one !== person));
    await app.store.patch(event.type, id, { teamRoles: roles, summaryTo: summaryTo.filter((one) => one !== person) } as object);
  }
}

async function briefFor(app: App, event: EventRecord): Promise<(to: string, link: string) => OwnMail> {
  const guests = (await app.store.find('lead', { eventId: event.id })).filter(onRoster);
  const [where, { joinUrl }, title] = [placeOf(event), _evVirtualOf(event), titleOf(event)];
  const map =
    wholeAddress(text(event.locationUrl)) || (where ? `https://www.google.com/maps/search/?api=1&query=${encodeURIComponent(where)}` : '');
  const { accent } = await _evBrandFor(app, event);
  const roster = guests.map((lead) => ({ name: displayName('lead', lead), detail: lead.company || lead.email || '–' }));
  const reminder = 'Use your check-in link on the night: mark who came, rate whom you met, and write down what you talked about.';
  return (to, link) => ({
    purpose: 'service',
    to,
    subject: `Host brief: ${title}`,
    html: frame({
      accent,
      eyebrow: 'For the hosts',
      title,
      content: [
        details('', [
          dtl('When', _evWhenWords(event)),
          dtl('Where', where, map),
          dtl('Online', joinUrl, joinUrl),
          dtl('Check-in', link && 'Open your check-in page', link),
        ]),
        _evRichText(text(event.description), 15),
        paragraph(reminder),
        details(
          `Registered (${roster.length})`,
          roster.map(({ name, detail }) => dtl(name, detail)),
        ),
        paragraph('Have a great event.'),
      ].join(''),
    }),
    text: [
      title,
      _evWhenWords(event),
      where,
      map,
      plainText(text(event.description)),
      reminder,
      link,
      ...roster.map(({ name, detail }) => `• ${name} — ${detail}`),
    ]
      .filter(Boolean)
      .join('\n'),
  });
}

export const answerHostTools: Answered[] = [
  answer(addCost, { recordId, what: z.string(), amount: z.string() }, async ({ recordId: id, what, amount: typed }, app) => {
    const event = app.use(eventRecords).byId(id);
    const amount = readAmount(typed);
    if (!event) return refuse(404, gone);
    if (typed.trim() && amount === undefined) return refuse(400, whyUnread('currency', typed));
    if (!amount || amount < 0) return refuse(400, 'Enter what it cost, as a number above 0.');
    const currency = currencyIn(typed) ?? 'USD';
    const own = { payee: what.trim().slice(0, 80) || 'Cost', amount, currency, date: localDay(new Date(app.now())), source: 'typed' };
    await app.store.put(tableName('mail_receipt'), { id: newId('rcp_'), ...own, entityType: event.type, entityId: id });
    const { total } = await app.use(receipts)._zvReceiptsRollup(event.type, id);
    return { ok: true, amount, currency, total, sums: await sumsFiledOn(app, id) };
  }),
  answer(setTeamRole, { recordId, personId: z.string(), role: z.enum(['host', 'support', '']) }, async (sent, app) => {
    const event = app.use(eventRecords).byId(sent.recordId);
    if (!event) return refuse(404, gone);
    const others = Object.entries(event.rec.teamRoles ?? {}).filter(([id]) => id !== sent.personId);
    const teamRoles = Object.fromEntries([...others, ...(sent.role ? [[sent.personId, sent.role] as const] : [])]);
    await app.store.patch(event.type, sent.recordId, { teamRoles } as object);
    return { ok: true };
  }),
  answer(checkinInvite, { recordId }, async (sent, app) => {
    const event = app.use(eventRecords).byId(sent.recordId)?.rec;
    if (!event) return refuse(404, gone);
    const hosts = await checkinLinks(app, event);
    if (typeof hosts === 'string') return refuse(409, hosts);
    const [title, { accent }] = [titleOf(event), await _evBrandFor(app, event)];
    const words = 'This link is yours alone: what you mark with it is recorded under your name. Open it on your phone during the event.';
    const mails = hosts.map(({ email: to, link }) => ({
      purpose: 'service' as const,
      to,
      subject: `Your check-in link: ${title}`,
      html: frame({
        accent,
        eyebrow: 'For the hosts',
        title,
        content: paragraph(words) + details('', [dtl('When', _evWhenWords(event)), dtl('Check-in', 'Open your check-in page', link)]),
      }),
      text: [title, _evWhenWords(event), words, link].filter(Boolean).join('\n\n'),
    }));
    const { sent: reached, failed } = await mailAll(app, event, mails);
    if (!reached.length) return refuse(502, failed.join('; '));
    const { length: unreached } = await withoutAddress(app, event);
    return { ok: true, sent: reached.length, hosts: hosts.length + unreached, failed: failed.length + unreached };
  }),
  answer(hostBrief, { recordId }, async (sent, app) => {
    const event = app.use(eventRecords).byId(sent.recordId)?.rec;
    if (!event) return refuse(404, gone);
    const [hosts, unreached] = [await hostsOf(app, event), await withoutAddress(app, event)];
    if (!hosts.length) return refuse(409, unreached.join('; ') || noHosts);
    // The brief goes without the links where the page is not up.
    const links = event.eventToken ? await checkinLinks(app, event) : '';
    const linkOf = (email: string): string => (typeof links === 'string' ? '' : (links.find((one) => one.email === email)?.link ?? ''));
    const brief = await briefFor(app, event);
    const { sent: reached, failed } = await mailAll(
      app,
      event,
      hosts.map(({ email }) => brief(email, linkOf(email))),
    );
    if (!reached.length) return refuse(502, failed.join('; '));
    const names = hosts.flatMap(({ name, email }) => (reached.includes(email) ? name : []));
    return { ok: true, sent: reached.length, hosts: names, failed: [...failed, ...unreached] };
  }),
  answer(shareFeedback, { recordId }, async (sent, app) => {
    const event = app.use(eventRecords).byId(sent.recordId)?.rec;
    if (!event) return refuse(404, gone);
    const { attended } = _evAttendanceStats(await app.store.find('lead', { eventId: event.id }));
    const [hosts, unreached] = [await hostsOf(app, event), await withoutAddress(app, event)];
    if (!hosts.length) return refuse(409, unreached.join('; ') || noHosts);
    const feedback = await feedbackOf(app, event.id, attended);
    if (!feedback) return refuse(409, 'No guest has answered yet.');
    const { avg, count, again, questions, comments } = feedback;
    const [title, { accent }] = [titleOf(event), await _evBrandFor(app, event)];
    const facts = [
      ['Answers', answeredOf(count, attended)],
      ['Rating', avg === null ? '' : `${avg} of 5`],
      ['Would come again', `${again.yes} yes · ${again.maybe} maybe · ${again.no} no`],
    ] as const;
    const html = frame({
      accent,
      eyebrow: 'What the guests said',
      title,
      content:
        details(
          '',
          facts.map(([label, value]) => dtl(label, value)),
        ) + feedbackDetails(feedback),
    });
    const lines = [...facts.map((fact) => fact.join(': ')), ...[...questions, ...comments].map((one) => `${one.who}: ${one.text}`)];
    const { sent: to, failed } = await mailAll(
      app,
      event,
      hosts.map(({ email }) => ({
        purpose: 'service',
        to: email,
        subject: `Feedback: ${title}`,
        html,
        text: [title, ...lines].join('\n'),
      })),
    );
    if (!to.length) return refuse(502, failed.join('; '));
    return { ok: true, sent: to.length, to, failed: [...failed, ...unreached] };
  }),
];
