import { ask } from '#core/page/ask.ts';
import { rewriteInto } from '#core/page/form-lines.ts';
import { call, element, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, iconButton, openMenu, pageHead, pill, row, partHead, select, tryAgain, waitingRows } from '#core/page/kit.ts';
import { keep, kept } from '#core/page/kept.ts';
import { onMac } from '#core/page/on-mac.ts';
import { showTogether } from '#core/page/show-together.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { listCalls, transcribeStatus, type Call, type SpeechTools } from '../../shared/calls.ts';
import { recentMeetings, type RecentMeetings } from '../../shared/detected.ts';
import { audioInputs, chosenInput, isRecording } from './recording.ts';
import { unsent } from './sending.ts';

const fileTypes = 'audio/*,video/*,.m4a,.mp3,.wav,.webm,.ogg,.opus,.mp4,.mov,.mkv';

export async function _callsOpen(place: HTMLElement): Promise<void> {
  const isNew = !place.querySelector('#txCalls');
  if (isNew) {
    place.innerHTML = html`${pageHead({
      title: 'Calls',
      actions: html`<span id="txRecTime" class="num late" role="timer"></span><label class="btn"
          >Upload a recording<input type="file" class="unseen" accept="${fileTypes}" onchange="${call('_txUpload', element)}" /></label
        >${button({ label: 'Record a call', icon: 'mic', kind: 'primary', press: call('_txToggleRecord'), more: { id: 'txRecord' } })}`,
    })}
      <div id="txBelow"><div class="calls-setup"><div id="txTools" role="status"></div><div id="txDevice"></div><p id="txProgress" class="says" role="status"></p></div>
      <div id="txCalls">${waitingRows({ rows: 4, marks: false })}</div>
      <div id="zvMeetRecent"></div></div>`.text;
  }
  _txShowRecording();
  const lists = Promise.all([_txLoad(), _zvMeetRecentLoad()]);
  const drawn = Promise.all([lists, _txStatus(), showDevices()]);
  if (isNew) void showTogether(document.getElementById('txBelow'), drawn);
  await lists;
}

/** Draws whether the page records. */
export function _txShowRecording(): void {
  const records = isRecording();
  const pressed = document.getElementById('txRecord');
  if (pressed) pressed.lastChild!.textContent = records ? 'Stop and transcribe' : 'Record a call';
  if (records) on._txTick();
  else rewriteInto('txRecTime', html``);
}

/** Where the other side of a call is taken from. */
async function showDevices(): Promise<void> {
  const inputs = await audioInputs().catch(() => []);
  if (!inputs.length) return rewriteInto('txDevice', html``);
  const choices = [{ value: '', label: 'Found by itself' }, ...inputs.map(({ deviceId, label }) => ({ value: deviceId, label }))];
  const chosen = kept(chosenInput) ?? '';
  rewriteInto('txDevice', select({ label: 'Call audio', value: chosen, choices, change: call('_txChooseDevice', value) }));
}
export function _txChooseDevice(deviceId: string): void {
  keep(chosenInput, deviceId);
}

/** What runs here runs on any system; only meetings are noticed on a Mac alone. */
const here = onMac ? 'this Mac' : 'this computer';
const refresh = button({ label: 'Refresh', icon: 'refresh', small: true, press: call('_txStatus') });

function readyLine({ model, needsFfmpeg }: SpeechTools): Html {
  const missing = needsFfmpeg && html`<br />ffmpeg is missing — only 16&nbsp;kHz WAV files will work until you install it.`;
  return html`<p class="ok">● Ready. Transcribing with <b>${model.split(/[\\/]/).at(-1)}</b> on ${here}.${missing}</p>`;
}

function setUpSteps({ whisper, model, ffmpeg, install }: SpeechTools): Html {
  return html`<div class="calls-steps">
    <p><b>Transcription isn’t set up yet.</b> It runs entirely on ${here} — nothing is uploaded — but it needs two things installed once:</p>
    ${!whisper && html`<p>1. <code>${install.whisper}</code></p>`}
    ${!model && html`<p>2. Get a model (base.en, 148&nbsp;MB): <code>${install.model}</code></p>`}
    ${!ffmpeg && html`<p>3. <code>${install.ffmpeg}</code> (to read anything but plain WAV)</p>`}
    <p>Then press Refresh. Total download: about 150&nbsp;MB. ${refresh}</p>
  </div>`;
}

/** Draws whether calls can be transcribed here, and what is missing. */
export async function _txStatus(): Promise<{ tools: SpeechTools } | null> {
  if (!document.getElementById('txTools')) return null;
  const answer = await ask(transcribeStatus, {});
  if (!answer.ok) {
    rewriteInto('txTools', html`<p class="late">${answer.error || 'status failed'}</p>`);
    return null;
  }
  rewriteInto('txTools', answer.tools.ready ? readyLine(answer.tools) : setUpSteps(answer.tools));
  if (answer.job.running) void on._txPoll();
  return answer;
}

const states: Record<string, Html> = {
  saved: pill('Not transcribed', 'amber'),
  waiting: pill('Transcribing', 'muted'),
  failed: pill('Failed', 'red'),
};

