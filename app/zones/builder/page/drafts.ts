// Keeps what is typed until it is published. A draft is offered, never restored unasked, and never holds the password.
import { ask } from '#core/page/ask.ts';
import { thisWindow } from '#core/page/data-change.ts';
import { call, on, wrap } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { clearDraft, readDraft, saveDraft, type Draft, type Snapshot } from '../shared/routes.ts';
import { syncForm } from './form.ts';
import { keyOf, showTeammate } from './people.ts';
import { _roomBlocks, _roomState, boxes, byId, holdBlocks, tell, writeLine, zoneKey } from './state.ts';

const pauseMs = 1800;
const families = ['roomCon', 'roomPartner', 'roomTeamPick'];

export let _rbDraftPending: Draft | null = null;
let _rbDraftArmed = false;
/** The text of the snapshot that was last sent and not refused; at first, of the form as it opened. */
let _rbDraftLast = '';
let _rbDraftT: ReturnType<typeof setTimeout> | undefined;
let savedLine = '';
/** Saves go one after another, so that the newest is the one that stays. */
let saves: Promise<unknown> = Promise.resolve();

/** Whether the builder's form is in the page. */
const _rbDraftLive = (): boolean => byId('rbLeft') !== null;
const _rbDraftStatus = (text: string, tone?: 'ok' | 'late'): void => writeLine('rbDraftStatus', text, tone);
const kilobytes = (bytes: number): number => Math.round(bytes / 1024);
const isTick = ({ type }: HTMLInputElement): boolean => type === 'checkbox' || type === 'radio';

/** The look that was picked, which no control holds. */
const lookKey = 'look';

function controls(): [key: string, control: HTMLInputElement][] {
  return boxes(
    ':is(input, textarea, select):not(#roomPassword, #roomTplSel, #roomProduct, #rbTeamQ, #rbCanvas *, #rbAsked *, #rbLooks *, [type=file], [type=button], [type=submit])',
  ).flatMap((control) => {
    const family = families.find((name) => control.classList.contains(name));
    const key = control.id ? `id:${control.id}` : family && `cls:${family}:${control.value}`;
    return key ? [[key, control]] : [];
  });
}

export function _rbDraftSnapshot(): Snapshot {
  const fields = controls().map(([k, control]) => (isTick(control) ? { k, c: control.checked } : { k, v: control.value }));
  return { v: 1, blocks: _roomBlocks, fields: [...fields, { k: lookKey, v: on._zvZoneLookVal() ?? '' }] };
}

/** Gives the number of blocks and fields that it put back. */
export function _rbDraftApply(snapshot?: Snapshot): number {
  if (!snapshot) return 0;
  holdBlocks(snapshot.blocks);
  const stored = new Map(snapshot.fields.map((entry) => [entry.k, entry]));
  for (const member of _roomState.pf.orgRoster) if (stored.get(`cls:roomTeamPick:${keyOf(member)}`)?.c) showTeammate(member);
  let changes = snapshot.blocks.length;
  for (const [key, control] of controls()) {
    const { c = control.checked, v = control.value } = stored.get(key) ?? {};
    if (c === control.checked && v === control.value) continue;
    Object.assign(control, isTick(control) ? { checked: c } : { value: v });
    changes += 1;
  }
  const look = stored.get(lookKey)?.v;
  if (look && look !== on._zvZoneLookVal()) {
    on._zvZoneLookPick(look);
    changes += 1;
  }
  syncForm();
  on._rbLiveKick(true);
  return changes;
}

/** Only marks the edit: a snapshot may hold megabytes, so it is compared when the typing pauses. */
export function _rbDraftTouch(): void {
  if (!_rbDraftArmed || !_rbDraftLive()) return;
  _rbDraftStatus('unsaved…');
  clearTimeout(_rbDraftT);
  _rbDraftT = setTimeout(() => void _rbDraftSaveNow(), pauseMs);
}

export async function _rbDraftSaveNow(manual: boolean = false): Promise<boolean> {
  clearTimeout(_rbDraftT);
  if (!_rbDraftArmed || !_rbDraftLive()) return false;
  const [text, key, state] = [JSON.stringify(_rbDraftSnapshot()), zoneKey(), _roomState];
  if (text === _rbDraftLast) {
    await saves;
    // The save that was on its way may have failed.
    if (!_rbDraftLast || state !== _roomState) return false;
    _rbDraftStatus(savedLine, 'ok');
    if (manual) tell('info', 'Nothing to save', 'Nothing has changed since you opened this zone.');
    return true;
  }
  _rbDraftLast = text;
  _rbDraftStatus('saving…');
  const saving = saves.then(() => ask(saveDraft, { ...key, snapshot: JSON.parse(text) as Snapshot }));
  saves = saving;
  const answer = await saving;
  if (state !== _roomState) return answer.ok;
  if (answer.ok) {
    savedLine = `draft saved ${new Date().toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' })}`;
    _rbDraftStatus(savedLine, 'ok');
    if (manual) tell('success', 'Draft saved', `${kilobytes(answer.bytes)} KB kept on this Mac — it is not published.`);
  } else {
    if (_rbDraftLast === text) _rbDraftLast = '';
    _rbDraftStatus(`NOT saved — ${answer.error}`, 'late');
    if (manual) tell('error', 'Draft NOT saved', answer.error);
  }
  return answer.ok;
}

