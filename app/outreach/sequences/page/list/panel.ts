/** The page of sequences: each with its steps and figures, and on a second tab the templates that they send. */
import { ask } from '#core/page/ask.ts';
import { rewriteInto, show } from '#core/page/form-lines.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, figure, icon, iconButton, pageHead, row, tabs, tryAgain, waitingRows } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { followupTemplates } from '#mail/templates/shared/template.ts';
import { waitOf } from '../../shared/plan.ts';
import { type ListedSequence, sequenceLabel, sequenceList, type Sequence, type Step } from '../../shared/sequence.ts';
import { byId } from '../parts.ts';
import { draft, shelf, templateOf } from '../state.ts';
import { _zvArchBadge, _zvArchSwitch, tickedIds } from './actions.ts';
import { drawTemplates, templatesPane } from './templates.ts';

const description =
  'Multi-step email sequences. Each email step sends one of your email templates; see them, and how they look, under Email templates.';

function whatItSends({ channel, textBody, liKind, followupId }: Step): Html | string {
  if (channel === 'text') return textBody?.slice(0, 140) || 'No words yet';
  if (channel === 'linkedin') return `${liKind === 'message' ? 'Message' : 'Connect request'}, written by AI when it comes due`;
  const template = templateOf(followupId);
  if (!template) return followupId ? 'This template is archived or gone' : 'No template picked';
  return html`<b class="strong">${template.name || 'Template'}</b>${template.subject && ` — ${template.subject}`}`;
}

function stepRow(step: Step, at: number): Html {
  const [kind, glyph] =
    step.channel === 'text'
      ? (['Text', 'message'] as const)
      : step.channel
        ? (['LinkedIn', 'link'] as const)
        : (['Email', 'mail'] as const);
  const more = { title: 'Open this template: its preview, its words and its layout' };
  const view =
    !step.channel &&
    step.followupId &&
    button({ label: 'View', small: true, kind: 'quiet', press: call('_zvSeqTplOpen', step.followupId), more });
  return html`<li>${figure(step.stepNum || at + 1, 'muted')}<span class="kind">${icon(glyph, 's')}${kind}</span><span class="cut">${whatItSends(step)}</span>${view}</li>`;
}

/** How long its steps wait for one another; nothing where some are dated by an event. */
function paceOf({ steps = [], delayDays = 5 }: Sequence): string | false {
  const later = steps.slice(1);
  if (!later.length || steps.some(({ anchor }) => anchor)) return false;
  const waits = later.map((step) => waitOf(step, delayDays));
  const [least, most] = [Math.min(...waits), Math.max(...waits)];
  return `${least < most ? `${least} to ` : ''}${counted(most, 'day')} apart`;
}

function sequenceCard(sequence: ListedSequence, ticked: readonly string[]): Html {
  const { id, name = '', steps = [], archived = false } = sequence;
  const head = row({
    mark: html`<input type="checkbox" class="chk seq-bulk-cb" value="${id}" aria-label="Select ${name}" onchange="${call('_seqTicked')}" ${ticked.includes(id) && 'checked'} />`,
    title: html`<span class="cut strong">${sequenceLabel(sequence)}</span>${_zvArchBadge(sequence)}`,
    detail: [counted(steps.length, 'step'), paceOf(sequence), sequence.description].filter(Boolean).join(' · '),
    press: call('editSequence', id),
    actions: html`${on._zvStatStrip(on._zvTplStats?.sequences[id])}
      ${iconButton({ label: 'Share', icon: 'share', small: true, press: call('_shareSequence', id) })}
      ${iconButton({ label: archived ? 'Restore' : 'Archive', icon: 'archive', small: true, press: call('_zvArchive', 'sequence', id, !archived) })}`,
  });
  return html`<section class="seq-card">${head}${steps.length > 0 && html`<ol class="seq-steps">${steps.map(stepRow)}</ol>`}</section>`;
}

export function _seqTicked(): void {
  show('seqBulkDeleteBtn', tickedIds('seq-bulk-cb').length > 0);
}

