// Who registered for an event, who waits, and who is not coming any more.
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, pill, row, sectionHead } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import type { Lead } from '#book/leads/shared/lead.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import { titled } from '../../shared/attendee-list.ts';
import { _evRollupRating, rlOf, ZV_RATE_LABEL } from '../../shared/evening/ratings.ts';
import type { EventRecord } from '../../shared/event.ts';
import { alwaysAsked, sentKey } from '../../shared/page-design.ts';
import { isPublishedElsewhere } from '../../shared/room.ts';
import { cancelRegistration, eventRegistrants, eventSeats, type SeatsAnswer } from '../../shared/routes.ts';
import { drawAgain, guestsShown } from './open-page.ts';
import { _evWlBlock, _evWlHead } from './waiting-list.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    evWait?: Lead[];
    evUnreg?: Lead[];
    evInvited?: Lead[];
    evSeats?: SeatsAnswer | null;
    evGuestsUnread?: boolean;
  }
}

const detailOf = ({ email, company }: Lead): string => [email, company].filter(Boolean).join(' · ');

/** What a guest answered to the page's own questions, those included that it asks no more. */
function answersOf({ answers = {} }: Lead, { pageForm }: EventRecord): string[] {
  const labels = new Map(pageForm?.fields?.map(({ key, label }) => [sentKey(key || label), label]));
  const own = Object.entries(answers).filter(([key, said]) => said && !alwaysAsked.includes(key));
  return own.map(([key, said]) => {
    const asked = labels.get(sentKey(key)) ?? titled(key);
    return `${asked}${/[?:]$/.test(asked) ? '' : ':'} ${said}`;
  });
}

function guestRow(lead: Lead, event: EventRecord): Html {
  const name = displayName('lead', lead);
  const box = html`<input type="checkbox" class="ep-att-cb chk" value="${lead.id}" aria-label="${name}" />`;
  const rating = _evRollupRating(rlOf(lead));
  const mark = lead.attended === true ? pill('Came', 'green') : lead.noShow ? pill('No-show', 'muted') : '';
  return row({
    mark: box,
    title: name,
    detail: [detailOf(lead), ...answersOf(lead, event)].filter(Boolean).join(' · '),
    press: call('_openEntityPage', 'lead', lead.id),
    actions: html`${rating && pill(ZV_RATE_LABEL[rating] ?? rating, rating === 'split' ? 'amber' : 'text')}${mark}${button({ label: 'Cancel', small: true, press: call('_epCancelReg', element, lead.id, name) })}`,
  });
}

export async function _epCancelReg(pressed: HTMLButtonElement, leadId: string, who = ''): Promise<void> {
  if (!leadId) return;
  const name = who || 'this person';
  const line = 'They lose their seat, stop receiving event emails, and get a cancellation confirmation. The hosts are notified.';
  if (!(await on.showConfirm(`Cancel ${name}'s registration?`, [line], 'Cancel the registration'))) return;
  const rest = atWork(pressed, 'Cancelling…');
  const answer = await ask(cancelRegistration, { leadId });
  rest();
  if (!answer.ok) return void on.showToast({ kind: 'error', title: 'Cancel failed', msg: answer.error || 'cancel failed' });
  const { local, mailed, mailError } = answer;
  const title = 'Registration cancelled';
  if (local && !mailed)
    on.showToast({
      kind: 'warning',
      title,
      msg: `${name} was cancelled here, but the cancellation email did not go${mailError ? `: ${mailError}` : '.'}`,
    });
  else if (local)
    on.showToast({
      kind: 'success',
      title,
      msg: `${name} was not on the event page; cancelled here and sent a cancellation email from your mailbox.`,
    });
  else on.showToast({ kind: 'success', title, msg: `${name} has been unregistered and sent a cancellation email with a calendar update.` });
  await drawAgain();
}

registerSection({
  type: 'event_registered',
  label: 'Registered',
  desc: 'The guests, the seats that are left, and the waiting list',
  category: 'event',
  defaultSize: { w: 5, h: 4 },
  fits: ['event'],
  tables: ['lead'],
  async loadEntity({ id }) {
    const [guests, seats] = await Promise.all([ask(eventRegistrants, { recordId: id }), ask(eventSeats, { recordId: id })]);
    if (!guests.ok) return { evRegs: [], evWait: [], evUnreg: [], evInvited: [], evSeats: null, evGuestsUnread: true };
    const { registrants, waitlist, unregistered, invited } = guests;
    return { evRegs: registrants, evWait: waitlist, evUnreg: unregistered, evInvited: invited, evSeats: seats.ok ? seats : null };
  },
  count: ({ evRegs = [], evGuestsUnread }) => (evGuestsUnread ? undefined : evRegs.length),
  headerActions: ({ record }) =>
    isPublishedElsewhere(record as EventRecord)
      ? ''
      : button({ label: '↻ Pull registrations', small: true, press: call('_epPull', element) }),
  renderEntity(context) {
    const { evRegs = [], evUnreg = [], evInvited = [], evGuestsUnread } = context;
    if (evGuestsUnread) return unread('The registrations', 'event_registered');
    const event = context.record as EventRecord;
    guestsShown(evRegs);
    const none = empty({ text: event.walkIn ? 'Nobody has signed in yet.' : 'Nobody has registered yet.' });
    // Nobody waits for a seat where people come by any time.
    const waits = !event.walkIn || (context.evWait ?? []).length > 0;
    const others = (title: string, type: 'lead' | 'contact', people: readonly Lead[]): Html | false =>
      people.length > 0 &&
      html`${sectionHead({ title, count: people.length })}${people.map((one) =>
        row({ title: displayName('lead', one), detail: detailOf(one), press: call('_openEntityPage', type, one.id) }),
      )}`;
    const mark = (label: string, mode: 'attended' | 'noshow' | 'clear'): Html =>
      button({ label, small: true, press: call('_epAttendMark', element, context.id, mode) });
    const tools = html`<div class="event-tools">
      ${mark('Came', 'attended')}${mark('No-show', 'noshow')}${mark('Clear', 'clear')}
      ${button({ label: 'Copy all emails', small: true, press: call('_epRegsCopy', element) })}
    </div>`;
    return html`${_evWlHead(context)}${evRegs.length > 0 && tools}${evRegs.length ? evRegs.map((lead) => guestRow(lead, event)) : none}${others('Invited', 'contact', evInvited)}${waits && _evWlBlock(context)}
    ${others('Cancelled', 'lead', evUnreg)}`;
  },
});
