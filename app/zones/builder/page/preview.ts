// The zone's own page, fed with what a publish would send. The payload holds every personal link, so it goes to that page's origin alone.
import { ask } from '#core/page/ask.ts';
import { gliding } from '#core/page/gliding.ts';
import { call, on, value } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, select, type Choice } from '#core/page/kit.ts';
import type { Block } from '#zones/hub/shared/blocks.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { titleOf } from '#zones/hub/shared/tabs.ts';
import { previewZone } from '#zones/hub/shared/zone.ts';
import { _roomCollectBody } from './form.ts';
import { _roomBlocks, _roomState, byId, cardOf, openEditor, tell, writeLine, type RoomState } from './state.ts';

const [soonMs, pauseMs, ringMs, patienceMs] = [60, 700, 1600, 5000];

let _roomPvPayload: ZonePayload | undefined;
/** Kept while an answer names none. */
let _roomPvUrl = '';
/** The zone that the payload is of: another one's page never gets it. */
let builtFor: RoomState | undefined;
let _rbLiveTimer: ReturnType<typeof setTimeout> | undefined;
let _rbLiveBusy: Promise<string> | undefined;
let _rbLiveAgain = false;
let _rbPopWin: Window | null = null;
/** The page beside the form has asked for its payload. */
let isThere = false;
let watch: ReturnType<typeof setTimeout> | undefined;

const frameOf = (id: string): HTMLIFrameElement | null => byId<HTMLIFrameElement>(id);
const chosenReader = (): string => byId('rbPvAs')?.value ?? '';
const originOf = (): string | undefined => URL.parse(_roomPvUrl)?.origin;

function addressFor(ref: string, fresh = true): string {
  return `${_roomPvUrl}?preview=1${fresh ? `&_=${Date.now()}` : ''}${ref && `&p=${encodeURIComponent(ref)}`}`;
}

function readers(between: string): Choice[] {
  const named = Object.entries(_roomPvPayload?.viewers ?? {}).map(([ref, { name, role }]) => ({
    value: ref,
    label: (name || ref) + (role ? between + role : ''),
  }));
  return [{ value: '', label: 'Anyone with the link' }, ...named];
}

/** The pages that follow the builder: the one beside the form, and the one in a window of its own. */
function livePages(): Window[] {
  return [frameOf('rbLive')?.contentWindow, _rbPopWin].flatMap((page) => (page && !page.closed ? [page] : []));
}

function sendTo(page: Window): void {
  const origin = originOf();
  if (origin && builtFor === _roomState) page.postMessage({ type: 'zv-room-preview', payload: _roomPvPayload }, origin);
}

export function _rbLiveSend(): void {
  for (const page of livePages()) sendTo(page);
}

/** Feeds the page of the full-screen preview. */
export function _roomPvSend(): void {
  const page = frameOf('roomPvFrame')?.contentWindow;
  if (page) sendTo(page);
}

type Said = MessageEvent<{ type?: string; title?: unknown; id?: unknown } | null>;

function hearLive({ source, origin, data }: Said): void {
  if (origin !== originOf() || !livePages().some((page) => page === source)) return;
  if (data?.type === 'zv-room-preview-ready') {
    if (source === frameOf('rbLive')?.contentWindow) {
      isThere = true;
      showLive('');
    }
    _rbLiveSend();
  }
  if (data?.type !== 'zv-room-edit' || typeof data.title !== 'string') return;
  _rbEditByTitle(data.title, data.id);
  window.focus();
}

function hearFullScreen({ source, origin, data }: Said): void {
  if (origin === originOf() && source === frameOf('roomPvFrame')?.contentWindow && data?.type === 'zv-room-preview-ready') _roomPvSend();
}

/** Has the builder answer its live pages; the browser keeps one listener, however often this is called. */
export function _rbLiveArm(): void {
  addEventListener('message', hearLive);
}

/** The same for the full-screen preview, whose cards open no editor: it lies over the form. */
export function _roomPvArm(): void {
  addEventListener('message', hearFullScreen);
}

/** The page beside the form, or why there is none. */
function showLive(note: string): void {
  clearTimeout(watch);
  writeLine('rbLiveNote', note);
  const frame = frameOf('rbLive');
  if (frame) frame.hidden = note !== '';
}

/** Without a network the browser puts an error of its own into the frame, and never tries again. */
function loadLive(frame: HTMLIFrameElement): void {
  isThere = false;
  frame.onload = () => {
    _rbLiveSend();
    clearTimeout(watch);
    watch = setTimeout(() => {
      if (isThere || !frame.isConnected) return;
      showLive('Their page can’t be reached right now. The preview comes back by itself.');
      loadLive(frame);
    }, patienceMs);
  };
  frame.src = addressFor(chosenReader());
}

