import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, logoTile, openDialog, row } from '#core/page/kit.ts';
import { nameOf, refileDocument, suggestCompany, type Document, type Suggestion } from '../../shared/document.ts';
import { tell } from '../tell.ts';
import { _zvOtherSideBadge } from './picker.ts';

interface Job {
  docId: string;
  name: string;
  /** The record whose page happened to be open. */
  curType: string;
  curId: string;
  /** The company that the file lies with already. */
  home: unknown;
}
const _docSuggestQ: Job[] = [];
let _docSuggestBusy = false;

/** A contrary case must be strong to interrupt the user. */
const [corroborated, convincing] = [4, 8];

export function _docSuggestQueuePush(document: Document, curType: string, curId: string): void {
  const page = on._entityDetailState;
  // By the time of the answer, another page may be open.
  const home = curType === 'company' ? curId : page?.id === curId && page.record['companyId'];
  _docSuggestQ.push({ docId: document.id, name: nameOf(document), curType, curId, home });
}

function candidatesOf({ curType, curId, home }: Job, suggestions: Suggestion[]): Suggestion[] {
  const others = suggestions.filter(({ companyId }) => companyId !== home);
  if (curType !== 'company') return others;
  const ownScore = suggestions.find(({ companyId }) => companyId === curId)?.score ?? 0;
  return ownScore >= corroborated || (others[0]?.score ?? 0) < convincing ? [] : others;
}

async function _docSuggestShow({ docId, name }: Job, candidates: Suggestion[]): Promise<void> {
  const choice = ({ companyId, name: company, otherSide }: Suggestion) =>
    row({
      title: company,
      mark: logoTile({ name: company }),
      actions: html`${otherSide && _zvOtherSideBadge()}${button({ label: 'Move it there', small: true, kind: 'line', more: { type: 'submit', value: companyId } })}`,
    });
  const entityId = await new Promise<string>((closed) => {
    const body = html`<p class="muted">“${name}” names ${candidates.length > 1 ? 'other companies' : 'another company'}.</p><div class="file-choices">${candidates.map(choice)}</div>`;
    const actions = button({ label: 'Keep it here', press: call('_dialogClose', element), more: { autofocus: true } });
    openDialog({ id: 'docSuggest', title: 'Does it belong elsewhere?', width: 460, body, actions, closed });
  });
  if (!entityId) return;
  const answer = await ask(refileDocument, { docId, entityType: 'company', entityId });
  if (!answer.ok) return tell.failed('Not moved', answer.error);
  tell.done(`Moved to ${candidates.find(({ companyId }) => companyId === entityId)?.name}`);
  await on._zvCardRefresh(['documents']);
}

/** Offers a better company for each file that waits, one after another. */
export async function _docSuggestRun(): Promise<void> {
  if (_docSuggestBusy) return;
  _docSuggestBusy = true;
  try {
    for (let job = _docSuggestQ.shift(); job; job = _docSuggestQ.shift()) {
      const answer = await ask(suggestCompany, { docId: job.docId, side: on._zvUiMode() });
      const candidates = answer.ok ? candidatesOf(job, answer.suggestions) : [];
      if (candidates.length) await _docSuggestShow(job, candidates.slice(0, 3));
    }
  } finally {
    _docSuggestBusy = false;
  }
}
