// The builder's two rows: the built-in looks as tiles, and "Match a website" with the saved looks.
import { ask, noServer } from '#core/page/ask.ts';
import { call, event, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, iconButton, pill } from '#core/page/kit.ts';
import { rememberFocus } from '#core/page/focus-again.ts';
import { showConfirm } from '#core/page/questions.ts';
import { capital } from '#core/shared/capital.ts';
import type { Refused } from '#core/shared/route.ts';
import type { ShellBridge } from '#core/shared/shell.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { changeSavedLooks, savedLooks, type SavedLook } from '../shared/site-look.ts';
import { defaultLook, LOOKS, normLook, setDefaultLook, siteId, type LookName } from '../shared/zone-look.ts';

const siteTitle = 'Match a website';
const swatches: Record<LookName, string[]> = {
  clean: ['#ffffff', '#111827', '#7b6dff'],
  editorial: ['#faf6ee', '#2b2118', '#9a3412'],
  midnight: ['#0b1020', '#e5e9f5', '#7dd3fc'],
};

let saved: SavedLook[] = [];
let usual = 'clean';
let busy = '';
/** Look values by zone: what was picked in this page, and what the zone had picked when its row was drawn. */
const [picks, worn] = [new Map<string, string>(), new Map<string, string>()];

const openZone = (): string => `${on._roomState?.entityType ?? ''}:${on._roomState?.companyId ?? ''}`;
const isSaved = (id: string): boolean => saved.some((look) => look.id === id);
const exists = (value: string | undefined): value is string => Boolean(normLook(value)) || isSaved(siteId(value));
const pick = (): string | undefined => [picks.get(openZone())].find(exists);
const addressBox = (): HTMLInputElement | null => document.querySelector('#roomSiteLookUrl');

function tile(value: string, label: string, colours: (string | undefined)[], actions: Html | false = false): Html {
  // A zone goes on wearing a saved look that was deleted, so no tile is lit then.
  const isOn = value === (pick() ?? (worn.get(openZone()) || usual));
  const id = siteId(value);
  const makeUsual = id ? call('_zvSiteLookMine', id) : call('_zvZoneLookMine', value);
  return html`<div class="zone-look">
    <button type="button" class="btn line ${isOn && 'on'}" aria-pressed="${String(isOn)}" onclick="${id ? call('_zvSiteLookPick', id) : call('_zvZoneLookPick', value)}">
      <span class="zone-look-swatches">${colours.map((colour) => colour && html`<i style="background:${colour}"></i>`)}</span>${label}
    </button>
    ${value === usual ? pill('Default', 'muted') : isOn && button({ label: 'Make it my default', small: true, kind: 'quiet', press: makeUsual })}${actions}
  </div>`;
}

function tiles(): Html {
  return html`${LOOKS.map((name) => tile(name, capital(name), swatches[name]))}`;
}

function savedTile({ id, name, host, look: { colors } }: SavedLook): Html {
  const remove = iconButton({
    label: `Remove the look of ${name || host}`,
    icon: 'close',
    small: true,
    press: call('_zvSiteLookDelete', id),
  });
  return tile(`site:${id}`, name || host, [colors.bg, colors.text, colors.accent, colors.accent2], remove);
}

function siteRow(typed = ''): Html {
  const end = button({ label: 'Match', small: true, disabled: busy !== '', press: call('_zvSiteLookMatch') });
  const more = { id: 'roomSiteLookUrl', placeholder: 'their-website.com', onkeydown: call('_zvSiteLookKey', event) };
  return html`${field({ label: siteTitle, value: typed, end, more })}
    ${busy && html`<p class="hint" role="status">${busy}</p>`}<div class="zone-looks">${saved.map(savedTile)}</div>`;
}

export function _zvZoneLookRepaint(): void {
  const [tileRow, websiteRow] = [document.getElementById('roomLookTiles'), document.getElementById('roomSiteLookRow')];
  const focusAgain = rememberFocus();
  if (tileRow) tileRow.innerHTML = tiles().text;
  if (websiteRow) websiteRow.innerHTML = siteRow(addressBox()?.value).text;
  focusAgain(document);
}

async function load(): Promise<void> {
  const [list, standing] = await Promise.all([ask(savedLooks, {}), ask(defaultLook, {})]);
  if (list.ok) saved = list.looks;
  if (standing.ok) usual = standing.look;
  _zvZoneLookRepaint();
}

