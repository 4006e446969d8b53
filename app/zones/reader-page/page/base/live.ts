// Keeps an open page in step with the service.
import type { Delta, ReaderEnvelope, RoomState } from '#zones/hub/shared/operations.ts';
import { readZone, sendOnce, type Answer } from './api.ts';
import { holdPayload, redraw, zone } from './state.ts';

/** Polls come sooner for a while after something has happened. */
const pace = { lively: 2500, quiet: 4000, livelyFor: 60_000 };
let lastStir = 0;

export function bumpLive(): void {
  lastStir = Date.now();
}

/** The service's lists are capped, so the newest time of each counts beside its length. */
function signatureOf({ payload, publishedAt, comments, questions, answers, taskState = {}, quoteState, homeMarks }: RoomState): string {
  const lists = [comments, questions, answers].map(
    (list = []) => `${list.length} ${list.reduce((last, { at }) => (at > last ? at : last), '')}`,
  );
  return [
    payload?.publishedAt ?? publishedAt,
    ...lists,
    JSON.stringify(taskState),
    JSON.stringify(quoteState ?? null),
    JSON.stringify(homeMarks ?? null),
  ].join('|');
}

export function ingestQA({ questions = [], answers = [], quoteState }: Partial<RoomState>): void {
  zone.QSTATE = quoteState ?? zone.QSTATE;
  zone.QLIST = questions.filter(({ text }) => text).map((question) => ({ ...question, id: question.id || question.at || '' }));
  zone.QANS = answers.filter(({ text, qid }) => text && qid);
}

/** Takes in what the service answered, and draws it unless nothing has changed. */
export function liveUpdate(answer: RoomState): void {
  const signature = signatureOf(answer);
  if (signature === zone.LIVESIG && (answer.live ?? 0) === zone.live) return;
  zone.live = answer.live ?? 0;
  if (signature !== zone.LIVESIG) {
    // Until a new build comes, the held payload also shows what the reader has just done.
    if (answer.payload && (!zone.PAYLOAD || answer.payload.publishedAt !== zone.PAYLOAD.publishedAt)) holdPayload(answer.payload);
    zone.LIVESIG = signature;
    zone.TASKSTATE = answer.taskState ?? {};
    zone.comments = answer.comments ?? [];
    zone.HOMES = answer.homeMarks ?? {};
    ingestQA(answer);
    bumpLive();
  }
  redraw();
}

/** The section in front of the reader. A closed one at the reading line shows nothing to read: then it is the open one that shows most. */
function sectionRead(): string | undefined {
  const open = zone.drawn.panes.filter(({ key }) => zone.PAYLOAD?.work || zone.open?.has(key));
  const heightOf = (key: string): number => {
    const box = document.querySelector(`[data-pane="${CSS.escape(key)}"]`)?.getBoundingClientRect();
    return box ? Math.min(box.bottom, innerHeight) - Math.max(box.top, 0) : 0;
  };
  const shown = open.map(({ key, label }) => ({ label, height: key === zone.inView ? Infinity : heightOf(key) }));
  return shown.filter(({ height }) => height > 0).toSorted((a, b) => b.height - a.height)[0]?.label;
}

export async function liveRefresh(): Promise<void> {
  if (document.visibilityState !== 'visible' || !zone.TOKEN || !zone.PAYLOAD) return;
  const answer = await readZone({ have: zone.PAYLOAD.publishedAt ?? '', tab: sectionRead() });
  if (answer.ok) {
    if (zone.refusal) Object.assign(zone, { refusal: undefined, LIVESIG: '' });
    liveUpdate(answer);
  } else if ((answer.gone || answer.expired) && !zone.refusal) {
    // What was withdrawn is read no more. Without a connection the page stays.
    zone.refusal = answer;
    redraw();
  }
}

let isPolling = false;

export async function keepLive(): Promise<void> {
  if (isPolling) return;
  for (isPolling = true; ;) {
    await new Promise((done) => setTimeout(done, Date.now() - lastStir < pace.livelyFor ? pace.lively : pace.quiet));
    await liveRefresh().catch((failure: unknown) => console.error('[room] live refresh failed:', failure));
  }
}

/** Sends one act of the reader. */
export async function sendAct(delta: Delta & Pick<ReaderEnvelope, 'ref'>, fallback?: string): Promise<Answer<'roomDelta'>> {
  const answer = await sendOnce('roomDelta', { viewer: zone.REF, ...delta }, fallback);
  if (answer.ok) bumpLive();
  return answer;
}
