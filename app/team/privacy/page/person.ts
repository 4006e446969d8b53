import { ask } from '#core/page/ask.ts';
import { handOver } from '#core/page/download.ts';
import { drawInto, typed } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, row } from '#core/page/kit.ts';
import { localDay } from '#book/records/shared/calendar-day.ts';
import { singularInSentence } from '#book/records/shared/type-label.ts';
import { type Asked, erasePerson, exportPerson, findPerson, type PersonHit, type Report, reportPerson } from '../shared/privacy.ts';
import { _zvPrivacyLoad, _zvPrivacyMount } from './requests.ts';
import { areasTable, elsewhereLines, note, totalOf } from './parts.ts';

/** Who is being answered: a record, or an address alone. */
let person: Asked = {};
/** The records of that person, as the report named them. */
let records: Report['people'] = [];
/** Moves with each question, so that a late answer to an earlier one is dropped. */
let turn = 0;

function hitRow({ type, id, name, email, company, title, note: more }: PersonHit): Html {
  const details = [name && email, title, company, more].filter(Boolean).join(' · ');
  return row({
    title: html`<b class="cut">${name || email}</b>`,
    detail: details,
    figure: `${type === 'address' ? 'address only' : singularInSentence(type, on._edtDef(type))} ›`,
    press: call('_zvPrivacyOpen', type, id, email),
  });
}

export async function _zvPrivacyFind(submitted?: Event): Promise<void> {
  submitted?.preventDefault();
  const q = typed('zvPrivQ');
  if (!q) return document.getElementById('zvPrivQ')?.focus();
  const mine = ++turn;
  drawInto('zvPrivRep', html``);
  drawInto('zvPrivHits', note('Looking…'));
  const answer = await ask(findPerson, { q });
  if (mine !== turn) return;
  if (!answer.ok) return drawInto('zvPrivHits', note(answer.error, 'late'));
  const { hits, more } = answer;
  const rest = more > 0 && note(`${more} more. Type more of the name.`);
  drawInto('zvPrivHits', hits.length ? html`${hits.map(hitRow)}${rest}` : note('Nobody by that name or address.'));
}

function reportHtml({ people, addresses, areas, elsewhere, own, errors }: Report): Html {
  const total = areas.reduce((sum, area) => sum + totalOf(area), 0);
  const filed = people.length > 1 && `filed ${people.length} times, handled as one`;
  return html`<div class="section-head"><h3>${people[0]?.name || people[0]?.email || addresses[0]}</h3></div>
    ${note([addresses.join(', '), filed, `${total} items held`].filter(Boolean).join(' · '))}
    ${errors > 0 && note('Some records could not be read, so this may not be all.', 'late')}
    ${total ? areasTable(areas, false) : note('Nothing is held about this person.')} ${elsewhereLines(elsewhere)}
    <div class="priv-line">
      ${button({ label: 'Save a copy (.json)', icon: 'download', kind: 'line', press: call('_zvPrivacySave') })}
      ${own ? html`<span class="muted">This is your own address: it cannot be erased here.</span>` : button({ label: 'Erase this person…', kind: 'danger', press: call('_zvPrivacyAsk') })}
    </div>
    <div id="zvPrivAsk"></div>`;
}

/** Shows all that is held about a person; also called from elsewhere in the app. */
export async function _zvPrivacyOpen(type: string, id: string, email: string): Promise<void> {
  if (!document.getElementById('zvPrivRep')) {
    await on.goPanel('privacy');
    await _zvPrivacyMount();
  }
  const mine = ++turn;
  person = type === 'address' ? { email } : { id };
  drawInto('zvPrivRep', note('Reading everything held… this can take a few seconds.'));
  const answer = await ask(reportPerson, person);
  if (mine !== turn) return;
  records = answer.ok ? answer.people : [];
  drawInto('zvPrivRep', answer.ok ? reportHtml(answer) : note(answer.error || 'Could not read.', 'late'));
}

export async function _zvPrivacySave(): Promise<void> {
  const answer = await ask(exportPerson, person);
  const failed = (msg: string): unknown => on.showToast({ kind: 'error', title: 'Could not save a copy', msg });
  if (!answer.ok) return void failed(answer.error);
  try {
    const text = JSON.stringify(answer, null, 2);
    handOver(`privacy-request-${localDay(new Date(answer.generatedAt))}.json`, new Blob([text], { type: 'application/json' }));
    on.showToast({ kind: 'success', title: 'Copy saved', msg: 'Everything held about this person, in one file.' });
  } catch (error) {
    failed(error instanceof Error ? error.message : String(error));
  }
  await _zvPrivacyLoad();
}

export function _zvPrivacyAsk(): void {
  drawInto(
    'zvPrivAsk',
    html`${note('This can’t be undone. Type ERASE to confirm.')}
      <div class="priv-form" data-enter>
        ${field({ label: 'Confirm', more: { id: 'zvPrivWord', placeholder: 'ERASE' } })}
        ${field({ label: 'Reference', more: { id: 'zvPrivRef', placeholder: 'Your note on the request', maxlength: 200 } })}
        ${button({ label: 'Erase', kind: 'danger', press: call('_zvPrivacyErase') })}
      </div>`,
  );
  document.getElementById('zvPrivWord')?.focus();
}

export async function _zvPrivacyErase(): Promise<void> {
  const [confirm, ref] = [typed('zvPrivWord'), typed('zvPrivRef')];
  if (confirm !== 'ERASE') return void on.showToast({ kind: 'error', title: 'Type ERASE to confirm' });
  const mine = ++turn;
  const [asked, gone] = [person, records];
  drawInto('zvPrivAsk', note('Erasing…'));
  const answer = await ask(erasePerson, { ...asked, confirm, ref });
  // Below somebody else's report it would be said of them.
  if (!answer.ok && mine !== turn) return void on.showToast({ kind: 'error', title: 'The erase failed', msg: answer.error });
  if (!answer.ok) return drawInto('zvPrivAsk', note(answer.error || 'The erase failed.', 'late'));
  // The windows keep their names too.
  for (const one of gone) on._pruneRecentlyViewed(one.type, one.id);
  const { deleted = 0, blanked = 0, scrubbed = 0, left = 0, errors = 0, id } = answer.receipt;
  const receipt = html`<p class="priv-note" role="status">
      <b class="ok">Erased</b> ${deleted} deleted, ${blanked} emptied, ${scrubbed} edited${left > 0 && html`, <b>${left} left for you to decide</b>`}${errors > 0 && html`, <b class="late">${errors} could not be changed</b>`}. Receipt ${id}.
    </p>
    ${areasTable(answer.areas, true)} ${elsewhereLines(answer.elsewhere)}`;
  if (mine === turn) {
    drawInto('zvPrivRep', receipt);
    document.getElementById('zvPrivRep')?.scrollIntoView({ block: 'start' });
    drawInto('zvPrivHits', html``);
    person = {};
  }
  on.showToast({ kind: 'success', title: 'Erased' });
  await _zvPrivacyLoad();
}
