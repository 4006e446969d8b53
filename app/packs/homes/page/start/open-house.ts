/** Holds a home open: which, when, by whom, with or without a page, and who is invited. */
import { ask } from '#core/page/ask.ts';
import { call, checked, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { checkbox, field, textArea } from '#core/page/kit.ts';
import { _zvTodayLocal, localDay } from '#book/records/shared/calendar-day.ts';
import type { ViewState } from '#day/start/shared/view.ts';
import type { Part } from '#day/start/shared/walkthrough.ts';
import { listingBuyers, type MatchedBuyer } from '../../shared/matches-routes.ts';
import { openHouseFault, openHouseWhen } from '../../shared/open-house.ts';
import { type Host, makeOpenHouse, openHouseSetup, type SellerHome, sellerHomes } from '../../shared/start-routes.ts';
import { backHome, current, drawn, homeNamed, homeRows, option, stage, waiting } from './pieces.ts';

interface Options {
  kind: 'open' | 'broker';
  date: string;
  start: string;
  end: string;
  note: string;
  hosts: { [id: string]: boolean };
  publish: boolean;
  signIn: boolean;
  invite: { [contactId: string]: boolean };
  fromName: string;
}
export interface OhView extends ViewState {
  view: 'oh';
  /** The home, the options, what happens, the result. */
  step: number;
  homes: SellerHome[];
  unread?: string | undefined;
  home?: SellerHome;
  setup: { hosts: Host[]; fromName: string };
  buyers: MatchedBuyer[];
  o: Options;
  busy: boolean;
  busyText?: string;
  error: string;
  parts?: Part[];
  made?: { id: string; type: string; url: string };
}
const mine = (): OhView | undefined => current<OhView>('oh');

/** The next such weekday, never today. */
export function nextWeekday(weekday: number, from: Date = new Date()): string {
  const days = (weekday - from.getDay() + 7) % 7 || 7;
  return localDay(new Date(from.getFullYear(), from.getMonth(), from.getDate() + days));
}
const [tuesday, saturday] = [2, 6];

export async function openOh(listingId = '', who = ''): Promise<void> {
  const place = waiting('create an open house');
  const answer = await ask(sellerHomes, {});
  if (stage().ST.cur !== place) return;
  const view: OhView = {
    view: 'oh',
    said: '',
    step: 1,
    homes: answer.ok ? answer.homes.filter(({ closed }) => !closed) : [],
    unread: answer.ok ? undefined : answer.error,
    setup: { hosts: [], fromName: '' },
    buyers: [],
    o: {
      kind: 'open',
      date: nextWeekday(saturday),
      start: '13:00',
      end: '16:00',
      note: '',
      hosts: {},
      publish: true,
      signIn: true,
      invite: {},
      fromName: '',
    },
    busy: false,
    error: '',
  };
  stage().done(view);
  const wanted = listingId || homeNamed(view.homes, who);
  if (wanted) await _zvsOhPick(wanted);
}

export async function _zvsOhPick(id: string): Promise<void> {
  const view = mine();
  const home = view?.homes.find((one) => one.id === id);
  if (!view || !home || view.busy) return;
  stage().setBusy(true);
  view.busy = true;
  const [setup, matched] = await Promise.all([ask(openHouseSetup, { listing: id }), ask(listingBuyers, { id })]);
  stage().setBusy(false);
  const { hosts, fromName } = setup.ok ? setup : { hosts: [], fromName: '' };
  const fitting = matched.ok ? matched.rows.filter(({ contactId, fit }) => contactId && (fit === 'high' || fit === 'mid')) : [];
  // Whoever has several searches is one buyer; the best fit comes first.
  const buyers = fitting.filter(({ contactId }, at) => fitting.findIndex((one) => one.contactId === contactId) === at);
  const ticked = hosts.filter(({ role }, at) => at === 0 || /listing agent/i.test(role)).map((one) => [one.id, true]);
  const invited = buyers.filter(({ fit, email, resting }) => fit === 'high' && email && !resting).map(({ contactId }) => [contactId, true]);
  const o = { ...view.o, hosts: Object.fromEntries(ticked), invite: Object.fromEntries(invited), fromName };
  drawn(view, { busy: false, home, setup: { hosts, fromName }, buyers, o, step: 2, error: '' });
}

export function _zvsOh<Key extends keyof Options>(key: Key, given: Options[Key], rerender = true): void {
  const view = mine();
  if (!view || view.busy) return;
  const { o } = view;
  o[key] = given;
  // A kind brings its usual day and hours, unless the user chose others.
  if (key === 'kind' && o.kind === 'broker' && o.start === '13:00')
    Object.assign(o, { date: nextWeekday(tuesday), start: '10:00', end: '13:00' });
  else if (key === 'kind' && o.kind === 'open' && o.start === '10:00')
    Object.assign(o, { date: nextWeekday(saturday), start: '13:00', end: '16:00' });
  if (key === 'publish' && !given) o.signIn = false;
  if (rerender) stage().render();
}
export function _zvsOhKind(kind: string): void {
  _zvsOh('kind', kind === 'broker' ? 'broker' : 'open');
}
export function _zvsOhTick(of: 'hosts' | 'invite', id: string, isOn: boolean): void {
  const view = mine();
  if (view && !view.busy) view.o[of][id] = isOn;
}
export function _zvsOhStep(to: number): void {
  const view = mine();
  if (!view || view.busy || (to > 1 && !view.home)) return;
  const { date, start, end } = view.o;
  const error = to > 2 ? openHouseFault(date, start, end, _zvTodayLocal()) : '';
  drawn(view, { step: error ? 2 : to, error });
}

const tickedIn = ({ setup, buyers, o }: Pick<OhView, 'setup' | 'buyers' | 'o'>): { hosts: Host[]; invited: MatchedBuyer[] } => ({
  hosts: setup.hosts.filter(({ id }) => o.hosts[id]),
  invited: buyers.filter(({ contactId }) => o.invite[contactId]),
});

export function ohHappens(view: Pick<OhView, 'home' | 'setup' | 'buyers' | 'o'>): string[] {
  const { home, o } = view;
  const { hosts, invited } = tickedIn(view);
  const count = invited.length;
  const withLink = o.publish && o.signIn;
  return [
    `${o.kind === 'broker' ? 'A broker open' : 'An open house'} for ${home?.addr} goes on your calendar: ${openHouseWhen(o.date, o.start, o.end)}.`,
    hosts.length
      ? `Held by ${hosts.map(({ name }) => name).join(' and ')}.`
      : 'No one is down to hold it open yet. You can add hosts on the record.',
    o.publish
      ? `Its page goes live at a link of its own, from “${o.fromName || 'you'}”. No RSVP: buyers come by any time during it.`
      : 'No public page for now. You can publish one from the record later.',
    count
      ? `${count} buyer${count === 1 ? '' : 's'} whose search it fits get the invite email${o.publish ? ', with the page link' : ''}: ${invited.map(({ name }) => name).join(', ')}.`
      : 'No buyers are invited. You can invite more from the record.',
    withLink &&
      (hosts.some(({ email }) => email)
        ? 'Each host gets an email with the sign-in link for the door, where walk-ins are added as they arrive.'
        : 'The sign-in link needs a host with an email address. Add one on the record.'),
    `${home?.seller ? `${home.seller.name}’s` : 'The'} seller page shows it on its own, and afterwards how many came through.`,
  ].filter((line) => typeof line === 'string');
}

export async function _zvsOhGo(): Promise<void> {
  const view = mine();
  if (!view?.home || view.busy) return;
  const { hosts, invited } = tickedIn(view);
  drawn(view, { busy: true, busyText: 'Setting it up…', error: '' });
  const answer = await ask(makeOpenHouse, {
    ...view.o,
    listingId: view.home.id,
    hosts: hosts.map(({ id }) => id),
    invite: invited.map(({ contactId }) => contactId),
  });
  if (!answer.ok) return drawn(view, { busy: false, error: answer.error || 'It was not set up.' });
  const { id, type, url, parts } = answer;
  drawn(view, { busy: false, made: { id, type, url }, parts, step: 4 });
}

function options({ o, setup, buyers }: OhView): Html {
  const kit = on._zvsWizKit;
  const tiles = [
    { k: 'open', t: 'Open house', sub: 'For everybody' },
    { k: 'broker', t: 'Broker open', sub: 'For agents' },
  ];
  const time = (label: string, key: 'start' | 'end'): Html =>
    field({ label, type: 'time', value: o[key], change: call('_zvsOh', key, value, false) });
  const words = (...parts: string[]): string => parts.filter(Boolean).join(' · ');
  const hosts = setup.hosts.map(({ id, name, role, email }) =>
    checkbox({ label: words(name, role, email), checked: o.hosts[id] === true, change: call('_zvsOhTick', 'hosts', id, checked) }),
  );
  const invited = buyers.map(({ contactId, name, email, fit, resting }) =>
    checkbox({
      label: words(name, resting || (fit === 'high' ? 'Strong fit' : 'Good fit'), email || 'no email'),
      checked: o.invite[contactId] === true,
      disabled: !email,
      change: call('_zvsOhTick', 'invite', contactId, checked),
    }),
  );
  return html`${kit.tiles(stage(), tiles, o.kind, '_zvsOhKind')}
    ${field({ label: 'Day', type: 'date', value: o.date, change: call('_zvsOh', 'date', value, false) })}${time('From', 'start')}${time('To', 'end')}
    ${textArea({ label: 'A line about it', rows: 2, value: o.note, input: call('_zvsOh', 'note', value, false) })}
    ${kit.lbl('Who holds it open')}${hosts.length > 0 ? hosts : kit.help('Nobody is named on the listing. You can add hosts on the record.')}
    ${option('A public page', 'At a link of its own; nobody has to register', o.publish, call('_zvsOh', 'publish', checked))}
    ${option('A sign-in link for the door', 'Goes to the hosts by email', o.signIn, call('_zvsOh', 'signIn', checked), !o.publish)}
    ${o.publish && field({ label: 'It comes from', value: o.fromName, input: call('_zvsOh', 'fromName', value, false) })}
    ${kit.lbl('Buyers whose search it fits')}${invited.length > 0 ? invited : kit.help('No buyer’s search fits this home yet.')}`;
}

const steps = ['The home', 'When and who', 'Here’s what happens', 'Done'];

on._zvsView<OhView>('oh', {
  hasBox: () => false,
  draw(view) {
    const [kit, at] = [on._zvsWizKit, stage()];
    const { step, home, homes, unread, made, parts = [] } = view;
    const head = kit.head('An open house', home?.addr ?? '', steps, step, '_zvsOhStep');
    if (step === 4 && made) {
      const open = kit.btn(at, 'Open its record', call('_zvsRec', made.type, made.id), true);
      const page = made.url ? [kit.btn(at, 'See the page', call('_zvsLink', made.url))] : [];
      return html`${head}${kit.done(at, 'It is set up', parts, [open, ...page, backHome()])}`;
    }
    const body =
      step === 1 || !home
        ? homeRows(homes, ({ id }) => call('_zvsOhPick', id), unread, call('_zvsChip', 'openhouse'))
        : step === 2
          ? options(view)
          : kit.what(ohHappens(view));
    const press = step === 1 ? '' : step === 3 ? call('_zvsOhGo') : call('_zvsOhStep', step + 1);
    const title = step === 1 ? 'Which home?' : steps[step - 1]!;
    return html`${head}${kit.card(at, html`${kit.h2(at, title)}${body}${kit.nav(at, view, step - 1, press, step === 3 ? 'Set it up' : 'Continue', '_zvsOhStep')}`)}`;
  },
});
