// All zones that an account is on, and the files that it gives to them: what the Zones tab of its page shows.
import { ask, noServer } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, card, empty, pill, row, tryAgain } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { counted } from '#core/shared/counted.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { publishWorkZone, removeFromWorkZone } from '../../shared/routes.ts';
import { accountZones, saveAccountShare, type AccountZones, type ShareChoice } from '../../shared/files/account-share.ts';
import { tell } from '../tell.ts';

const lists: [key: keyof ShareChoice, label: string, hint: string][] = [
  ['show', 'On the pages', 'Shown in the Documents of every zone'],
  ['ask', 'For the chat', 'The chat of every zone may answer from it'],
  ['partners', 'Partners too', 'Partners’ pages get it as well'],
];
const shown = new WeakMap<Element, AccountZones>();
/** By account: what is ticked and not saved, for whoever comes back to it. */
const unsaved = new Map<string, HTMLInputElement[]>();

const changedBoxes = (place: Element): HTMLInputElement[] =>
  [...place.querySelectorAll<HTMLInputElement>('[data-list]')].filter((box) => box.checked !== box.defaultChecked);

const placeOf = (inside: Element): HTMLElement | null => inside.closest<HTMLElement>('[data-az]');
const stateOf = (inside: Element): AccountZones | undefined => {
  const place = placeOf(inside);
  return place ? shown.get(place) : undefined;
};

function zoneRow({ id, name, kind, live, publishedAt }: AccountZones['zones'][number]): Html {
  // A zone bears its reader's name, and it is not the reader who is updated or loses the account.
  const own = { 'data-id': id, 'data-name': `${name}’s page` };
  return row({
    title: name,
    detail: [kind, live ? `updated ${nearDay(publishedAt)}` : 'not published'].join(' · '),
    press: call('_wzOpen', id),
    more: { title: 'Open the zone' },
    actions: html`${live && pill('LIVE', 'green')}${button({ label: live ? 'Update' : 'Publish', small: true, kind: 'line', press: call('_zvAzUpdate', element), more: own })}
      ${button({ label: 'Take off this zone', small: true, press: call('_zvAzOff', element), more: own })}`,
  });
}

function fileRow(doc: AccountZones['docs'][number]): Html {
  const ticks = lists.map(([key, label]) => {
    const box = {
      type: 'checkbox',
      class: 'chk',
      checked: doc[key],
      'data-list': key,
      value: doc.id,
      'aria-label': `${doc.name}: ${label}`,
    };
    return html`<td><input${attributes({ ...box, onchange: call('_zvAzDirty', element) })} /></td>`;
  });
  return html`<tr><th scope="row"><span class="cut">${doc.name}</span> <span class="sm muted">${[nearDay(doc.at), !doc.hasText && 'no text to read'].filter(Boolean).join(' · ')}</span></th>${ticks}</tr>`;
}

/** The zones and the files apart, so that a look at the one keeps what is ticked and not saved in the other. */
function draw(place: HTMLElement, state: AccountZones): void {
  shown.set(place, state);
  const { zones, docs, name } = state;
  const live = zones.filter((zone) => zone.live).length;
  const all = live > 1 && button({ label: `Update all ${zones.length}`, small: true, press: call('_zvAzUpdateAll', element) });
  const none = empty({
    text: `${name} is on no Work, Partner or Sales Zone yet.`,
    action: button({ label: 'Share it with a teammate', small: true, kind: 'line', press: call('_tzOpen', state.cid) }),
  });
  const heads = lists.map(([, label, hint]) => html`<th scope="col" title="${hint}">${label}</th>`);
  // With many files the button to save them stays in view.
  const table = html`<div class="wz-rows"><table class="az-files"><thead><tr><th scope="col">File</th>${heads}</tr></thead><tbody>${docs.map(fileRow)}</tbody></table></div>
    <div class="wz-foot"><span class="az-said sm muted grow" role="status"></span>${button({ label: 'Save', kind: 'primary', small: true, disabled: true, press: call('_zvAzSave', element), more: { 'data-az-save': '' } })}</div>`;
  const scrolled = place.querySelector('.wz-rows')?.scrollTop ?? 0;
  rewrite(place, html`<div></div><div></div>`);
  const [zonesAt, filesAt] = place.children;
  rewrite(
    zonesAt!,
    card({ title: 'Zones', count: zones.length, actions: html`${all}`, body: zones.length ? html`${zones.map(zoneRow)}` : none }),
  );
  rewrite(
    filesAt!,
    card({
      title: 'Documents that its zones get',
      count: docs.length,
      body: docs.length
        ? table
        : empty({
            text: 'No file is filed under this account yet; attachments that are only in mail don’t count. Files that you add to it can be shared here.',
          }),
    }),
  );
  place.querySelector('.wz-rows')?.scrollTo({ top: scrolled });
}