/** Both rows, for the zone that is open in the builder. */
export function _zvZoneLookRow(content?: ZonePayload | null): Html {
  const { look = '', lookSet, siteLookId } = content ?? {};
  const [zone, wears] = [openZone(), !lookSet ? '' : look === 'site' ? `site:${siteLookId}` : look];
  // A pick ends with its publish, or it would undo what the zone is given elsewhere later.
  if (worn.has(zone) && worn.get(zone) !== wears) picks.delete(zone);
  worn.set(zone, wears);
  // Another window may have saved or deleted one.
  void load();
  return html`<div id="roomLookTiles" class="zone-looks" role="group" aria-label="Look">${tiles()}</div><div id="roomSiteLookRow">${siteRow()}</div>`;
}

/** What goes with the open zone's publish. Without a new pick the zone keeps the look that it has. */
export function _zvZoneLookVal(): string | undefined {
  return pick();
}

/** A look's name; or `site:` and the id of a saved one, which counts once those have been read. */
export function _zvZoneLookPick(value: string): void {
  const look = normLook(value) || (siteId(value) && value);
  if (look) picks.set(openZone(), look);
  _zvZoneLookRepaint();
}

export function _zvSiteLookPick(id: string): void {
  picks.set(openZone(), isSaved(id) ? `site:${id}` : '');
  _zvZoneLookRepaint();
}

async function makeDefault(look: string, title: string, msg: string): Promise<void> {
  const answer = await ask(setDefaultLook, { look });
  if (!answer.ok) return void on.showToast({ kind: 'error', title, msg: answer.error || 'Could not save that.' });
  usual = answer.look;
  _zvZoneLookRepaint();
  on.showToast({ kind: 'success', title, msg });
}

export async function _zvZoneLookMine(name: string): Promise<void> {
  const told = `${capital(name)} is your default. Zones that never picked a look take it the next time they publish.`;
  if (normLook(name)) await makeDefault(name, 'Zone look', told);
}

export function _zvSiteLookMine(id: string): Promise<void> {
  return makeDefault(`site:${id}`, siteTitle, 'Every zone that never picked a look takes this one the next time it publishes.');
}

export async function _zvSiteLookDelete(id: string): Promise<void> {
  const look = saved.find((one) => one.id === id);
  const kept = 'Zones already published with it keep it until they are published again.';
  if (!look || !(await showConfirm(`Remove the saved look of ${look.name || look.host}?`, [kept], 'Remove'))) return;
  const answer = await ask(changeSavedLooks, { action: 'delete', id });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: siteTitle, msg: answer.error });
  saved = answer.looks;
  if (siteId(usual) === id) usual = 'clean';
  _zvZoneLookRepaint();
}

type Taken = { ok: true; looks: SavedLook[]; id?: string; saved?: SavedLook } | Refused | { ok: false; cancelled: true };

async function takeInWindow(open: ShellBridge['zvSiteLook'], url: string): Promise<Taken> {
  const seen = await open(url).catch((): Refused => ({ ok: false, error: 'The site window could not be opened.' }));
  if (!seen?.ok) return seen ?? { ok: false, error: 'The window closed before a look was taken.' };
  const answer = await ask(changeSavedLooks, { action: 'fromPage', url: seen.url || url, raw: seen.raw });
  return !answer.ok && answer.error === noServer ? { ok: false, error: 'Could not save that.' } : answer;
}

async function takeFromServer(url: string): Promise<Taken> {
  const answer = await ask(changeSavedLooks, { action: 'read', url });
  if (answer.ok) return answer;
  if (answer.error === noServer) return { ok: false, error: 'Could not read that site.' };
  const advice = ' Some sites only answer a real visit: open zovira’s desktop app and try there.';
  return { ok: false, error: answer.error + (answer.error.includes('did not answer') ? advice : '') };
}

export async function _zvSiteLookMatch(): Promise<void> {
  if (busy) return;
  const typed = addressBox()?.value.trim();
  if (!typed) return addressBox()?.focus();
  const [zone, url] = [openZone(), /^https?:\/\//i.test(typed) ? typed : `https://${typed}`];
  const { zvSiteLook } = window as Partial<ShellBridge>;
  busy = zvSiteLook ? 'The site is open in its own window. When the page looks right, press Use this look there.' : 'Reading the site…';
  _zvZoneLookRepaint();
  const answer = await (zvSiteLook ? takeInWindow(zvSiteLook, url) : takeFromServer(url));
  busy = '';
  if (answer.ok) {
    saved = answer.looks;
    picks.set(zone, `site:${answer.id}`);
    const name = answer.saved?.name || answer.saved?.host || 'the site';
    on.showToast({ kind: 'success', title: siteTitle, msg: `Saved the look of ${name}. It shows on the page the next time you publish.` });
  } else if ('error' in answer) on.showToast({ kind: 'error', title: siteTitle, msg: answer.error || 'That did not work.' });
  _zvZoneLookRepaint();
}

export function _zvSiteLookKey(press: KeyboardEvent): void {
  if (press.key !== 'Enter') return;
  press.preventDefault();
  void _zvSiteLookMatch();
}
