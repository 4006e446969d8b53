/** The library page: the templates in their folders, each with what became of its mails. */
import { ask } from '#core/page/ask.ts';
import { call, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, icon, iconButton, pageHead, pill, row, tryAgain, waitingRows } from '#core/page/kit.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { showToast } from '#core/page/toast.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { type AllSendStats, type Followup, followupTemplates, type SendStats, sendStats } from '../../shared/template.ts';
import { populateOneoffTemplatePicker } from '../files/saved.ts';
import { byId, setChoices } from '../forms.ts';

export let _followupLibraryData: Followup[] = [];
export let _zvTplStats: AllSendStats | undefined;
/** The folders that the user opened or closed. */
export const _fuFolderOpen: { [key: string]: boolean } = {};

export async function _zvLoadTplStats(force = false): Promise<void> {
  const answer = (force || !_zvTplStats) && (await ask(sendStats, {}));
  if (answer && answer.ok) _zvTplStats = answer;
}

export function _zvStatStrip(stats: SendStats | undefined): Html | '' {
  if (!stats?.sent) return '';
  const { sent, opened, clicked, replied, lastSentAt } = stats;
  const share = (count: number): string => `${Math.round((count / sent) * 100)}%`;
  const cell = (figure: string | number, label: string, isGood = false): Html =>
    html`<span><b class="num ${isGood && 'ok'}">${figure}</b> ${label}</span>`;
  return html`<span class="stat-strip">${cell(sent, 'sent')}${cell(share(opened), 'opened')}${cell(share(clicked), 'clicked')}
    ${cell(share(replied), 'replied', replied > 0)}${lastSentAt && html`<span class="last">last <span class="num">${nearDay(lastSentAt)}</span></span>`}</span>`;
}

function templateRow(template: Followup): Html {
  const { id, name = '', subject, description, mode, archived = false } = template;
  const tick = html`<input type="checkbox" class="chk fu-bulk-cb" value="${id}" data-id="${id}" aria-label="Select ${name}" />`;
  const archive = iconButton({
    label: archived ? 'Restore' : 'Archive',
    icon: 'archive',
    small: true,
    press: call('_zvArchive', 'followup', id, !archived),
  });
  return row({
    mark: tick,
    title: html`<span class="cut">${name}</span>${mode === 'ai' && pill('AI', 'muted')}${on._zvArchBadge(template)}`,
    detail: [subject, description].filter(Boolean).join(' · '),
    press: call('editFollowupTemplate', id),
    actions: html`${_zvStatStrip(_zvTplStats?.templates[id])}${archive}
      ${iconButton({ label: 'Share', icon: 'share', small: true, press: call('_shareFollowupTemplate', id) })}
      ${iconButton({ label: 'Delete', icon: 'trash', small: true, press: call('deleteFollowupTemplate', id) })}`,
  });
}

/** The event folders by their id, each under the name that its first template gives it. */
export function folderNames(): Map<string, string> {
  const first = _followupLibraryData
    .toReversed()
    .flatMap(({ eventId, eventName }) => (eventId ? [[eventId, eventName || 'Event'] as const] : []));
  return new Map([...new Map(first)].toSorted(([, a], [, b]) => a.localeCompare(b)));
}

function folderHtml([key, name]: [string, string]): Html {
  const inside = _followupLibraryData.filter(({ eventId }) => eventId === key);
  const isOpen = _fuFolderOpen[key] ?? false;
  return html`<button type="button" class="li template-folder" aria-expanded="${String(isOpen)}" onclick="${call('_fuFolderToggle', key)}">
      <span id="fuChev_${key}" class="muted">${isOpen ? '▾' : '▸'}</span>${icon('folder')}<span class="mid">${name}</span><span class="num muted">${inside.length}</span>
    </button><div id="fuFolder_${key}" class="template-folder-rows" ${!isOpen && 'hidden'}>${inside.map(templateRow)}</div>`;
}

export function _fuFolderToggle(key: string): void {
  const [folder, chevron] = [byId(`fuFolder_${key}`), byId(`fuChev_${key}`)];
  if (!folder || !chevron) return;
  const opens = (_fuFolderOpen[key] = folder.hidden === true);
  folder.hidden = !opens;
  chevron.textContent = opens ? '▾' : '▸';
  chevron.parentElement?.setAttribute('aria-expanded', String(opens));
}

export function renderFollowupLibraryList(): void {
  const [head, list] = [byId('fuLibHead'), byId('followupsList')];
  if (!head || !list) return;
  const actions = [
    on._zvArchSwitch(),
    button({ label: 'Delete selected', kind: 'quiet', press: call('_fuBulkDelete') }),
    button({ label: 'Saved one-offs', press: call('manageOneoffTemplates') }),
    button({ label: 'New template', icon: 'plus', kind: 'primary', press: call('newFollowupTemplate') }),
  ];
  const loose = _followupLibraryData.filter(({ eventId }) => !eventId);
  const none = empty({ text: 'No templates yet. Write one once, and each person gets it with their own name in it.' });
  rewrite(head, pageHead({ title: 'Templates', count: _followupLibraryData.length, actions }));
  rewrite(list, _followupLibraryData.length ? html`${loose.map(templateRow)}${[...folderNames()].map(folderHtml)}` : none);
}

/** The pickers of library templates on a record's page. */
export function _populateFollowupDropdowns(): void {
  const choices = _followupLibraryData.map(({ id, name = '', mode }) => ({ value: id, label: mode === 'ai' ? `${name} (AI)` : name }));
  for (const prefix of ['detail', 'company']) {
    for (const picker of ['FollowupTemplate', 'OneoffFuPicker']) setChoices(prefix + picker, '- pick a template -', choices);
    void populateOneoffTemplatePicker(prefix);
  }
}

export async function loadFollowupLibrary(): Promise<void> {
  const includeArchived = new URLSearchParams(on._zvArchQS()).get('includeArchived') ?? undefined;
  const counted = byId('followupsList')?.checkVisibility() ? _zvLoadTplStats(true) : undefined;
  const answer = await ask(followupTemplates, { includeArchived });
  if (!answer.ok) {
    const failed = empty({
      text: html`<span class="late">Error: ${answer.error}</span>`,
      alert: true,
      action: tryAgain(call('loadFollowupLibrary')),
    });
    byId('followupsList')?.replaceChildren(document.createRange().createContextualFragment(failed.text));
    return;
  }
  _followupLibraryData = answer.followups;
  renderFollowupLibraryList();
  _populateFollowupDropdowns();
  void on.loadScheduledQueue();
  void on._seqTemplatesChanged();
  void counted?.then(renderFollowupLibraryList);
}

export function _fuLibraryOpen(place: HTMLElement): Promise<void> {
  if (!byId('fuLibList'))
    place.innerHTML =
      html`<div id="fuLibHead">${pageHead({ title: 'Templates' })}</div><div id="fuLibList"><div id="followupsList">${waitingRows({ rows: 5 })}</div></div>`.text;
  return loadFollowupLibrary();
}

export const libraryTemplate = (id: string): Followup | undefined => _followupLibraryData.find((template) => template.id === id);

export function _shareFollowupTemplate(id: string): void {
  const template = libraryTemplate(id);
  if (!template) showToast({ kind: 'error', title: 'Template not found' });
  else on.openShareModal('followup', id, template.name || 'Template', template);
}
