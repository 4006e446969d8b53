import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { avatar, icon } from '#core/page/kit.ts';
import { _clock } from '#book/records/shared/time-of-day.ts';
import { _noteIsMeeting, _zvNoteBucket, _zvNoteFirstLine, _zvNoteHeadline, type HistoryRow } from '../../shared/row.ts';
import { endsHere } from '../../shared/sentence-end.ts';
import { timeOf } from './history.ts';
import { iconOf } from './kinds.ts';
import { addressOfMaker, isTeammates } from './me.ts';
import { readableText } from './transcript.ts';

const firstOfMore = new RegExp(String.raw`^(.{8,}?${endsHere}[.!?:;])\s+(.+)$`, 'u');

const longestHeading = 80;

/** The headline, and in the line under it the words that come after. A long first sentence doesn't push them out. */
function wordsOf(row: HistoryRow): [headline: string, rest: string] {
  const headline = _zvNoteHeadline(row, on._activityTypes);
  if (row._mail) return [headline, _zvNoteFirstLine(row._mail.msgs.at(-1)?.snippet ?? '')];
  if (row._act) return [headline, _zvNoteFirstLine(row._act.notes ?? '')];
  const said = (_noteIsMeeting(row) && row.aiEvaluation) || readableText(row, 3000);
  // A short line over the others is their heading, whatever marks it has within: "New stage: what next?"
  const isHeading = headline.length <= longestHeading && said.trimStart().startsWith(`${headline}\n`);
  const [, first] = (!isHeading && firstOfMore.exec(headline)) || [];
  const [, after = ''] = said.split(first ?? headline, 2);
  // A long headline may end within a word.
  return [first?.replace(/[.:;]$/, '') ?? headline, _zvNoteFirstLine(after.replace(/^[\p{L}\p{M}\p{N}]+/u, ''))];
}

/** Who did it, and their address where that is known. */
function whoOf(row: HistoryRow): { name: string; address: string } {
  const mail = row._mail?.msgs.at(-1);
  const made = row._act ?? row;
  const sender = row.sentBy || made.readerName;
  if (!mail && sender) return { name: sender, address: '' };
  // What the app noted, nobody here wrote.
  if (!mail) return row.system ? { name: '', address: '' } : { name: made.createdBy ?? '', address: addressOfMaker(made) };
  const address = on._zvMailAddrOf(mail.from);
  return { name: on._zvMailHeaderName(mail.from) || (mail.direction === 'inbound' && mail.contactName) || address, address };
}

function hasFiles({ _mail: thread }: HistoryRow): boolean {
  return thread?.msgs.some(({ files }) => files) === true;
}

type Photos = { readonly [address: string]: string };
const weekdays = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'];

function dayLabel(at: Date): string {
  return at.toDateString() === new Date().toDateString() ? 'Today' : `${weekdays[at.getDay()]} ${at.getDate()}`;
}

/** A bare day has no time. */
function clock(at: Date): string {
  const isBareDay = !at.getHours() && !at.getMinutes() && !at.getSeconds();
  return isBareDay ? '' : _clock(at);
}

function lineOf(row: HistoryRow, at: Date, isOpen: boolean, photos: Photos): Html {
  const [headline, rest] = wordsOf(row);
  const { name: who, address } = whoOf(row);
  const press = {
    type: 'button',
    class: 'two',
    'aria-expanded': String(isOpen),
    'aria-controls': `ntdet_${row.id}`,
    onclick: call('_zvNoteRowToggle', element, row.id),
  };
  return html`<div class="li can-press">
    <span class="when">${at.getTime() > 0 && dayLabel(at)}</span><span class="num muted at">${at.getTime() > 0 && clock(at)}</span>${icon(iconOf(row), 's')}
    <button${attributes(press)}>
      <span><span class="cut">${headline}</span>${hasFiles(row) && icon('paperclip', 'xs')}<span class="chevron" data-ntchev>${icon('right', 's')}</span></span>
      <span>${who && avatar({ name: who, picture: photos[address], size: 16 })}<span class="cut">${who}<span class="rest">${rest}</span></span></span>
    </button>
  </div>`;
}

/** One row of the history, and under it the place where all of it shows once it is opened. */
export function writeRow(row: HistoryRow, photos: Photos, more?: Html): Html {
  const at = new Date(timeOf(row));
  const kind = _zvNoteBucket(row);
  const own = {
    class: 'entry',
    'data-ntrow': row.id,
    'data-day': at.toDateString(),
    'data-ntkind': kind,
    'data-nteam': isTeammates(row._act ?? row) ? '1' : undefined,
    'data-ntai': kind === 'ai' ? '1' : undefined,
  };
  return html`<div${attributes(own)}>${lineOf(row, at, more !== undefined, photos)}${on.chipFor(row)}<div id="ntdet_${row.id}" class="more" ${!more && 'hidden'}>${more}</div></div>`;
}