/** Draws what was read again; where the files have changed, what is ticked and not saved yet is ticked anew. */
function redraw(place: HTMLElement, state: AccountZones): void {
  const before = shown.has(place) ? changedBoxes(place) : (unsaved.get(state.cid) ?? []);
  draw(place, state);
  for (const { value, checked, dataset } of before) {
    const box = place.querySelector<HTMLInputElement>(`[data-list="${dataset['list']}"][value="${CSS.escape(value)}"]`);
    if (!box || box.checked === checked) continue;
    box.checked = checked;
    _zvAzDirty(box);
  }
}

/** Draws the tab of an account into its place, or draws it anew. */
export async function drawAccountZones(place: HTMLElement): Promise<void> {
  const cid = place.dataset['az'] ?? '';
  const answer = await ask(accountZones, { cid });
  if (place.dataset['az'] !== cid) return;
  if (answer.ok) return redraw(place, answer);
  // What stands there, and was ticked in it, is worth more than the news that the app can't be reached.
  if (answer.error === noServer && shown.has(place)) return;
  const why = answer.error ? `: ${answer.error}` : '';
  place.innerHTML = empty({
    text: `Could not read this account’s zones${why.replace(/\.$/, '')}.`,
    action: tryAgain(call('_zvAzAgain', element)),
    alert: true,
  }).text;
}

/** Whoever left the account's page meanwhile may have it open in the Deep Dive. */
async function reload(place: HTMLElement | null): Promise<void> {
  const cid = place?.dataset['az'] ?? '';
  const now = place?.isConnected ? place : document.querySelector<HTMLElement>(`#ddCol3 [data-az="${CSS.escape(cid)}"]`);
  if (now) await drawAccountZones(now);
}
export const _zvAzAgain = (pressed: HTMLElement): Promise<void> => reload(placeOf(pressed));

function say(inside: Element, text: string): void {
  placeOf(inside)?.querySelector('.az-said')?.replaceChildren(text);
}

/** What was saved has gone up, and asks for no update any more. */
function sent(inside: Element): void {
  const place = placeOf(inside);
  if (place && !changedBoxes(place).length) say(inside, '');
}

/** What partners get too is on the pages or in the chats. */
export function _zvAzDirty(box: HTMLInputElement): void {
  const of = (key: keyof ShareChoice): HTMLInputElement => box.closest('tr')!.querySelector(`[data-list="${key}"]`)!;
  const [show, answers, partners] = [of('show'), of('ask'), of('partners')];
  if (!show.checked && !answers.checked && partners.checked) {
    if (box === partners) show.checked = true;
    else partners.checked = false;
  }
  const place = placeOf(box);
  if (place) unsaved.set(place.dataset['az'] ?? '', changedBoxes(place));
  const save = place?.querySelector<HTMLButtonElement>('[data-az-save]');
  if (save) save.disabled = false;
  say(box, 'Not saved yet.');
}

