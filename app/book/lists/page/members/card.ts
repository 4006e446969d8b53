import { call, element } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { avatar, button, empty, iconButton, row, sectionHead } from '#core/page/kit.ts';
import { lateRows } from '#core/page/late-rows.ts';
import type { CardContext } from '#core/page/sections.ts';
import { counted } from '#core/shared/counted.ts';
import { tableFileEndings } from '#core/shared/table-file.ts';
import type { Member, Wanted } from '../../shared/member-routes.ts';

const second = (...parts: (string | undefined)[]): Html => html`<span class="cut">${parts.filter(Boolean).join(' · ')}</span>`;

function memberRow({ id, name, email, jobTitle, company, byView }: Member): Html {
  return row({
    mark: avatar({ name }),
    title: html`<span class="cut">${name}</span>`,
    detail: second(jobTitle, company || email),
    press: call('_entityOpenLinked', 'contact', id),
    actions: byView
      ? html`<span class="muted sm">by its saved view</span>`
      : iconButton({ label: `Take ${name} off the list`, icon: 'close', small: true, press: call('_lmRemove', id, element) }),
  });
}

function wantedRow({ key, name, company, email }: Wanted): Html {
  return row({
    title: html`<span class="cut">${name || email || company}</span>`,
    detail: second(company, email),
    actions: html`${button({ label: 'Find', small: true, press: call('_lmWantedFind', key, name || email || '') })}
      ${iconButton({ label: 'Look for them no longer', icon: 'close', small: true, press: call('_lmWantedDrop', key, element) })}`,
  });
}

/** Enter in a box searches by what is typed there. */
export function searchByEnter(root: ParentNode): void {
  root.querySelector('.list-members .searches')?.addEventListener('keydown', (press) => {
    if ((press as KeyboardEvent).key === 'Enter') (press.target as Element).closest('.field')?.querySelector('button')?.click();
  });
}

interface SearchLine {
  id: string;
  label: string;
  go: Html;
}

/** A line to search by; Enter searches, too. */
function searchLine({ id, label, go }: SearchLine): Html {
  const input = { id, type: 'search', placeholder: label, 'aria-label': label, autocomplete: 'off' };
  return html`<div class="field"><input${attributes(input)} />${go}</div><div id="${id}Rs" class="found" role="status" hidden></div>`;
}

export function membersHead({ lmMembers = [] }: CardContext): Html {
  const file = { type: 'file', id: 'lmFile', accept: tableFileEndings, class: 'unseen', onchange: call('_lmFile', element) };
  const write = {
    label: 'Email',
    small: true,
    press: call('_lmEmail', element),
    more: { title: 'One email to everybody on the list; nobody sees the others' },
  };
  return html`${lmMembers.length > 0 && button(write)}<label class="btn small" title="A CSV or a spreadsheet with people">Import a file<input${attributes(file)} /></label>
    ${lmMembers.some(({ byView }) => !byView) && button({ label: 'Clear', small: true, press: call('_lmClearAll', element) })}`;
}

function nobody(others: number, byView: number): string {
  if (!others && !byView) return 'Nobody is on this list yet. Find people above, or import a file.';
  const linked = others > 0 && `Its ${counted(others, 'other record')} ${others === 1 ? 'stands' : 'stand'} under Related records.`;
  const shown = byView > 0 && `${counted(byView, 'record')} ${byView === 1 ? 'is' : 'are'} on it by the saved view that it was made from.`;
  return ['No people are on this list.', linked, shown].filter(Boolean).join(' ');
}

export function drawMembers({ lmMembers = [], lmWanted = [], lmEvents = [], lmOthers = 0, lmOthersByView = 0 }: CardContext): Html {
  const clear = button({ label: 'Clear', small: true, press: call('_lmWantedClearAll', element) });
  return html`<div class="list-members">
    <div class="searches">
      ${searchLine({ id: 'lmSearch', label: 'Find people to add', go: button({ label: 'Search', small: true, press: call('_lmSearch') }) })}
      ${searchLine({ id: 'lmNear', label: 'City, state: who is nearby?', go: button({ label: 'Look around', small: true, press: call('_lmNearby') }) })}
    </div>
    ${lmMembers.length ? lateRows(lmMembers, memberRow, 20) : empty({ text: nobody(lmOthers, lmOthersByView) })}
    ${lmWanted.length > 0 && html`${sectionHead({ title: 'To find', count: lmWanted.length, actions: clear })}${lmWanted.map(wantedRow)}`}
    ${lmEvents.length > 0 && html`${sectionHead({ title: 'Invited to' })}${lmEvents.map(({ id, name, entityType }) => row({ title: name, press: call('_entityOpenLinked', entityType, id) }))}`}
  </div>`;
}
