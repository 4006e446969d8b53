/** The zone's own page beside the walkthrough, fed with what a publish would send; it gets that alone, at its own origin. */
import { ask } from '#core/page/ask.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { previewZone } from '#zones/hub/shared/zone.ts';
import { laidOut, type Reader, znBody, type ZnView } from './state.ts';

const [nowMs, pauseMs, patienceMs] = [30, 500, 5000];
let built: { payload: ZonePayload; url: string } | undefined;
let timer: ReturnType<typeof setTimeout> | undefined;
/** The newest request; older answers are dropped. */
let latest = 0;
let watch: ReturnType<typeof setTimeout> | undefined;

const frame = (): HTMLIFrameElement | null => document.querySelector<HTMLIFrameElement>('#zvsZnPrev');

export const readerChoices = (viewers: readonly Reader[]): { value: string; label: string }[] => [
  { value: '', label: 'Anyone with the link' },
  ...viewers.map(({ ref, name, role }) => ({ value: ref, label: [name, role].filter(Boolean).join(' · ') })),
];

function tell(note: string): void {
  const line = document.getElementById('zvsZnNote');
  if (line) line.textContent = note;
}
/** The page, or why there is none. */
function show(note: string): void {
  clearTimeout(watch);
  tell(note);
  frame()?.toggleAttribute('hidden', note !== '');
}

function post(): void {
  const origin = built && URL.parse(built.url)?.origin;
  // Before it is loaded, the frame is still this window's own.
  if (built && origin && frame()?.dataset['loaded'])
    frame()?.contentWindow?.postMessage({ type: 'zv-room-preview', payload: built.payload }, origin);
}
// The page asks for its content once it runs.
addEventListener('message', ({ source, data }: MessageEvent<{ type?: string } | null>) => {
  const place = frame();
  if (data?.type !== 'zv-room-preview-ready' || !place || source !== place.contentWindow) return;
  place.dataset['loaded'] = '1';
  place.dataset['answers'] = '1';
  show('');
  post();
});

/** Without a network the browser puts an error of its own into the frame, and never tries again. */
function load(place: HTMLIFrameElement, address: string): void {
  delete place.dataset['loaded'];
  delete place.dataset['answers'];
  place.onload = () => {
    place.dataset['loaded'] = '1';
    post();
    clearTimeout(watch);
    watch = setTimeout(() => {
      if (place.dataset['answers'] || !place.isConnected || place.dataset['shows'] !== address) return;
      show('Their page can’t be reached right now. The preview comes back by itself.');
      load(place, address);
    }, patienceMs);
  };
  place.src = `${address}&_=${Date.now()}`;
}

export function znPvSend({ pvAs }: Pick<ZnView, 'pvAs'>): void {
  const place = frame();
  if (!place || !built) return;
  if (!URL.canParse(built.url)) return show('The preview shows here once the address of the zones service is in the settings.');
  const wanted = `${built.url}?preview=1${pvAs && `&p=${encodeURIComponent(pvAs)}`}`;
  if (place.dataset['shows'] === wanted) return post();
  place.dataset['shows'] = wanted;
  load(place, wanted);
}

function noteReaders(view: ZnView, { viewers = {} }: ZonePayload): void {
  const keys = Object.keys(viewers).toSorted().join(' ');
  if (keys === view.pvKeys) return;
  view.pvKeys = keys;
  view.viewers = Object.entries(viewers).map(([ref, { name, role = '' }]) => ({ ref, name: name || ref, role }));
  if (!viewers[view.pvAs]) view.pvAs = '';
  const list = document.querySelector<HTMLSelectElement>('#zvsZnAs');
  list?.replaceChildren(...readerChoices(view.viewers).map(({ value, label }) => new Option(label, value, false, value === view.pvAs)));
}

export async function znPvGo(): Promise<void> {
  const view = laidOut();
  if (!view) return;
  const turn = ++latest;
  const answer = await ask(previewZone, znBody(view));
  if (laidOut() !== view || turn !== latest) return;
  if (!answer.ok) return tell(`The preview could not be made: ${answer.error}`);
  // While their page can't be reached, the line says so.
  if (!frame()?.hidden) tell('');
  built = { payload: answer.payload, url: answer.previewUrl || (built?.url ?? '') };
  noteReaders(view, answer.payload);
  znPvSend(view);
}

/** Asks for a fresh preview once the typing pauses, or at once. */
export function znPvSoon(isNow = false): void {
  clearTimeout(timer);
  timer = setTimeout(() => void znPvGo(), isNow ? nowMs : pauseMs);
}

/** Another zone's page is not shown while this one's is made. */
export function forgetPreview(): void {
  built = undefined;
}
