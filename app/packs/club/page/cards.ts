import { ask } from '#core/page/ask.ts';
import { call, element, event } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { asksBeforeLeaving } from '#core/page/leaving.ts';
import { button, empty, field, figure, pill, row, select, tryAgain } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { dayLabel, normal } from '#packs/registry/shared/fields.ts';
import { clockText } from '#book/records/shared/time-of-day.ts';
import { wholeAddress } from '#book/records/shared/web-address.ts';
import {
  duesBoard,
  mailGroups,
  memberDues,
  methods,
  racers,
  rollCall,
  seriesPlan,
  type BoardRow,
  type DuesBoard,
  type GroupList,
  type MailGroup,
  type MemberDues,
  type Racers,
  type RollCall,
  type RollMember,
  type SeriesPlan,
} from '../shared/club.ts';
import { capital } from '#core/shared/capital.ts';
import { counted } from '#core/shared/counted.ts';

type Read<Answer> = Answer | string;
declare module '#core/page/sections.ts' {
  interface CardContext {
    clubDues?: Read<DuesBoard>;
    clubMember?: Read<MemberDues>;
    clubSeries?: Read<SeriesPlan>;
    clubRoll?: Read<RollCall>;
    clubRacers?: Read<Racers>;
    clubGroups?: Read<{ groups: MailGroup[] }>;
  }
}

export const money = (amount: number): string => amount.toLocaleString('en-US', { style: 'currency', currency: 'USD' });
const people = (count: number): string => `${count} ${count === 1 ? 'person' : 'people'}`;
const tones = { Paid: 'green', Partial: 'amber', Unpaid: 'red', 'No dues set': 'muted', Waived: 'muted' } as const;
const failed = (said: string): Html => empty({ text: said, alert: true, action: tryAgain(call('_clubRedraw', element)) });
/** The rows of each board that was drawn: a pay form starts at the member's balance. */
export const _boardMembers: { [seasonId: string]: BoardRow[] } = {};

interface Payment {
  [field: string]: string;
}
/** The payments that are being typed, by member: one who looks up the transfer finds the form on coming back. */
export const payments: Map<string, Payment> = new Map();
asksBeforeLeaving(() => payments.size > 0);

export function payForm(memberId: string, back: string, typed: Payment | undefined = payments.get(memberId)): Html | undefined {
  if (!typed) return undefined;
  const { amount, method = 'cash', date, note } = typed;
  return html`<form class="club-pay editing" data-clubpay="${memberId}" oninput="${call('_clubPayTyped', memberId, element)}" onsubmit="${call('_clubPaySubmit', memberId, back, event)}">
    ${field({ label: 'Amount', value: amount, name: 'amount' })}
    ${select({ label: 'Paid by', value: method, choices: methods.map((value) => ({ value, label: capital(value) })), more: { name: 'method' } })}
    ${field({ label: 'Date', type: 'date', value: date, name: 'date' })} ${field({ label: 'Note', value: note, name: 'note' })}
    <div class="acts">${button({ label: 'Save', kind: 'primary', small: true, more: { type: 'submit' } })}</div>
  </form>`;
}

/** Whom the payer belongs to, then whom the payment's note names: "dues for Mara and Theo". */
function likelyFirst(members: readonly BoardRow[], suggest: readonly string[], note: string): BoardRow[] {
  const written = ` ${normal(note)} `;
  const isWritten = (name: string): boolean => name !== '' && written.includes(` ${name} `);
  const rank = ({ id, name }: BoardRow): number => {
    const whole = normal(name);
    const [first = ''] = whole.split(' ');
    return suggest.includes(id) ? 3 : isWritten(whole) ? 2 : Number(isWritten(first));
  };
  const ranks = new Map(members.map((member) => [member, rank(member)]));
  return members.toSorted((a, b) => ranks.get(b)! - ranks.get(a)!);
}

