// Whom the zone is for, and who sends it.
import { call, element, event, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, caption, field, pill, partHead, textArea } from '#core/page/kit.ts';
import { holds } from '#core/shared/searched.ts';
import { noLongerThere } from '#book/contacts/shared/contact-status.ts';
import { _roomPreviewUrl, personalLink } from '#zones/hub/shared/addresses.ts';
import type { TeamPerson } from '#zones/hub/shared/payload.ts';
import { isLive } from '#zones/hub/shared/zone.ts';
import type { Person } from '../shared/routes.ts';
import { typedTeam } from '../shared/typed-team.ts';
import { _roomState, boxes, byId } from './state.ts';

const mostSeen = 200;
const mostHits = 8;
const plain = (text = ''): string => text.trim().toLowerCase();

export function keyOf({ email, name }: TeamPerson): string {
  return plain(email) || plain(name);
}

/** `id` is what an audience calls them. Whoever was merged since, or is on an older page, is known by their address or name. */
function linkCell({ email, name }: TeamPerson, id: string): Html | '' {
  const { room, contacts } = _roomState.pf;
  if (!room?.url || !isLive(room)) return '';
  const readers = Object.entries(room.content?.viewers ?? {});
  const others = readers.filter(([, one]) => !contacts.some((contact) => contact.id === one.id));
  const [ref] =
    readers.find(([, one]) => one.id === id) ??
    others.find(([, one]) => email && plain(one.email) === plain(email)) ??
    others.find(([, one]) => !one.id && name && plain(one.name) === plain(name)) ??
    [];
  if (!ref) return '';
  const link = personalLink(room.url, ref);
  return html`${button({ label: 'Copy link', small: true, press: call('_saRoomCopy', element), more: { title: 'Copy this person’s own link', 'data-url': link } })}
    <a class="btn small" href="${_roomPreviewUrl(link, room.previewKey)}" target="_blank" rel="noopener noreferrer" title="Open the zone as they see it">Open</a>`;
}

/** On a published zone, each row has room for the envelope that marks somebody for an invite. */
function envelope({ email, name }: TeamPerson, isBuyer: boolean): Html | '' {
  const { room } = _roomState.pf;
  if (!room || !isLive(room)) return '';
  if (!isBuyer || !email) return html`<span class="rb-env"></span>`;
  const box = attributes({
    type: 'checkbox',
    class: 'roomInvC unseen',
    value: email,
    'data-name': name,
    'aria-label': `Email ${name} an invite`,
    onchange: call('_rbPeopleCounts'),
  });
  return html`<label class="rb-env" title="Email ${name} an invite when you press Send invite"><input${box} />✉</label>`;
}

function personRow(person: TeamPerson, family: string, key: string, ticked: boolean, mark: Html | '' = ''): Html {
  const { name = '', role = '', email = '' } = person;
  const box = {
    type: 'checkbox',
    class: `${family} rbP chk`,
    value: key,
    checked: ticked,
    'data-name': name,
    'data-role': role,
    'data-email': email,
  };
  return html`<div class="rb-person"><label class="tick"><input${attributes(box)} />
    <span class="grow"><b>${name}</b>${role && html`<span class="muted"> · ${role}</span>`} ${mark}<br /><span class="sm muted">${email}</span></span></label>${envelope(person, family === 'roomCon')}${linkCell(person, family === 'roomTeamPick' ? `team:${key}` : key)}</div>`;
}

const buyerRow = (one: Person, ticked: boolean): Html =>
  personRow({ ...one, role: one.jobTitle }, 'roomCon', one.id, ticked, one.left && pill(noLongerThere, 'amber'));

function group(name: string, title: string, rows: Html[] | Html): Html {
  return html`${partHead({ title, actions: html`<span class="sm muted" id="rbCnt-${name}"></span>` })}<div data-grp="${name}">${rows}</div>`;
}

function _rbTeamSection(): Html {
  const { roster, room } = _roomState.pf;
  const onZone = room?.content?.team ?? [];
  const rows = [...new Map([...onZone, ...roster].map((one) => [keyOf(one), one]))].map(([key, one]) => {
    const isOn = onZone.some((other) => keyOf(other) === key);
    const isNew = !isOn && !room?.teamSeen?.includes(key);
    return personRow(one, 'roomTeamPick', key, isOn || isNew, isNew && room ? pill('new on the account', 'green') : '');
  });
  return html`${group('team', 'Your team', rows.length ? rows : html`<p class="hint" id="rbTeamEmpty">Nobody from your side yet.</p>`)}
    ${field({ label: 'Add a teammate', input: call('_rbTeamSearch', value), more: { id: 'rbTeamQ', placeholder: 'Search your organization', onkeydown: call('_rbTeamKey', event) } })}<div id="rbTeamHits"></div>`;
}

function inviteRow(id: string): Html {
  return html`${textArea({ label: 'Note in the invite', over: true, rows: 2, more: { id: 'roomInvNote', placeholder: 'A line of your own, above the link' } })}
    <div class="rb-choices">${button({ label: '✉ Send invite', kind: 'line', small: true, press: call('_roomInviteSend', element), more: { id: 'roomInvBtn' } })}
    ${button({ label: 'All invites', small: true, press: call('_roomInvitesOffer', id) })}${button({ label: 'Send an update', small: true, press: call('_roomUpdateOffer', id, element) })}</div>`;
}