/** Gives what went wrong, or an empty text. */
async function build(): Promise<string> {
  const of = _roomState;
  if (_rbPopWin?.closed) {
    _rbPopWin = null;
    _rbPopNote('');
  }
  const answer = await ask(previewZone, _roomCollectBody());
  if (!answer.ok) return answer.error;
  if (of !== _roomState) return 'Another zone was opened meanwhile.';
  [_roomPvPayload, _roomPvUrl, builtFor] = [answer.payload, answer.previewUrl || _roomPvUrl, of];
  _rbLiveArm();
  const [choices, before] = [readers(' - '), chosenReader()];
  byId('rbPvAs')?.replaceChildren(...choices.map((one) => new Option(one.label, one.value, false, one.value === before)));
  const frame = frameOf('rbLive');
  const hasAddress = URL.canParse(_roomPvUrl);
  if (!hasAddress) showLive('The preview shows here once the address of the zones service is in the settings.');
  else if (frame && frame.dataset['ref'] !== chosenReader()) {
    frame.dataset['ref'] = chosenReader();
    showLive('');
    loadLive(frame);
  }
  _rbLiveSend();
  return '';
}

/** Builds what a publish would send and shows it; gives what went wrong, or an empty text. */
export async function _rbLiveGo(): Promise<string> {
  if (!byId('rbLeft')) return '';
  if (_rbLiveBusy) {
    _rbLiveAgain = true;
    return await _rbLiveBusy;
  }
  const error = await (_rbLiveBusy = build());
  _rbLiveBusy = undefined;
  if (error) console.warn(`[builder] live preview: ${error}`);
  if (_rbLiveAgain) _rbLiveKick();
  _rbLiveAgain = false;
  return error;
}

export function _rbLiveKick(now: boolean = false): void {
  clearTimeout(_rbLiveTimer);
  _rbLiveTimer = setTimeout(() => void _rbLiveGo(), now ? soonMs : pauseMs);
}

export function _rbPopNote(text: string, tone: '' | 'ok' | 'late' = ''): void {
  writeLine('rbPopNote', text, tone);
}

const sayNoAddress = (): void =>
  tell('error', 'No preview address yet', 'Give it a moment and try again — the zone payload is still building.');

export async function _rbPreviewPop(pressed: HTMLButtonElement): Promise<void> {
  if (_rbPopWin && !_rbPopWin.closed) {
    _rbPopWin.focus();
    return _rbLiveSend();
  }
  const label = pressed.textContent;
  Object.assign(pressed, { disabled: true, textContent: 'Opening…' });
  const error = builtFor === _roomState ? '' : await _rbLiveGo();
  Object.assign(pressed, { disabled: false, textContent: label });
  if (error) return tell('error', 'Could not open the preview', error);
  if (!originOf()) return sayNoAddress();
  // The page asks for its payload once it runs, and the listener stands before that.
  _rbPopWin = window.open(addressFor(chosenReader()), 'zvZonePreview', 'width=1280,height=900');
  if (_rbPopWin)
    return _rbPopNote(
      'Preview is open in its own window and following your edits. Close it there, or press Preview again to bring it forward.',
      'ok',
    );
  _rbPopNote(
    'The preview could not open in its own window — this build of the app hands outside links to your browser instead, and a browser tab cannot receive the live updates. Use the full-page builder for the side-by-side preview.',
    'late',
  );
  tell('warn', 'Preview opened outside the app', 'It cannot receive live updates there. See the note under the editor.');
}

export function _rbEditByTitle(title: string, ofBlock?: unknown): void {
  const isNamed = (block: Block): boolean => titleOf(block).toLowerCase() === title.trim().toLowerCase();
  const { id } = _roomBlocks.find((block) => block.id === ofBlock) ?? _roomBlocks.find(isNamed) ?? {};
  if (!id) return;
  openEditor(id);
  on._rbRender();
  const card = cardOf(id);
  card?.scrollIntoView({ behavior: gliding(), block: 'start' });
  card?.classList.add('rb-ringed');
  setTimeout(() => card?.classList.remove('rb-ringed'), ringMs);
}

export function _roomPvClose(): void {
  const overlay = byId<HTMLDialogElement>('roomPvOverlay');
  // Only a dialog that is closed gives the focus back.
  overlay?.close();
  overlay?.remove();
}

export async function _roomPreview(asRef: string = ''): Promise<void> {
  const error = await build();
  _roomPvClose();
  if (error) return tell('error', 'Preview', error);
  if (!originOf()) return sayNoAddress();
  const choices = readers(' · ');
  const ref = choices.some((one) => one.value === asRef) ? asRef : '';
  const overlay = Object.assign(document.createElement('dialog'), { id: 'roomPvOverlay', ariaLabel: 'Preview' });
  overlay.addEventListener('close', () => overlay.remove());
  overlay.innerHTML = html`<header class="rb-top"><b class="grow">PREVIEW — the live page, nothing published</b>
    ${choices.length > 1 && select({ label: 'Viewing as', choices, value: ref, change: call('_roomPreview', value) })}
    ${button({ label: 'Close ✕', press: call('_roomPvClose') })}</header><iframe id="roomPvFrame" title="Preview" src="${addressFor(ref, false)}"></iframe>`.text;
  overlay.querySelector('iframe')?.addEventListener('load', _roomPvSend);
  _roomPvArm();
  document.body.append(overlay);
  overlay.showModal();
}
