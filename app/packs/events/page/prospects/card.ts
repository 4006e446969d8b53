import { call, element, event } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { avatar, button, checkbox, empty, field, iconButton, logoTile, pill, row, sectionHead, textArea } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import type { CardContext } from '#core/page/sections.ts';
import { counted } from '#core/shared/counted.ts';
import { tableFileEndings } from '#core/shared/table-file.ts';
import type { AttendingCompany, InviteStatus, Prospect, ToFind } from '../../shared/prospects.ts';
import { _epProsRestorePanels, restorePickers } from './searches.ts';
import { openEvent, prospects } from './state.ts';

const tones: { readonly [status in InviteStatus]?: 'text' | 'green' | 'amber' | 'red' } = {
  registered: 'green',
  replied: 'text',
  sent: 'text',
  queued: 'amber',
  cancelled: 'red',
  bounced: 'red',
  left: 'red',
};

function prospectRow({ id, name, email, company, jobTitle, status }: Prospect): Html {
  return row({
    mark: avatar({ name }),
    title: name,
    detail: [jobTitle, company || email].filter(Boolean).join(' · '),
    press: call('_entityOpenLinked', 'contact', id),
    actions: html`${pill(status, tones[status] ?? 'muted')}
    ${iconButton({ label: `Take ${name} off the list`, icon: 'close', small: true, press: call('_epProspectRemove', id) })}`,
  });
}

function wantedRow({ key, name, jobTitle, company, city, state, match }: ToFind): Html {
  const job = [jobTitle, company].filter(Boolean).join(' · ');
  const place = [city, state].filter(Boolean).join(', ');
  const keywords = encodeURIComponent([jobTitle, company].filter(Boolean).join(' '));
  const search = { href: `https://www.linkedin.com/search/results/people/?keywords=${keywords}`, target: '_blank', rel: 'noopener' };
  const next = match
    ? html`<span class="ok">✓ Found: ${match.name}</span>${button({ label: '+ Add as prospect', small: true, press: call('_epWantedResolve', key, match.id, element) })}`
    : html`<a class="btn small"${attributes(search)}>Find on LinkedIn ↗</a>`;
  return row({
    title: name || job,
    detail: [name && job, place].filter(Boolean).join(' · '),
    actions: html`${next}${iconButton({ label: 'Remove', icon: 'close', small: true, press: call('_epWantedRemove', key) })}`,
  });
}

function companyRow({ id, name, contacts, owner, accountType }: AttendingCompany): Html {
  return row({
    mark: logoTile({ name }),
    title: name,
    detail: [accountType, owner].filter(Boolean).join(' · '),
    press: call('_entityOpenLinked', 'company', id),
    actions: html`<span class="muted">${contacts ? counted(contacts, 'contact') : 'nobody on file'}</span>
      ${iconButton({ label: `${name} won’t be there`, icon: 'close', small: true, press: call('_epAttendRemove', id) })}`,
  });
}

/** What was typed and not sent yet; the card is drawn anew around it. */
const typed = { event: '', values: new Map<string, string>() };
const wasTyped = (id: string): string => (typed.event === openEvent() ? (typed.values.get(id) ?? '') : '');

interface SearchLine {
  id: string;
  label: string;
  results: string;
  go: Html;
}
function searchLine({ id, label, results, go }: SearchLine): Html {
  const input = { id, type: 'search', placeholder: label, 'aria-label': label, autocomplete: 'off', value: wasTyped(id) };
  return html`<div class="field"><input${attributes(input)} />${go}</div><div id="${results}" class="event-found" role="status" hidden></div>`;
}

function fileButton(label: string, title: string, accept: string, change: ReturnType<typeof call>): Html {
  const input = { type: 'file', accept, class: 'unseen', onchange: change };
  return html`<label class="btn small" title="${title}">${label}<input${attributes(input)} /></label>`;
}

export function prospectsHead({ evPros = [] }: CardContext): Html | '' {
  return evPros.length ? button({ label: 'Enroll list', small: true, press: call('_epProspectEnrollAll', element) }) : '';
}

function listTools({ evPros = [], evProsRemoved = 0 }: CardContext): Html {
  const some = evPros.length > 0;
  const invited = evPros.some(({ status }) => status !== 'prospect' && status !== 'registered');
  const again = `↺ Allow re-adds (${evProsRemoved})`;
  return html`<div class="event-tools">
    ${fileButton('Import a file', 'A CSV or a spreadsheet with people', tableFileEndings, call('_epProspectFile', element))}
    ${invited && button({ label: 'Reset invites', small: true, press: call('_epProspectResetInvites', element) })}
    ${some && button({ label: 'Clear the list', small: true, press: call('_epProspectClearAll', element) })}
    ${evProsRemoved > 0 && button({ label: again, small: true, press: call('_epProspectResetRemoved', element) })}
  </div>`;
}

