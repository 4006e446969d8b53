import { groupOf, seasonFor } from '#packs/club/shared/club.ts';
import { _evTimeParse } from '#day/calendar/shared/event-time.ts';
import { dayKey, num, str } from '#packs/registry/shared/fields.ts';
import { hoursText, html } from '../text.ts';
import { countField, dayRow } from './general.ts';
import {
  commonFields,
  dots,
  emailField,
  form,
  formFields,
  kind,
  nothing,
  phoneField,
  section,
  within,
  type BlockKind,
  type FormField,
} from './kind.ts';

const weekMs = 7 * 86_400_000;
const clock = ({ startTime }: { startTime?: string }): string => _evTimeParse(str(startTime)).t;

interface Schedule {
  practices: { date: string; time: string; location: string; group: string; isCancelled: boolean }[];
  series: { name: string; days: string; time: string; location: string; group: string }[];
}
interface Race {
  date: string;
  name: string;
  location: string;
  deadline: string;
  isClosed: boolean;
  address: string;
}
interface Season {
  name: string;
  amount: number;
  due: string;
  venmo: string;
}

const joinFields: readonly FormField[] = [
  { label: 'Parent or guardian name (or yours, for an adult)', name: 'name', half: true, required: true, autocomplete: 'name' },
  emailField,
  phoneField,
  { label: 'Joining as', type: 'select', half: true, options: ['A youth rider', 'An adult rider', 'A coach or volunteer'] },
  { label: 'Rider name', half: true },
  { label: 'Grade or age', half: true },
  { label: 'Riding so far', type: 'select', options: ['New to mountain biking', 'Some trail riding', 'Already racing'] },
  { label: 'Anything we should know', name: 'message', type: 'textarea' },
];

export const club: { [kind: string]: BlockKind } = {
  club_schedule: kind<Schedule>({
    label: 'Practice schedule',
    desc: 'The next practices from your practice series, with cancellations marked',
    group: 'Club',
    needs: ['practice', 'practice_series'],
    fields: [
      ...commonFields,
      { key: 'weeks', label: 'Weeks ahead', type: 'number', min: 1, max: 12 },
      { key: 'showSeries', label: 'Show the standing times', type: 'toggle' },
    ],
    defaults: { heading: 'Practice schedule', weeks: 3, showSeries: true },
    async load({ store, today }, block) {
      const last = new Date(Date.parse(today) + weekMs * within(block['weeks'], 1, 12, 3)).toISOString().slice(0, 10);
      const [practices, series] = await Promise.all([store.find('practice'), store.find('practice_series')]);
      return {
        practices: practices
          .map((one) => ({ one, date: dayKey(one.practiceDate) }))
          .filter(({ date }) => date >= today && date <= last)
          .toSorted((a, b) => a.date.localeCompare(b.date) || clock(a.one).localeCompare(clock(b.one)))
          .map(({ one, date }) => {
            return {
              date,
              time: hoursText(one),
              location: str(one.location),
              group: groupOf(one),
              isCancelled: /cancel/i.test(str(one.status)),
            };
          }),
        series: series
          .filter(({ status, endDate }) => !/\b(?:inactive|ended|archived)/i.test(str(status)) && (dayKey(endDate) || today) >= today)
          .map((one) => ({
            name: str(one.name),
            days: str(one.days),
            time: hoursText(one),
            location: str(one.location),
            group: groupOf(one),
          })),
      };
    },
    render(block, { practices, series }, R) {
      const standing = series.map(
        ({ name, days, time, location, group }) => html`<div><b>${days || name}</b> ${dots(time, location, group)}</div>`,
      );
      const note = block['showSeries'] !== false && standing.length > 0 && html`<div class="note">${standing}</div>`;
      const rows = practices.map(({ date, time, location, group, isCancelled }) =>
        dayRow(
          R,
          date,
          dots('Practice', group),
          dots(time, location),
          isCancelled && html`<span class="tag">Cancelled</span>`,
          isCancelled,
        ),
      );
      const none = R.preview
        ? html`<p class="builder-note">No practices in this window. Make them from a practice series in zovira.</p>`
        : html`<p>The next practices will be posted here.</p>`;
      return section(block, [note, rows.length ? html`<ul class="days">${rows}</ul>` : none]);
    },
  }),
  club_races: kind<Race[]>({
    label: 'Races',
    desc: 'The next races, with where to register',
    group: 'Club',
    needs: ['race'],
    fields: [...commonFields, countField(8)],
    defaults: { heading: 'Races', count: 8 },
    async load({ store, today }, block) {
      return (await store.find('race'))
        .map((race) => {
          const deadline = dayKey(race.registrationDeadline);
          return {
            date: dayKey(race.raceDate),
            name: str(race.name),
            location: str(race.location),
            deadline,
            isClosed: deadline !== '' && deadline < today,
            address: str(race.registrationUrl),
          };
        })
        .filter(({ date }) => date >= today)
        .toSorted((a, b) => a.date.localeCompare(b.date))
        .slice(0, within(block['count'], 1, 60, 8));
    },
    render(block, races, R) {
      if (!races.length) return nothing(block, R, 'No coming races. Add a race with its date in zovira.');
      const rows = races.map(({ date, name, location, deadline, address, isClosed }) => {
        const target = isClosed ? '' : R.link(address);
        const until = isClosed ? 'Registration is closed' : deadline && `Register by ${R.fmtDate(deadline)}`;
        return dayRow(R, date, name, dots(location, until), target !== '' && html`<a href="${target}">Register</a>`);
      });
      return section(block, html`<ul class="days">${rows}</ul>`);
    },
  }),
  club_dues: kind<Season | undefined>({
    label: 'Dues',
    desc: 'What the season costs, until when and how to pay',
    group: 'Club',
    needs: ['club_season'],
    fields: commonFields,
    defaults: { heading: 'Dues' },
    async load({ store, today }) {
      const season = seasonFor(await store.find('club_season'), today);
      return (
        season && { name: str(season.name), amount: num(season.duesAmount), due: dayKey(season.duesDue), venmo: str(season.venmoHandle) }
      );
    },
    render(block, season, R) {
      if (!season?.amount) return nothing(block, R, 'Set the dues of the current season in zovira to show them here.');
      const { name, amount, due, venmo } = season;
      const handle = /^@?([\w-]{3,40})$/.exec(venmo)?.[1];
      // Families pay what stands here, to the cent.
      const sum = Number.isInteger(amount) ? R.money(amount) : `$${amount.toLocaleString('en-US', { minimumFractionDigits: 2 })}`;
      const pay = handle && html`<p>Pay by Venmo to <a href="https://venmo.com/u/${handle}">@${handle}</a></p>`;
      return section(
        block,
        html`<div class="box"><b class="large">${sum}</b><span>${dots(name, due && `due ${R.fmtDate(due)}`)}</span>${pay}</div>`,
      );
    },
  }),
  club_join: {
    label: 'Join form',
    desc: 'New families sign up; each comes back as a lead, a contact and a member',
    group: 'Club',
    form: 'club_join',
    needs: ['club_member'],
    fields: [...commonFields, ...formFields],
    defaults: { heading: 'Join the team', button: 'Send' },
    render(block, _, R) {
      const drawn = form(R, block, 'club_join', joinFields);
      return drawn && section(block, drawn);
    },
  },
};
