/** The zone's own page beside the walkthrough, fed with what a publish would send; it gets that alone, at its own origin. */
import { ask } from '#core/page/ask.ts';
import type { ZonePayload } from '#zones/hub/shared/payload.ts';
import { previewZone } from '#zones/hub/shared/zone.ts';
import { laidOut, type Reader, znBody, type ZnView } from './state.ts';

const [nowMs, pauseMs] = [30, 500];
let built: { payload: ZonePayload; url: string } | undefined;
let timer: ReturnType<typeof setTimeout> | undefined;
/** The newest request; older answers are dropped. */
let latest = 0;

const frame = (): HTMLIFrameElement | null => document.querySelector<HTMLIFrameElement>('#zvsZnPrev');

export const readerChoices = (viewers: readonly Reader[]): { value: string; label: string }[] => [
  { value: '', label: 'Anyone with the link' },
  ...viewers.map(({ ref, name, role }) => ({ value: ref, label: [name, role].filter(Boolean).join(' · ') })),
];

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
  post();
});

export function znPvSend({ pvAs }: Pick<ZnView, 'pvAs'>): void {
  const place = frame();
  if (!place || !built?.url) return;
  const wanted = `${built.url}?preview=1${pvAs && `&p=${encodeURIComponent(pvAs)}`}`;
  if (place.dataset['shows'] === wanted) return post();
  place.dataset['shows'] = wanted;
  delete place.dataset['loaded'];
  place.onload = () => {
    place.dataset['loaded'] = '1';
    post();
  };
  place.src = `${wanted}&_=${Date.now()}`;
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
  const note = document.getElementById('zvsZnNote');
  if (note) note.textContent = answer.ok ? '' : `The preview could not be made: ${answer.error}`;
  if (!answer.ok) return;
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