function listsPart({ evLists = [] }: CardContext): Html {
  const pick = button({ label: 'Link a list', small: true, press: call('_epListPick', element) });
  const one = ({ id, name, type }: (typeof evLists)[number]): Html =>
    row({
      title: name,
      press: call('_entityOpenLinked', type, id),
      actions: iconButton({ label: `Unlink ${name}`, icon: 'close', small: true, press: call('_epListUnlink', id) }),
    });
  return html`${sectionHead({ title: 'Linked lists', count: evLists.length, actions: pick })}
    <div id="epListPickBox" class="event-found" hidden></div>${evLists.map(one)}`;
}

function attendingPart({ evAttending = [] }: CardContext): Html {
  const people = evAttending.some(({ contacts }) => contacts > 0);
  const strangers = evAttending.some(({ contacts }) => !contacts);
  const names = { id: 'epAttendText', placeholder: 'Paste company names, one a line' };
  const titles = { id: 'epAttendTitles', placeholder: 'Job titles, such as buyer, plant manager' };
  const tick = { id: 'epAttendCreate', ...(wasTyped('epAttendCreate') && { checked: true }) };
  const reports = button({ label: 'From a report', small: true, press: call('_epAttendFromReport', event) });
  return html`${sectionHead({ title: 'Companies attending', count: evAttending.length })}
    ${lateRows(evAttending, companyRow)}
    ${
      evAttending.length > 0 &&
      html`<div class="event-tools">
        ${people && button({ label: 'Add their contacts', small: true, press: call('_epAttendContacts', 'file') })}
        ${strangers && html`${field({ label: 'Job titles', bare: true, value: wasTyped('epAttendTitles'), more: titles })}${button({ label: 'Find people on Apollo', small: true, press: call('_epAttendContacts', 'apollo') })}`}
      </div>`
    }
    <div class="event-names">${textArea({ label: 'Company names', bare: true, rows: 2, value: wasTyped('epAttendText'), more: names })}</div>
    <div class="event-tools">
      ${button({ label: 'Add companies', small: true, press: call('_epAttendAdd') })}
      ${checkbox({ label: 'Create those not on file', more: tick })}
      ${fileButton('From a file', 'A spreadsheet, a PDF or a text with companies', `${tableFileEndings},.pdf,.docx,.html`, call('_epAttendFile', element))}
      ${reports}
    </div>
    <div id="epAttendRepPick" class="event-found event-reports" hidden></div>`;
}

export function drawProspects(context: CardContext): Html {
  const { evPros = [], evWanted = [] } = context;
  const clear = button({ label: 'Clear', small: true, press: call('_epWantedClearAll', element) });
  const search = button({ label: 'Search', small: true, press: call('_epProspectSearch') });
  const near = button({ label: 'Look around', small: true, press: call('_epProspectNearby') });
  return html`<div class="event-invited">
    <div class="event-searches">
      ${searchLine({ id: 'epProsQ', label: 'Find people to invite', results: 'epProsResults', go: search })}
      ${searchLine({ id: 'epNearQ', label: 'City, state; empty for the event’s own', results: 'epNearResults', go: near })}
    </div>
    ${evPros.length ? lateRows(evPros, prospectRow) : empty({ text: 'Nobody is to be invited yet. Find people above, or link a list.' })}
    ${listTools(context)} ${listsPart(context)}
    ${evWanted.length > 0 && html`${sectionHead({ title: 'To find', count: evWanted.length, actions: clear })}${lateRows(evWanted, wantedRow)}`}
    ${attendingPart(context)}
  </div>`;
}

/** Notes the event whose page shows the card, for what is pressed on it. */
export function showsProspectsOf({ id, type, record, evProsSeq = '', evProsUninv = [] }: CardContext): void {
  if (openEvent() !== id) {
    prospects._epProsAdded.clear();
    prospects.pickers.clear();
  }
  const isUp = Boolean(record['eventUrl']) && !record['unpublishedAt'];
  prospects._epProsState = { recId: id, etype: type || 'event', seq: evProsSeq, isUp, uninvited: evProsUninv };
}

/** Enter in a search line searches; what is typed outlives the next drawing. */
export function afterProspects(root: ParentNode): void {
  const card = root.querySelector('.event-invited');
  card?.addEventListener('keydown', (press) => {
    const input = press.target as Element;
    if ((press as KeyboardEvent).key === 'Enter' && input.matches('.event-searches input'))
      input.closest('.field')?.querySelector('button')?.click();
  });
  card?.addEventListener('input', ({ target }) => {
    const { id, type, value, checked } = target as HTMLInputElement;
    if (typed.event !== openEvent()) typed.values.clear();
    typed.event = openEvent();
    if (id) typed.values.set(id, type === 'checkbox' ? (checked ? 'on' : '') : value);
  });
  _epProsRestorePanels();
  restorePickers();
}