export function drawBoard(board: DuesBoard): Html {
  const { season, totals, members, received, needs, lastScan } = board;
  const isLeft = !members.length && received > 0;
  _boardMembers[season.id] = members;
  const name = (id: string): string => members.find((member) => member.id === id)?.name ?? '';
  const due = season.duesDue && ` · due ${dayLabel(season.duesDue)}`;
  const unmatched = needs.map(
    ({ id, payer, amount, paidDate, note, suggest }) =>
      html`<div class="club-need" data-clubpick="${id}">
        ${row({ title: `${payer} · ${money(amount)}`, detail: [dayLabel(paidDate), note, suggest.length ? `maybe ${suggest.map(name).filter(Boolean).join(' or ')}` : ''].filter(Boolean).join(' · ') })}
        <select multiple size="4" aria-label="Who it is for" onchange="${call('_clubPick', id)}">${likelyFirst(members, suggest, note).map((member) => html`<option value="${member.id}">${member.name}</option>`)}</select>
        ${button({ label: 'Assign', small: true, press: call('_clubAssign', season.id, id) })}
        ${button({ label: 'Not dues', small: true, press: call('_clubNotDues', season.id, id) })}
      </div>`,
  );
  return html`<div data-clubdues="${season.id}">
    <p class="club-totals">${isLeft ? html`<b>${money(received)}</b> paid` : html`<b>${money(totals.collected)}</b> of ${money(totals.expected)} · ${totals.paidUp} of ${totals.owing} paid up · ${money(totals.outstanding)} open`}</p>
    <p class="hint">${money(season.duesAmount)} a member${due}${season.venmoHandle && ` · Venmo ${season.venmoHandle}`}</p>
    <div class="acts">${button({ label: 'Check Venmo now', small: true, kind: 'line', press: call('_clubVenmo', season.id, element) })}
      <span class="hint">${lastScan ? `Last checked ${new Date(lastScan).toLocaleString()}` : 'Reads Venmo’s payment emails in your inbox.'}</span></div>
    ${needs.length > 0 && html`<h3>Whose payment is it?</h3><p class="hint">Hold Ctrl or ⌘ to pick several riders; it is split by what each owes.</p>${unmatched}`}
    ${
      members.length
        ? members.map(
            (member) =>
              html`${row({
                title: member.name,
                detail: [member.role, member.group, member.contact || 'no contact'].filter(Boolean).join(' · '),
                figure: figure(member.balance ? `${money(member.balance)} open` : money(member.paid)),
                actions: html`${pill(member.status, tones[member.status])}
              ${button({ label: 'Pay', small: true, press: call('_clubPaidFromBoard', season.id, member.id, element) })}`,
                more: { 'data-clubrow': member.id },
              })}${payForm(member.id, season.id)}`,
          )
        : empty({
            text: isLeft
              ? 'The members have gone on to another season. Who paid for this one stands under Payments.'
              : 'No active members in this season yet. Tick them under Members, and Edit field gives all of them their season.',
          })
    }
  </div>`;
}

export function drawMember({ member, season, dues, people: known }: MemberDues): Html {
  return html`<div data-clubmember="${member.id}" data-clubbal="${dues.balance}">
    ${row({
      title: html`${pill(dues.status, tones[dues.status])} ${money(dues.paid)} of ${money(dues.owed)}`,
      detail: season ? season.name : 'No season',
      actions: button({ label: 'Record a payment', small: true, press: call('_clubMemberPay', member.id, element) }),
    })}${payForm(member.id, '')}
    ${dues.payments.map(({ payer, amount, paidDate, method, note }) =>
      row({
        title: payer,
        detail: [method, note].filter(Boolean).join(' · '),
        figure: figure(money(amount)),
        detailFigure: figure(dayLabel(paidDate)),
      }),
    )}
    ${known.length > 0 && html`<p class="hint">Written to: ${known.map(({ name, email }) => (email ? `${name} (${email})` : name)).join(', ')}</p>`}
  </div>`;
}

export function drawSeries({ series, upcoming, counts, toMake }: SeriesPlan): Html {
  const { days, daysOk, startTime, endTime, location, capacity, endDate } = series;
  const time = startTime && ` · ${clockText(startTime)}${endTime && `–${clockText(endTime)}`}`;
  const numbers = [
    `${counts.upcoming} coming up`,
    `${counts.past} held`,
    counts.cancelled && `${counts.cancelled} cancelled`,
    counts.avgAttendance && `about ${counts.avgAttendance} riders a practice`,
  ].filter(Boolean);
  const none = daysOk ? 'No practices made yet.' : 'Put the days in Days, for example "Tue, Thu", then make the practices.';
  const until = endDate ? dayLabel(endDate) : 'the next 8 weeks (set an End date for the whole season)';
  const make = html`<div class="acts">${button({ label: `Make ${toMake} ${toMake === 1 ? 'practice' : 'practices'}`, small: true, kind: 'primary', press: call('_clubMakePractices', series.id, element) })}
    <span class="hint">${endDate ? `through ${until}` : until}</span></div>`;
  return html`<div data-clubseries="${series.id}">
    <p><b>${days || 'No days set'}</b>${time}${location && ` · ${location}`}${capacity > 0 && ` · up to ${capacity} riders`}</p>
    <p class="hint">${numbers.join(' · ')}</p>
    ${
      upcoming.length
        ? upcoming.map(({ id, label, status, attendance }) =>
            row({
              title: label,
              detail: [status || 'Scheduled', attendance && `${attendance} came`].filter(Boolean).join(' · '),
              press: call('_openEntityPage', 'practice', id),
            }),
          )
        : html`<p>${none}</p>`
    }
    ${toMake ? make : daysOk && html`<p class="hint">Every practice through the end date is made. Change the days or dates and new ones can be made.</p>`}
  </div>`;
}