export async function _zvAzSave(pressed: HTMLButtonElement): Promise<void> {
  const [place, state] = [placeOf(pressed), stateOf(pressed)];
  if (!place || !state) return;
  const changed = changedBoxes(place);
  say(pressed, 'Saving…');
  pressed.disabled = true;
  // Other files may have been ticked in another window meanwhile.
  const now = await ask(accountZones, { cid: state.cid });
  const listed = (key: keyof ShareChoice, docs: AccountZones['docs']): string[] => {
    const ids = new Set(docs.flatMap((doc) => (doc[key] ? doc.id : [])));
    for (const { dataset, checked, value } of changed) if (dataset['list'] === key) ids[checked ? 'add' : 'delete'](value);
    return [...ids];
  };
  const answer = now.ok
    ? await ask(saveAccountShare, {
        cid: state.cid,
        show: listed('show', now.docs),
        ask: listed('ask', now.docs),
        partners: listed('partners', now.docs),
      })
    : now;
  if (!answer.ok) {
    say(pressed, `Could not save: ${answer.error || 'failed'}`);
    pressed.disabled = false;
    return;
  }
  const live = answer.zones.filter((zone) => zone.live).length;
  const where = live === 1 ? 'zone' : `${live} zones`;
  unsaved.delete(state.cid);
  draw(place, answer);
  place
    .querySelector('.az-said')
    ?.replaceChildren(
      live ? `Saved. Press Update${live > 1 ? ' all' : ''} to send it to the ${where} now, or it goes with their next update.` : 'Saved.',
    );
}

export async function _zvAzUpdate(pressed: HTMLButtonElement): Promise<void> {
  const place = placeOf(pressed);
  const { id = '', name = 'The zone' } = pressed.dataset;
  const done = atWork(pressed, 'Updating…');
  const answer = await ask(publishWorkZone, { id });
  if (!answer.ok) tell('error', `Could not update ${name}`, answer.error || 'failed');
  else if (answer.building) tell('info', `${name} is being put together`, 'It is a big page, and goes up by itself in a minute or two.');
  else {
    const { unchanged, accounts, blocks = 0 } = answer;
    tell(
      'success',
      `${name} is up`,
      unchanged ? 'Nothing changed since the last build.' : `${counted(accounts, 'account')}, ${counted(blocks, 'block')}.`,
    );
  }
  if (answer.ok && stateOf(pressed)?.zones.filter((zone) => zone.live).length === 1) sent(pressed);
  done();
  await reload(place);
}

export async function _zvAzUpdateAll(pressed: HTMLButtonElement): Promise<void> {
  const place = placeOf(pressed);
  const live = stateOf(pressed)?.zones.filter((zone) => zone.live) ?? [];
  if (!live.length) return;
  const done = atWork(pressed, 'Updating…');
  let [failed, later] = [0, 0];
  for (const [at, { id }] of live.entries()) {
    pressed.textContent = `Updating ${at + 1} of ${live.length}…`;
    const answer = await ask(publishWorkZone, { id });
    if (!answer.ok) failed += 1;
    else if (answer.building) later += 1;
  }
  done();
  if (!failed) sent(pressed);
  if (failed) tell('error', `${failed} of ${live.length} could not be updated`);
  else if (later === live.length)
    tell('info', `${later} zones are being put together`, 'They are big pages, and go up by themselves in a minute or two.');
  else
    tell(
      'success',
      `${live.length - later} ${live.length - later === 1 ? 'zone is' : 'zones are'} up`,
      later ? `${later} more, with many accounts, in a minute or two.` : undefined,
    );
  await reload(place);
}

export async function _zvAzOff(pressed: HTMLButtonElement): Promise<void> {
  const [place, state] = [placeOf(pressed), stateOf(pressed)];
  if (!state) return;
  const { id = '', name = 'that zone' } = pressed.dataset;
  const question = `Take ${state.name} off ${name}?`;
  const lines = ['Its readers stop seeing this account there. Nothing else on that zone changes.'];
  if (!(await showConfirm(question, lines, 'Take it off'))) return;
  const done = atWork(pressed, 'Taking off…');
  const answer = await ask(removeFromWorkZone, { id, accountId: state.cid });
  done();
  if (answer.ok) tell('success', `Taken off ${name}`, `${state.name} is no longer on that zone.`);
  else tell('error', 'Could not take it off', answer.error || 'failed');
  await reload(place);
}