function callRow({ id, title, status = '', company, summary, aiError, endedAt, createdAt, durationMs }: Call): Html {
  const canRetry = status === 'saved' || status === 'failed';
  return row({
    title: html`<span class="cut">${title || 'Call'}</span> ${states[status]}`,
    detail: (status === 'failed' && aiError) || [company, summary].filter(Boolean).join(' · ') || 'On no account yet',
    figure: nearDay(endedAt || createdAt),
    detailFigure: durationMs ? `${Math.round(durationMs / 60_000)} min` : '',
    press: call('_txOpen', id),
    actions: html`${canRetry && button({ label: 'Transcribe', small: true, press: call('_txRetry', id) })}${!company && button({ label: 'File…', small: true, press: call('_txFile', id) })}${iconButton({ label: 'More', icon: 'more', small: true, press: call('_txMore', id, element) })}`,
  });
}

export function _txMore(id: string, pressed: Element): void {
  openMenu(pressed as HTMLElement, [
    { label: 'Open', icon: 'text', run: () => on._txOpen(id) },
    { label: 'File under a company…', icon: 'building', run: () => on._txFile(id) },
    { label: 'Transcribe again', icon: 'mic', run: () => on._txRetry(id) },
    'line',
    { label: 'Delete…', icon: 'trash', danger: true, run: () => on._txDelete(id) },
  ]);
}

function unsentRow([key, { title, isOnItsWay }]: [number, { title: string; isOnItsWay?: boolean }]): Html {
  if (isOnItsWay) return row({ title: html`<span class="cut">${title}</span> ${pill('Uploading', 'muted')}` });
  return row({
    title: html`<span class="cut">${title}</span> ${pill('Not saved yet', 'red')}`,
    detail: 'It is kept on this computer until it can be saved.',
    actions: html`${button({ label: 'Send it again', small: true, press: call('_txSendAgain', key) })}${button({ label: 'Save the file', small: true, press: call('_txSaveUnsent', key) })}`,
  });
}

/** Draws the list of calls, where it is on screen. */
export async function _txLoad(): Promise<void> {
  if (!document.getElementById('txCalls')) return;
  const answer = await ask(listCalls, { mode: on._zvUiMode() });
  const waiting = [...unsent].map(unsentRow);
  if (!answer.ok)
    return rewriteInto('txCalls', html`${waiting}${empty({ text: answer.error, action: tryAgain(call('_txLoad')), alert: true })}`);
  const none = empty({ text: 'No call yet. Record one, or upload a recording that you have.' });
  const rows = answer.calls.map(callRow);
  rewriteInto('txCalls', html`${waiting}${rows.length || waiting.length ? rows : none}`);
}

const access = button({ label: 'Allow it…', small: true, press: call('_zvMeetRequestAccess') });

function watchLine({ status }: RecentMeetings): Html {
  if (!status) return html`<p class="says muted">Live meetings are noticed by the desktop app on a Mac.</p>`;
  if (!status.titled)
    return html`<p class="says soon">zovira can’t see meeting windows yet: macOS needs your permission for Screen Recording. ${access}</p>`;
  return html`<p class="says ok">● Live meetings are noticed by their window.${status.live > 0 && ` ${status.live} live now.`}</p>`;
}

const outcomes = { live: 'Live now', logged: 'Logged', pending: 'Was that a meeting?', dropped: 'Not a meeting' };

function recentRow({
  id,
  app,
  title,
  companyName,
  state,
  calendarId,
  startedAt,
  durationMin,
  roster,
}: RecentMeetings['recent'][number]): Html {
  // Nobody was asked about one that stands on the calendar.
  const outcome = state === 'dropped' && calendarId ? 'On your calendar' : outcomes[state];
  const people = roster?.seen.filter(({ own }) => !own).map(({ name }) => name) ?? [];
  const answers =
    state === 'pending' &&
    html`${button({ label: 'Log it', small: true, press: call('_zvMeetPendingAnswer', id, true) })}${button({ label: 'Not a meeting', small: true, press: call('_zvMeetPendingAnswer', id, false) })}`;
  return row({
    title: title || app,
    detail: [outcome, companyName, people.join(', ')].filter(Boolean).join(' · '),
    figure: nearDay(startedAt),
    detailFigure: `${durationMin} min`,
    ...(answers && { actions: answers }),
  });
}

/** Draws the meetings that were noticed lately, where their block is on screen. */
export async function _zvMeetRecentLoad(): Promise<void> {
  if (!document.getElementById('zvMeetRecent')) return;
  const answer = await ask(recentMeetings, {});
  const head = partHead({
    title: onMac ? 'Meetings noticed on this Mac' : 'Meetings noticed',
    ...(answer.ok && { count: answer.recent.length }),
  });
  if (!answer.ok)
    return rewriteInto(
      'zvMeetRecent',
      html`${head}${empty({ text: answer.error, action: tryAgain(call('_zvMeetRecentLoad')), alert: true })}`,
    );
  rewriteInto('zvMeetRecent', html`${head}${watchLine(answer)}${answer.recent.map(recentRow)}`);
}
