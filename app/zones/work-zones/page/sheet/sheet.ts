// Shares an account with teammates: each of them gets it on their own Work Zone.
import { nameFromAddress } from '#core/shared/header-addresses.ts';
import { holds } from '#core/shared/searched.ts';
import { ask } from '#core/page/ask.ts';
import { call, element, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, checkbox, empty, field, openDialog, pill, row, sectionHead, select } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import { tableName } from '#core/shared/records.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { recordByQuery } from '#book/records/shared/record-routes.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import { readPrefill, type Prefill } from '#zones/builder/shared/routes.ts';
import { typedTeam } from '#zones/builder/shared/typed-team.ts';
import { guessRole, roleNames, type PickedRole } from '../../shared/role.ts';
import { listWorkZones, shareWorkZone, type ZoneListRow } from '../../shared/routes.ts';
import { isAddress, personKey, typedPerson } from '../../shared/rules.ts';
import { byId, tell } from '../tell.ts';

interface Row {
  name: string;
  email: string;
  title: string;
  org: string;
  lens: PickedRole;
  on: boolean;
  /** Their page holds this account already. */
  had: boolean;
  /** They have a page that would show it, which is down. */
  down: boolean;
}
interface Sheet {
  cid: string;
  acct: string;
  pf: Prefill;
  rows: Row[];
  zones: ZoneListRow[];
  me: string;
  busy: boolean;
}
interface Given {
  name: string;
  email: string;
  title?: string;
  org?: string;
}

const mostHits = 8;
let sheet: Sheet | undefined;

function addRow(state: Sheet, { name, email: given, title = '', org = '' }: Given, isOn: boolean): void {
  const email = personKey(given);
  if (!name || !email || email === state.me || state.rows.some((one) => one.email === email)) return;
  const zone = state.zones.find((one) => one.email === email);
  const holds = zone?.accounts.some(({ cid }) => cid === state.cid) ?? false;
  const down = holds && !(zone?.roomId && !zone.unpublishedAt);
  const own = zone?.role && Object.hasOwn(roleNames, zone.role) ? (zone.role as PickedRole) : undefined;
  state.rows.push({
    name,
    email,
    title,
    org,
    lens: own ?? (org ? 'partner' : guessRole(title)),
    on: isOn && !holds,
    had: holds && !down,
    down,
  });
}

/** What is ticked and chosen on the screen is what counts. */
function readBack(): void {
  for (const one of sheet?.rows ?? []) {
    const place = document.querySelector(`#tzRows [data-email="${CSS.escape(one.email)}"]`);
    one.on = place?.querySelector<HTMLInputElement>('.chk')?.checked ?? one.on;
    one.lens = (place?.querySelector('select')?.value as PickedRole | undefined) ?? one.lens;
  }
}

function personRow({ name, email, title, org, lens, on: isOn, had, down }: Row): Html {
  const choices = Object.entries(roleNames).map(([key, label]) => ({ value: key, label }));
  const words = [title, org, email].filter(Boolean).join(' · ');
  const id = `tz-${email}`;
  return html`<div${attributes({ class: 'wz-pick', 'data-email': email })}>${checkbox({ label: '', checked: isOn, disabled: had, more: { id, 'aria-label': `Share with ${name}` } })}
    <label class="grow" for="${id}"><b>${name}</b> ${had ? pill('HAS IT', 'green') : down && pill('PAGE, UNPUBLISHED', 'muted')}<br /><span class="sm muted cut">${words}</span></label>${select({ label: `The role of ${name}`, bare: true, value: lens, choices, disabled: had })}</div>`;
}

function drawRows(): void {
  const place = byId('tzRows');
  if (!place || !sheet) return;
  place.innerHTML = (
    sheet.rows.length ? html`${sheet.rows.map(personRow)}` : empty({ text: 'Nobody is on this account’s team yet. Find somebody below.' })
  ).text;
}

/** Of a contact, a deal or a lead the account that it belongs to. */
async function accountOf(entityId: string, entityType: string): Promise<string> {
  if (!['contact', 'opportunity', 'lead'].includes(entityType)) return entityId;
  const answer = await ask(recordByQuery, { type: tableName(entityType), id: entityId });
  if (!answer.ok) throw new Error(answer.error);
  return firstText(answer.record, 'companyId', 'accountId');
}

