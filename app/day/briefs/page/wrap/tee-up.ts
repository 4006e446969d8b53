/** The morning brief as other pages count it, and the way to one of its parts. */
import { ask } from '#core/page/ask.ts';
import { gliding } from '#core/page/gliding.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/icons/icon.ts';
import { showToast } from '#core/page/toast.ts';
import { counted } from '#core/shared/counted.ts';
import { type EveningWrap, type MorningBrief, morningBrief } from '../../shared/morning-brief.ts';

const freshMs = 4 * 60_000;
let kept: { brief: MorningBrief; at: number } | undefined;
let reading: Promise<MorningBrief | undefined> | undefined;
let isForced = false;

export function _zvBriefCached(): MorningBrief | undefined {
  return kept?.brief;
}
export function _zvBriefAge(): number {
  return kept ? Date.now() - kept.at : Infinity;
}

/** The brief as its own page shows it by now. */
export function noteBrief(brief: MorningBrief): void {
  kept = { brief, at: Date.now() };
}

async function read(): Promise<MorningBrief | undefined> {
  const answer = await ask(morningBrief, {});
  if (answer.ok) noteBrief(answer);
  // An answer that could not be had leaves the one before; without the server there is nothing to say.
  return kept?.brief;
}

/** Hands over the brief: the one that was read in the last minutes, else a new one. Callers that come meanwhile share it. */
export async function _zvBriefLoad(callback: (brief: MorningBrief | undefined) => unknown): Promise<void> {
  if (!isForced && kept && _zvBriefAge() < freshMs && !reading) return void callback(kept.brief);
  if (!reading) {
    isForced = false;
    reading = read().finally(() => (reading = undefined));
  }
  callback(await reading);
}

/** Reads it again, however new the last answer is. */
export function _zvBriefRefresh(callback: (brief: MorningBrief | undefined) => unknown): Promise<void> {
  isForced = true;
  return _zvBriefLoad(callback);
}

/** What is said where a part has nothing today. */
const WORDS: Readonly<Record<string, readonly [title: string, msg: string]>> = {
  drafts: ['No drafts on the brief', 'Nothing waits to be sent right now.'],
  hot: ['Nobody is hot on the brief', 'Hot people you dismissed or snoozed stay off it.'],
  stalling: ['No deal has gone quiet', 'Every open deal saw some work lately.'],
  closing: ['No deal closes this week', 'Nothing is due in the next seven days.'],
  linkedin: ['No LinkedIn touches today', 'None of your sequences asks for one.'],
  today: ['Nothing is due today', 'Your tasks are done.'],
  meetings: ['No more meetings today', 'The rest of the day is free.'],
};

const wait = (ms: number): Promise<void> => new Promise((done) => setTimeout(done, ms));

function partOf(kind: string): Element | null {
  const body = document.getElementById('briefBody');
  if (kind === 'today' || kind === 'meetings') return body?.querySelector('[data-zvb="side"]') ?? null;
  return body?.querySelector(`[data-zvbsec="${kind}"]`) ?? null;
}

/** Opens the morning brief and brings one of its parts into view. */
export async function _zvTeeUp(given: string): Promise<void> {
  const kind = given in WORDS ? given : 'drafts';
  await on.goPanel('brief');
  const isDrawn = (): boolean => document.querySelector('#briefBody [data-zvb="head"]') !== null;
  // Its sections are all there once it is drawn; building it can take a while.
  for (let looks = 0; looks < 150 && !partOf(kind) && !isDrawn(); looks++) await wait(200);
  const part = partOf(kind);
  const [title, msg] = WORDS[kind]!;
  if (!part) return void showToast({ kind: 'info', title, msg });
  part.scrollIntoView({ behavior: gliding(), block: 'start' });
  part.animate(
    [
      { outline: '3px solid var(--accent)', borderRadius: '12px' },
      { outline: '3px solid transparent', borderRadius: '12px' },
    ],
    { duration: 2000, easing: 'ease-in' },
  );
}

function chip(kind: 'drafts' | 'hot', n: number): Html {
  const words =
    kind === 'hot' ? html`${icon('fire', 's')} ${n} hot right now` : html`${icon('mail', 's')} ${counted(n, 'draft')} ready to send`;
  if (n)
    return html`<button type="button" class="btn tee-up${kind === 'hot' && ' late'}" onclick="${call('_zvTeeUp', kind)}">${words}</button>`;
  return kind === 'hot'
    ? html`<span class="tee-up none" title="Hot people you dismissed or snoozed stay off the brief.">Nobody is hot on the brief right now</span>`
    : html`<span class="tee-up none" title="Scheduled sends, your own drafts and the Quorvel agents’ proposals are not counted here.">No drafts waiting on the brief</span>`;
}

/** The two chips with the numbers that the brief shows; until it was read, with the page's own. */
export function teeUpChips({ draftsReady, hot }: EveningWrap['suggestions'], changed: () => void): Html | '' {
  if (!draftsReady && !hot) return '';
  const brief = _zvBriefAge() < freshMs ? kept?.brief : undefined;
  if (!brief)
    void _zvBriefLoad((read) => {
      if (read && (read.drafts.length !== draftsReady || read.hot.length !== hot)) changed();
    });
  return html`${chip('drafts', brief?.drafts.length ?? draftsReady)}${chip('hot', brief?.hot.length ?? hot)}`;
}
