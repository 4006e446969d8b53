import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/icons/icon.ts';
import { openDialog } from '#core/page/kit/dialog.ts';
import { field } from '#core/page/kit/field.ts';
import { row } from '#core/page/kit/rows.ts';
import { empty } from '#core/page/kit/waiting.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { type RecordHit, recordSearch } from '#book/search/shared/record-search.ts';
import { companyLink } from '../../shared/link.ts';

/** `parent` looks for the company above, any other text for one below. */
export type OrgMode = string;

const pause = 220;
const leastLetters = 2;

/** Opens a search for the company above this one, or for one of its divisions or brands. */
export function _coOrgPick(mode: OrgMode, companyId: string, companyName: string): void {
  const isParent = mode === 'parent';
  const search = call('_coOrgPickSearch', mode, companyId);
  openDialog({
    id: 'coOrgPick',
    title: isParent ? `Set parent company for ${companyName}` : `Add a division / brand to ${companyName}`,
    width: 460,
    body: html`<p class="muted">${isParent ? 'Search for the main / parent company this one belongs to.' : 'Search for a company to link as a division or brand.'}</p>
      ${field({ label: 'Search companies', bare: true, type: 'search', input: search, more: { id: 'coOrgPickText', autofocus: true, placeholder: 'Search companies…' } })}
      <div id="coOrgPickList" class="wide found" role="status"></div>`,
  });
}

function show(content: Html): void {
  const list = document.getElementById('coOrgPickList');
  if (list) list.innerHTML = content.text;
}

function hit(mode: OrgMode, companyId: string, { id, name, sub }: RecordHit): Html {
  return row({
    title: html`<span class="cut">${name}</span>`,
    detail: sub,
    press: call('_coOrgLink', mode, companyId, id),
    actions: icon('plus', 's'),
  });
}

let asked: { mode: OrgMode; companyId: string } = { mode: '', companyId: '' };
const companies = typedSearch(
  pause,
  (q) => ask(recordSearch, { q, type: 'company', exclude: asked.companyId }),
  (answer) => {
    const found = answer.ok ? answer.results.filter(({ id }) => id !== asked.companyId) : [];
    show(found.length ? html`${found.map((one) => hit(asked.mode, asked.companyId, one))}` : empty({ text: 'No matching companies.' }));
  },
);

/** Searches for what is typed in the open dialog. */
export function _coOrgPickSearch(mode: OrgMode, companyId: string): void {
  const typed = document.querySelector<HTMLInputElement>('#coOrgPickText')?.value ?? '';
  asked = { mode, companyId };
  companies.cancel();
  if (typed.trim().length < leastLetters) return show(empty({ text: 'Type at least 2 characters to search…' }));
  companies.search(typed);
}

/** Puts one company above another and shows it; without another, the company stands in no group any more. */
export async function _coOrgLink(mode: OrgMode, companyId: string, otherId: string): Promise<void> {
  const answer = await ask(companyLink, { action: mode === 'parent' ? 'setParent' : 'addChild', companyId, otherId });
  if (!answer.ok) return void on.showToast({ kind: 'error', title: answer.error || 'Could not link company' });
  document.querySelector<HTMLDialogElement>('#coOrgPick')?.close();
  on.showToast({
    kind: 'success',
    title: !otherId ? 'It stands on its own now' : mode === 'parent' ? 'Parent company set' : 'Division / brand added',
  });
  await on._entityDetailRefresh();
}