function drawList(): void {
  const ticked = tickedIds('seq-bulk-cb');
  const none = empty({ text: 'No sequences yet. Line up a few emails once, and each person gets them on the right days.' });
  const cards = shelf.sequences.map((sequence) => sequenceCard(sequence, ticked));
  rewriteInto('sequencesList', cards.length ? html`${cards}` : none);
  _seqTicked();
}

export function _zvSeqTab(tab: string): void {
  shelf.tab = tab === 'tpl' ? 'tpl' : 'seq';
  const hadFocus = byId('seqTabs')?.contains(document.activeElement);
  const both = [
    { key: 'seq', label: `Sequences ${shelf.sequences.length}` },
    { key: 'tpl', label: `Email templates ${shelf.templates.length}` },
  ];
  rewriteInto('seqTabs', tabs({ label: 'Sequences and templates', tabs: both, on: shelf.tab, press: (key) => call('_zvSeqTab', key) }));
  if (hadFocus) byId('seqTabs')?.querySelector<HTMLElement>('[aria-selected=true]')?.focus();
  show('sequencesList', shelf.tab === 'seq');
  show('seqTplPane', shelf.tab === 'tpl');
  if (shelf.tab === 'tpl') drawTemplates();
}

/** Reads the sequences and the templates; gives the sentence of a failure. */
export async function readShelf(): Promise<string> {
  const query = shelf.showsArchived ? { includeArchived: '1' } : {};
  const [listed, library, signature] = await Promise.all([
    ask(sequenceList, query),
    ask(followupTemplates, query),
    on._mailSignatureHtml(),
  ]);
  if (!listed.ok) return listed.error;
  if (!library.ok) return library.error;
  Object.assign(shelf, { sequences: listed.sequences, templates: library.followups, signature });
  return '';
}

/** The figures are a sum over every send: the list never waits for them. */
export async function loadSequencesPanel(): Promise<void> {
  const error = await readShelf();
  if (!byId('sequencesList')) return;
  if (error)
    return rewriteInto('sequencesList', empty({ text: `Error: ${error}`, alert: true, action: tryAgain(call('loadSequencesPanel')) }));
  rewriteInto('seqArchived', _zvArchSwitch());
  drawList();
  _zvSeqTab(shelf.tab);
  void on._zvLoadTplStats(true).then(drawList);
}

/** After the template editor saved or deleted: a template that was made for a step goes on that step. */
export async function _seqTemplatesChanged(): Promise<void> {
  if (!byId('seqSteps') && !byId('sequencesList')?.parentElement?.checkVisibility()) return;
  await loadSequencesPanel();
  const waiting = draft.awaitsTemplate;
  const made = waiting && shelf.templates.find(({ id }) => !waiting.known.has(id));
  if (made) {
    waiting.step.followupId = shelf.picked = made.id;
    draft.awaitsTemplate = null;
  }
  on.renderSeqSteps();
}

export function _seqPanelOpen(place: HTMLElement): Promise<void> {
  const actions = [
    button({ label: 'Delete selected', kind: 'danger', press: call('_seqBulkDelete'), more: { id: 'seqBulkDeleteBtn', hidden: true } }),
    button({ label: 'Follow-ups', icon: 'calendarday', kind: 'quiet', press: call('goPanel', 'followups') }),
    button({ label: 'Test a template', icon: 'flask', kind: 'quiet', press: call('goPanel', 'test') }),
    button({ label: 'New sequence', icon: 'plus', kind: 'primary', press: call('newSequence') }),
  ];
  if (!byId('sequencesList'))
    place.innerHTML = html`${pageHead({ title: 'Sequences', actions })}<p class="muted seq-inset">${description}</p>
      <div class="seq-tabs"><span id="seqTabs"></span><span class="grow"></span><span id="seqArchived"></span></div>
      <div id="sequencesList" class="seq-scroll">${waitingRows({ rows: 4, marks: false })}</div>${templatesPane()}`.text;
  return loadSequencesPanel();
}