export async function openSheet(entityId: string, entityType: string): Promise<void> {
  try {
    const cid = await accountOf(entityId, entityType);
    if (!cid) {
      const what = entityType === 'contact' ? 'person' : 'deal';
      const msg = `A Work Zone is built per account — link this ${what} to a company, then share.`;
      return tell('info', 'Put this record on an account first', msg);
    }
    const [pf, listed, config] = await Promise.all([
      ask(readPrefill, { entityType: 'company', entityId: cid, variant: 'team' }),
      ask(listWorkZones, {}),
      ask(readConfig, {}),
    ]);
    if (!pf.ok) return tell('error', 'Could not read the account', pf.error);
    const mine: Sheet = {
      cid,
      acct: pf.company?.name ?? '',
      pf,
      rows: [],
      zones: listed.ok ? listed.zones : [],
      me: personKey('userEmail' in config && config.userEmail),
      busy: false,
    };
    for (const { name = '', email = '', role } of pf.roster) addRow(mine, { name, email, title: role }, true);
    for (const { name, email, jobTitle, org } of pf.partnerRoster) addRow(mine, { name, email, title: jobTitle, org }, false);
    sheet = mine;
    show(mine);
  } catch (error) {
    tell('error', 'Share with a teammate', (error as Error).message);
  }
}

function show(mine: Sheet): void {
  const dialog = openDialog({
    id: 'tzSheet',
    title: `Share ${mine.acct} with a teammate`,
    width: 640,
    body: html`<p class="hint">Each of them has one page with the accounts you share. It follows your records by itself.</p>
      <div id="tzRows" class="wz-list"></div>
      ${sectionHead({ title: 'Somebody else' })}
      ${field({ label: 'Search your organization', bare: true, type: 'search', input: call('_tzSearch', value), more: { id: 'tzQ', placeholder: 'Search your organization' } })}<div id="tzHits"></div>
      <div data-enter>${field({ label: 'Name', more: { id: 'tzName' } })}${field({ label: 'Email', type: 'email', more: { id: 'tzEmail' } })}
      ${field({ label: 'Job title', more: { id: 'tzTitle' }, end: button({ label: 'Add', small: true, kind: 'line', press: call('_tzAddFree') }) })}</div>
      ${field({ label: 'What you would tell them about this account', bare: true, more: { id: 'tzTell', maxlength: 600, placeholder: 'What would you tell them about this account?' } })}
      ${checkbox({ label: 'A manager’s page: your whole open pipeline', more: { id: 'tzManager' } })}`,
    actions: [
      button({ label: 'Cancel', press: call('_dialogClose', element) }),
      button({ label: 'Share', kind: 'primary', press: call('_tzShare', element) }),
    ],
    closed: () => {
      if (sheet === mine) sheet = undefined;
    },
  });
  keepsTyped(dialog);
  drawRows();
}

export function _tzSearch(typed: string): void {
  const [place, text] = [byId('tzHits'), typed.trim()];
  if (!place || !sheet) return;
  if (text.length < 2) return place.replaceChildren();
  const { rows, me, pf } = sheet;
  const found = pf.orgRoster.filter(({ name = '', email = '', role = '' }) => {
    const key = personKey(email);
    return holds(`${name} ${email} ${role}`, text) && key !== me && !rows.some((one) => one.email === key);
  });
  const hits = found.slice(0, mostHits).map(({ name = '', email = '', role = '' }) =>
    row({
      title: name + (role && ` · ${role}`),
      detail: email,
      actions: button({ label: '+ Add', small: true, kind: 'line', press: call('_tzPick', name, email, role) }),
    }),
  );
  place.innerHTML =
    html`${hits.length ? hits : html`<p class="hint">No one by that name in your organization — add an address below.</p>`}`.text;
}

/** Ticks somebody who is listed, and lists anybody else. */
export function _tzPick(name: string, given: string, title: string = '', org: string = ''): void {
  const email = personKey(given);
  if (!sheet) return;
  if (!isAddress(email)) return tell('info', 'Their email address is needed', 'The page is made for an address.');
  if (email === sheet.me) return tell('info', 'That is you', 'Your own page is the app.');
  readBack();
  addRow(sheet, { name: name || email, email, title, org }, true);
  const listed = sheet.rows.find((one) => one.email === email);
  if (listed) listed.on = !listed.had;
  const search = byId<HTMLInputElement>('tzQ');
  if (search) search.value = '';
  byId('tzHits')?.replaceChildren();
  drawRows();
}