/** Who is ticked in a roll call that is not saved yet, by practice: a coach who looks up a rider finds the ticks on coming back. */
export const ticks: Map<string, ReadonlySet<string>> = new Map();
asksBeforeLeaving(() => ticks.size > 0);

export function drawRoll({ practice, riders, coaches }: RollCall): Html {
  const { id, label, startTime, status, capacity, group } = practice;
  const unsaved = ticks.get(id);
  const isHere = (member: RollMember): boolean => unsaved?.has(member.id) ?? member.here;
  const here = riders.filter(isHere).length;
  const box = (member: RollMember): Html =>
    html`<label class="tick"><input type="checkbox" class="chk" data-clubrc="${member.id}" ${isHere(member) && 'checked'} onchange="${call('_clubRollTick', id)}" />${member.name}<small>${member.group || member.role}</small></label>`;
  const isFull = capacity > 0 && here > capacity;
  const set = (words: string, to: string, kind?: 'danger'): Html =>
    button({ label: words, small: true, kind, press: call('_clubRollStatus', id, to) });
  return html`<div data-clubroll="${id}"${unsaved && html` class="editing" data-dirty="1"`}>
    <p><b class="${isFull ? 'late' : ''}"><span data-clubhere>${here}</span>${capacity > 0 && ` of ${capacity}`} riders here</b> · ${label}${startTime && ` · ${clockText(startTime)}`} ${pill(status, status === 'Cancelled' ? 'red' : status === 'Done' ? 'green' : 'text')}</p>
    <div class="club-roll">${riders.length ? riders.map(box) : html`<p>No active riders in ${group || 'the club'} yet.</p>`}</div>
    ${coaches.length > 0 && html`<h3>Coaches and volunteers</h3><div class="club-roll">${coaches.map(box)}</div>`}
    ${unsaved && html`<p class="hint">These ticks are not saved yet.</p>`}
    <div class="acts">${button({ label: 'Save roll call', small: true, kind: 'primary', press: call('_clubRollSave', id) })}
      ${status === 'Cancelled' ? set('Back on', 'Scheduled') : html`${set('Mark done', 'Done')}${set('Cancel practice', 'Cancelled', 'danger')}`}</div>
  </div>`;
}

export function drawRacers({ race, entries, notYet }: Racers): Html {
  const { deadline, deadlineDays, fee } = race;
  const url = wholeAddress(race.url);
  const left =
    deadlineDays === null
      ? ''
      : deadlineDays < 0
        ? 'registration is closed'
        : deadlineDays === 0
          ? 'register today'
          : `${counted(deadlineDays, 'day')} to register`;
  const mark = (id: string, key: 'registered' | 'feePaid', label: string, isOn: boolean): Html =>
    html`<label class="tick"><input type="checkbox" class="chk" ${isOn && 'checked'} onchange="${call('_clubEntry', id, key, element)}" />${label}</label>`;
  const typed = (id: string, key: 'place' | 'raceTime', label: string, value: string): Html =>
    html`<input class="club-result" aria-label="${label}" placeholder="${label}" value="${value}" onchange="${call('_clubEntry', id, key, element)}" />`;
  return html`<div data-clubracers="${race.id}">
    <p>${[dayLabel(race.date), deadline && `until ${dayLabel(deadline)}`, left, fee ? `${money(fee)} entry fee` : ''].filter(Boolean).join(' · ')}
      ${/^https?:/i.test(url) && html`· <a class="link" href="${url}" target="_blank" rel="noopener noreferrer">Register</a>`}</p>
    ${entries.map(({ id, member, category, registered, feePaid, place, raceTime }) =>
      row({
        title: member,
        detail: category,
        actions: html`${mark(id, 'registered', 'Registered', registered)}${mark(id, 'feePaid', 'Fee paid', feePaid)}${typed(id, 'place', 'Place', place)}${typed(id, 'raceTime', 'Time', raceTime)}`,
      }),
    )}
    ${!entries.length && empty({ text: 'Nobody is entered yet.' })}
    ${
      notYet.length > 0 &&
      html`<div class="acts">${notYet.length > 1 && button({ label: `Add all ${notYet.length} racers`, small: true, kind: 'line', press: call('_clubAddRacers', race.id, '') })}
      ${notYet.map(({ id, name }) => button({ label: `+ ${name}`, small: true, press: call('_clubAddRacers', race.id, id) }))}</div>`
    }
  </div>`;
}