/** Reads the form at once, so its markup may go right after. */
export function flush(): void {
  void _rbDraftSaveNow();
}
addEventListener('pagehide', flush);
addEventListener('blur', flush);
// A zone has one draft: when another window writes its own, or publishes, what this one saved is stored no more.
wrap('_zvDataChanged', 'zone drafts', (before) => (tables, by) => {
  before(tables, by);
  if (savedLine && tables?.['room_draft'] && by?.['room_draft'] !== thisWindow) _rbDraftLast = '';
});

/** Saves what is unsaved and stops saving; resolves when nothing is on its way any more. */
export function rest(): Promise<unknown> {
  flush();
  _rbDraftArmed = false;
  return saves;
}

export function resume(): void {
  _rbDraftArmed = true;
}

export async function _rbDraftClear(silent: boolean = false): Promise<void> {
  const key = zoneKey();
  await saves;
  const answer = await ask(clearDraft, key);
  if (!answer.ok) return silent ? undefined : tell('error', 'Could not discard the draft', answer.error);
  // An untouched form is no work to keep, but one that was saved has just lost its draft.
  if (savedLine) _rbDraftLast = '';
  savedLine = '';
  _rbDraftStatus('');
  if (!silent) tell('success', 'Draft discarded', 'The zone as last published is what you are editing now.');
}

export function _rbDraftBanner(draft: Draft | null, corrupt: boolean = false): void {
  const banner = byId<HTMLElement>('rbDraftBanner');
  if (!banner) return;
  banner.hidden = !draft && !corrupt;
  banner.classList.toggle('rb-corrupt', corrupt);
  banner.textContent = corrupt
    ? 'There is a saved draft for this zone but it could not be read back. Nothing was applied. What you see is the zone as last published.'
    : '';
  if (!draft || corrupt) return;
  const count = draft.snapshot.blocks.length;
  const when = draft.savedAt
    ? new Date(draft.savedAt).toLocaleString(undefined, { month: 'short', day: 'numeric', hour: 'numeric', minute: '2-digit' })
    : 'earlier';
  banner.innerHTML = html`<b>Unsaved work from ${when}</b>
    <p class="sm">${count} ${count === 1 ? 'block' : 'blocks'} · ${kilobytes(draft.bytes)} KB, kept on this Mac and never published. The zone password is not part of a draft — that field comes back empty.</p>
    ${button({ label: 'Restore it', kind: 'primary', small: true, press: call('_rbDraftRestore') })} ${button({ label: 'Discard', kind: 'danger', small: true, press: call('_rbDraftDiscard') })}`.text;
}

/** What a snapshot says, in whatever order it was stored; the build that it was begun from is no work of anybody's. */
function workIn({ blocks, fields }: Snapshot): string {
  const filled = fields.map(({ k, c, v }) => [k, c ?? v] as const).filter(([key, held]) => held && key !== 'id:rbBasedOn');
  const byKey = ([a]: readonly [string, unknown], [b]: readonly [string, unknown]): number => (a < b ? -1 : 1);
  return JSON.stringify([blocks, filled.toSorted(byKey)], (_, held: unknown) =>
    held && typeof held === 'object' && !Array.isArray(held) ? Object.fromEntries(Object.entries(held).toSorted(byKey)) : held,
  );
}

function offer(draft: Draft | null, corrupt = false): void {
  _rbDraftPending = draft;
  _rbDraftBanner(draft, corrupt);
}

export async function _rbDraftBoot(): Promise<void> {
  const state = _roomState;
  [_rbDraftArmed, savedLine, _rbDraftLast] = [false, '', JSON.stringify(_rbDraftSnapshot())];
  offer(null);
  _rbDraftStatus('');
  const answer = await ask(readDraft, zoneKey());
  if (state !== _roomState) return;
  // What was typed and taken back, or has done its work, is nothing to restore. A look that waits to be published is in no form.
  const isSpent = answer.ok && answer.draft && !on._zvZoneLookVal() && workIn(answer.draft.snapshot) === workIn(_rbDraftSnapshot());
  if (isSpent) void ask(clearDraft, zoneKey());
  else if (answer.ok) offer(answer.draft ?? null, answer.corrupt);
  _rbDraftArmed = true;
}

/** The draft in hand stands in the builder: it is offered no more. */
export function _rbDraftDrop(): void {
  offer(null);
}

export function _rbDraftRestore(): void {
  if (!_rbDraftPending) return tell('error', 'Nothing to restore', 'The draft is no longer in hand — reopen the zone.');
  const count = _rbDraftApply(_rbDraftPending.snapshot);
  offer(null);
  tell(
    'success',
    'Draft restored',
    `${count} ${count === 1 ? 'field and block' : 'fields and blocks'} put back. Nothing is published until you hit Publish.`,
  );
}

export async function _rbDraftDiscard(): Promise<void> {
  const lines = ['The unsaved work from that session is deleted for good.', 'The zone as last published is untouched.'];
  if (!(await showConfirm('Discard the saved draft?', lines, 'Discard'))) return;
  offer(null);
  // A look that was picked then still shows, for it outlives the form.
  on._zvSiteLookPick('');
  await _rbDraftClear();
}