export function peopleBlock(): Html {
  const { pf, entityType, companyId } = _roomState;
  const { room, contacts, partnerRoster } = pf;
  // A page that was never published is for the person it is about; a household's, for all who are on it.
  const first = entityType === 'buyer_zone' ? contacts.map(({ id }) => id) : [companyId];
  const ticked = room ? (room.contactIds ?? room.content?.contactIds ?? []) : first;
  const buyers = contacts.map((one) => buyerRow(one, ticked.includes(one.id)));
  const partners = partnerRoster.map((one) =>
    personRow({ ...one, role: one.org }, 'roomPartner', one.id, room?.content?.partnerIds?.includes(one.id) === true),
  );
  return html`${group('buyer', 'Their people', buyers.length ? buyers : html`<p class="hint">This account has no contacts yet.</p>`)}
    ${room && isLive(room) && inviteRow(room.id)}${partners.length > 0 && group('partner', 'Partners', partners)}${_rbTeamSection()}`;
}

/** Shows a corrected address where the form that stands open names the old one. */
export function showAddress(before: string, email: string): void {
  for (const box of boxes('.roomCon').filter(({ dataset }) => plain(dataset['email']) === plain(before))) {
    const person = _roomState.pf.contacts.find(({ id }) => id === box.value);
    const row = person && box.closest('.rb-person');
    if (!row) continue;
    person.email = email;
    row.outerHTML = buyerRow(person, box.checked).text;
  }
}

export function _rbPeopleCounts(): void {
  for (const { dataset } of boxes('[data-grp]')) {
    const all = boxes(`[data-grp="${dataset['grp']}"] .rbP`);
    byId(`rbCnt-${dataset['grp']}`)?.replaceChildren(`${all.filter(({ checked }) => checked).length} of ${all.length}`);
  }
  const [send, marked] = [byId<HTMLButtonElement>('roomInvBtn'), boxes('.roomInvC:checked').length];
  const label = marked ? `✉ Send invite (${marked})` : '✉ Send invite';
  if (send) Object.assign(send, { disabled: !marked, innerHTML: caption({ label, small: true }).text });
}

export function _rbPeople(): Person[] {
  return boxes('.roomCon:checked').flatMap((box) => _roomState.pf.contacts.find(({ id }) => id === box.value) ?? []);
}

/** The ticked teammates, then those of the typed lines. */
export function team(): TeamPerson[] {
  const ticked = boxes('.roomTeamPick:checked').map(({ dataset: { name, role, email } }) => ({ name, role, email }));
  const typed = typedTeam(byId('roomTeam')?.value ?? '');
  return [...new Map([...ticked, ...typed].filter(keyOf).map((one) => [keyOf(one), one])).values()];
}

export function teamReaders(): Person[] {
  return team().map((one) => ({ id: `team:${keyOf(one)}`, name: one.name ?? '', jobTitle: one.role ?? '', email: one.email ?? '' }));
}

export function _rbTeamSeen(): string[] {
  return boxes('.roomTeamPick')
    .map((box) => box.value)
    .slice(0, mostSeen);
}

export function _rbTeamSearch(typed: string): void {
  const wanted = plain(typed);
  const shown = new Set(_rbTeamSeen());
  const hits: Html[] = [];
  for (const [at, { name, email, role }] of _roomState.pf.orgRoster.entries()) {
    if (shown.has(keyOf({ name, email })) || !holds([name, email, role].join(' '), wanted)) continue;
    shown.add(keyOf({ name, email }));
    hits.push(
      html`<button type="button" class="rb-entry" onclick="${call('_rbTeamAdd', at)}">+ <b>${name}</b>${role && ` · ${role}`} <span class="sm muted">${email}</span></button>`,
    );
  }
  const found = hits.length ? html`${hits.slice(0, mostHits)}` : html`<p class="hint">Nobody in your organization matches.</p>`;
  const list = byId<HTMLElement>('rbTeamHits');
  if (list) list.innerHTML = wanted.length < 2 ? '' : found.text;
}

/** Enter adds the first who was found. */
export function _rbTeamKey(press: KeyboardEvent): void {
  if (press.key !== 'Enter') return;
  press.preventDefault();
  byId<HTMLElement>('rbTeamHits')?.querySelector('button')?.click();
}

export function showTeammate(member: TeamPerson): void {
  if (_rbTeamSeen().includes(keyOf(member))) return;
  byId('rbTeamEmpty')?.remove();
  boxes('[data-grp="team"]')[0]?.insertAdjacentHTML('beforeend', personRow(member, 'roomTeamPick', keyOf(member), true).text);
}

export function _rbTeamAdd(at: number): void {
  const [member, search] = [_roomState.pf.orgRoster[at], byId('rbTeamQ')];
  if (!member || !search) return;
  showTeammate(member);
  search.value = '';
  search.focus();
  _rbTeamSearch('');
  on._rbRender();
  _rbPeopleCounts();
}