const mostNamed = 12;

export function drawGroups(seasonId: string, groups: readonly MailGroup[], lists: readonly GroupList[] = []): Html {
  const missing = [...new Set(groups.flatMap(({ noContact }) => noContact))];
  const unnamed = missing.length - mostNamed;
  const named = missing.slice(0, mostNamed).join(', ') + (unnamed > 0 ? ` and ${unnamed} more` : '');
  const change = ({ added, removed }: GroupList): string => (added || removed ? ` · +${added} −${removed}` : '');
  const rows = lists.length
    ? lists.map((list) =>
        row({ title: list.name, detail: `${people(list.count)}${change(list)}`, press: call('_openEntityPage', list.type, list.id) }),
      )
    : groups.map(({ key, label, contacts }) =>
        row({ title: label, detail: people(contacts.length), press: call('_clubGroupOpen', seasonId, key) }),
      );
  return html`<div data-clubgroups="${seasonId}">
    ${rows}
    ${missing.length > 0 && html`<p class="late">No contact with an email yet: ${named}. Put the parent or the rider in Contact on the member.</p>`}
    <p class="hint">Open a list to email it. Refresh after the roster or dues change.</p>
    <div class="acts">${button({ label: 'Make / refresh the lists', small: true, kind: 'line', press: call('_clubGroups', seasonId, element) })}</div>
  </div>`;
}

const said = <Answer extends { ok: true }>(answer: Answer | { ok: false; error: string }): Read<Answer> =>
  answer.ok ? answer : answer.error;
const shown = <Answer>(read: Read<Answer> | undefined, draw: (answer: Answer) => Html): Html =>
  typeof read === 'string' ? failed(read) : read ? draw(read) : html``;

registerSection({
  type: 'club_dues',
  label: 'Dues',
  desc: 'Who has paid, and what came in by Venmo',
  defaultSize: { w: 8, h: 7 },
  fits: ['club_season'],
  tables: ['club_member', 'dues_payment', 'club_season'],
  loadEntity: async ({ id }) => ({ clubDues: said(await ask(duesBoard, { id })) }),
  renderEntity: ({ clubDues }) => shown(clubDues, drawBoard),
});
registerSection({
  type: 'club_groups',
  label: 'Mail lists',
  desc: 'Lists of the families, kept from the roster and the dues',
  defaultSize: { w: 4, h: 4 },
  fits: ['club_season'],
  tables: ['club_member'],
  loadEntity: async ({ id }) => ({ clubGroups: said(await ask(mailGroups, { seasonId: id })) }),
  renderEntity: ({ id, clubGroups }) => shown(clubGroups, ({ groups }) => drawGroups(id, groups)),
});
registerSection({
  type: 'club_member_dues',
  label: 'Member’s dues',
  labelEntity: 'Dues',
  desc: 'What the member owes and has paid',
  defaultSize: { w: 6, h: 4 },
  fits: ['club_member'],
  tables: ['club_member', 'dues_payment'],
  loadEntity: async ({ id }) => ({ clubMember: said(await ask(memberDues, { id })) }),
  renderEntity: ({ clubMember }) => shown(clubMember, drawMember),
});
registerSection({
  type: 'club_series',
  label: 'Practice plan',
  desc: 'What is coming up, and what can be made',
  defaultSize: { w: 6, h: 5 },
  fits: ['practice_series'],
  tables: ['practice', 'practice_series'],
  loadEntity: async ({ id }) => ({ clubSeries: said(await ask(seriesPlan, { id })) }),
  renderEntity: ({ clubSeries }) => shown(clubSeries, drawSeries),
});
registerSection({
  type: 'club_roll',
  label: 'Roll call',
  desc: 'Who is here today',
  defaultSize: { w: 8, h: 7 },
  fits: ['practice'],
  tables: ['club_member'],
  loadEntity: async ({ id }) => ({ clubRoll: said(await ask(rollCall, { id })) }),
  renderEntity: ({ clubRoll }) => shown(clubRoll, drawRoll),
});
registerSection({
  type: 'club_racers',
  label: 'Racers',
  desc: 'Who starts, who is registered, and the results',
  defaultSize: { w: 8, h: 6 },
  fits: ['race'],
  tables: ['race_entry', 'club_member', 'race'],
  loadEntity: async ({ id }) => ({ clubRacers: said(await ask(racers, { id })) }),
  renderEntity: ({ clubRacers }) => shown(clubRacers, drawRacers),
});