const typedBoxes = (): HTMLInputElement[] => ['tzName', 'tzEmail', 'tzTitle'].flatMap((id) => byId<HTMLInputElement>(id) ?? []);

/** What is on file of somebody who is typed by their address alone: their page must not be named after that. */
function knownAt(email: string): { name: string; title: string } | undefined {
  const { zones = [], pf } = sheet ?? {};
  const people = [
    ...zones.map((one) => ({ ...one, title: one.jobTitle })),
    ...(pf?.orgRoster ?? []).map(({ name = '', role: title = '', email: address = '' }) => ({ name, title, email: address })),
  ];
  return people.find((one) => one.name && personKey(one.email) === email);
}

export function _tzAddFree(): void {
  const boxes = typedBoxes();
  const [typedName = '', typedEmail = '', typedTitle = ''] = boxes.map((box) => box.value);
  const { name, email, title } = typedPerson({ name: typedName, email: typedEmail, title: typedTitle });
  const known = knownAt(email);
  _tzPick(name || known?.name || nameFromAddress(email) || email.replace(/@.*/, ''), email, title || known?.title);
  if (isAddress(email)) for (const box of boxes) box.value = '';
}

const isSomebodyTyped = (): boolean => typedBoxes().some((box) => box.value.trim());

/** One after another: each share builds a page, and what fails is named. */
export async function _tzShare(pressed: HTMLButtonElement): Promise<void> {
  const mine = sheet;
  if (!mine || mine.busy) return;
  // Whoever was typed and not added yet is meant too.
  if (isSomebodyTyped()) _tzAddFree();
  if (isSomebodyTyped()) return;
  readBack();
  const ticked = mine.rows.filter((one) => one.on);
  if (!ticked.length) return tell('info', 'Tick somebody first');
  const lens = byId<HTMLInputElement>('tzManager')?.checked ? 'manager' : undefined;
  const note = byId<HTMLInputElement>('tzTell')?.value.trim();
  mine.busy = true;
  pressed.disabled = true;
  const failures: string[] = [];
  for (const [at, one] of ticked.entries()) {
    pressed.textContent = `Sharing ${at + 1} of ${ticked.length}…`;
    const { name, email, title, org, lens: role } = one;
    const answer = await ask(shareWorkZone, {
      accountId: mine.cid,
      accountName: mine.acct,
      person: { name, email, title, role, org, ...((role === 'partner' || org) && { outside: true }) },
      lens,
      ...(note && { tell: note }),
    });
    if (answer.ok) Object.assign(one, { on: false, had: true });
    else failures.push(`${name}: ${answer.error}`);
  }
  mine.busy = false;
  Object.assign(pressed, { disabled: false, textContent: 'Share' });
  const shared = ticked.length - failures.length;
  if (shared)
    tell(
      'success',
      `Shared with ${counted(shared, 'person', 'people')}`,
      `${mine.acct} is on their page. Send the invite from Shares → Zones.`,
    );
  if (!failures.length) return byId<HTMLDialogElement>('tzSheet')?.close();
  tell('error', `Not shared with ${counted(failures.length, 'person', 'people')}`, failures.join('; '));
  if (sheet === mine) drawRows();
}

/** The readers of an old team zone, as the builder's form names them. */
export function _tzReaders(): { id: string; name: string; jobTitle: string }[] {
  const ticked = [...document.querySelectorAll<HTMLInputElement>('.roomTeamPick:checked')].map(({ dataset }) => ({
    name: dataset['name'],
    role: dataset['role'],
    email: dataset['email'],
  }));
  const typed = typedTeam(byId<HTMLTextAreaElement>('roomTeam')?.value ?? '');
  const readers = [...ticked, ...typed].flatMap(({ name = '', role: jobTitle = '', email = '' }) =>
    name && email ? { id: `team:${personKey(email)}`, name, jobTitle } : [],
  );
  return [...new Map(readers.toReversed().map((one) => [one.id, one])).values()].toReversed();
}
