/** The second tab: the templates in the order in which sequences send them, and how one looks. */
import { ask } from '#core/page/ask.ts';
import { rewriteInto } from '#core/page/form-lines.ts';
import { call, on, value } from '#core/page/handlers.ts';
import { escape, html, type Html } from '#core/page/html.ts';
import { button, empty, field, pill, row, sectionHead } from '#core/page/kit.ts';
import { holdsTags } from '#mail/mailbox/shared/signature.ts';
import { _sub } from '#mail/templates/shared/merge-variables.ts';
import { followupTemplates, type Followup } from '#mail/templates/shared/template.ts';
import { failed, mailFrame } from '../parts.ts';
import { draft, shelf, templateOf } from '../state.ts';
import { _zvArchBadge } from './actions.ts';

const samples = { FirstName: 'Alex', LastName: 'Smith', Company: 'Harbor Supply', CompanyName: 'Harbor Supply', JobTitle: 'VP Marketing' };

/** Where each template is used, in words, in the order in which the sequences reach them. */
function uses(): Map<string, string[]> {
  const found = new Map<string, string[]>();
  for (const { name, steps = [] } of shelf.sequences)
    for (const [at, { followupId, channel, stepNum }] of steps.entries())
      if (followupId && !channel) found.set(followupId, [...(found.get(followupId) ?? []), `${name}, step ${stepNum || at + 1}`]);
  return found;
}

function templateRow(template: Followup, usedIn: readonly string[] = []): Html {
  const { id, name, subject = '', mode, eventName } = template;
  return row({
    title: html`<span class="cut">${name || 'Untitled'}</span>${mode === 'ai' && pill('AI', 'muted')}${eventName && pill(eventName, 'muted')}${_zvArchBadge(template)}`,
    detail: [subject, ...usedIn].filter(Boolean).join(' · '),
    press: call('_zvSeqTplPick', id),
    more: { 'aria-current': id === shelf.picked && 'true', 'data-id': id, title: usedIn.join('\n') },
  });
}

function previewOf({ id, name, subject, body = '' }: Followup): Html {
  const written = holdsTags(body) ? body : escape(body).replaceAll('\n', '<br>');
  const values = { ...samples, signature: shelf.signature || 'Your signature' };
  return html`${sectionHead({ title: name || 'Untitled', actions: button({ label: 'Edit', icon: 'pencil', small: true, press: call('_zvSeqTplOpen', id) }) })}
    <p class="muted">${_sub(subject, samples, '', { into: 'subject' }) || '(no subject)'}</p>${mailFrame(_sub(written, values, '', { into: 'html' }))}`;
}

export function templatesPane(): Html {
  return html`<div id="seqTplPane" class="seq-split" hidden>
    <div><div class="tools seq-filters">${field({ label: 'Search the templates', bare: true, type: 'search', input: call('_zvSeqTplSearch', value), more: { placeholder: 'Search' } })}
      <span class="grow"></span>${button({ label: 'New template', icon: 'plus', press: call('newFollowupTemplate') })}</div><div id="seqTplList"></div></div>
    <div id="seqTplPreview"></div></div>`;
}

export function drawTemplates(): void {
  const [used, words] = [uses(), shelf.search.trim().toLowerCase()];
  const fits = ({ name, subject, description }: Followup): boolean => [name, subject, description].join('\n').toLowerCase().includes(words);
  const inUse = [...used.keys()].flatMap((id) => templateOf(id) ?? []).filter(fits);
  const others = shelf.templates.filter((template) => !used.has(template.id) && fits(template));
  const listed = [...inUse, ...others];
  const picked = listed.find(({ id }) => id === shelf.picked) ?? listed[0];
  shelf.picked = picked?.id ?? '';
  const group = (title: string, templates: readonly Followup[]): Html | false =>
    templates.length > 0 && html`${sectionHead({ title })}${templates.map((template) => templateRow(template, used.get(template.id)))}`;
  const none = words
    ? `No template matches “${shelf.search.trim()}”.`
    : html`<span>No templates yet. <b class="strong">+ New template</b> makes one.</span>`;
  rewriteInto(
    'seqTplList',
    picked ? html`${group('In your sequences', inUse)}${group('Not in a sequence', others)}` : empty({ text: none }),
  );
  rewriteInto('seqTplPreview', picked ? previewOf(picked) : html``);
}

export function _zvSeqTplPick(id: string): void {
  shelf.picked = id;
  drawTemplates();
  document.querySelector<HTMLElement>('#seqTplList [aria-current] button')?.focus();
}

export function _zvSeqTplSearch(words: string): void {
  shelf.search = words;
  drawTemplates();
}

/** The library's editor opens only what the library holds, and an archived template is not among that. */
export async function _zvSeqTplOpen(id: string): Promise<void> {
  draft.awaitsTemplate = null;
  const answer = await ask(followupTemplates, { includeArchived: '1' });
  if (!answer.ok) return failed('Template', answer.error);
  const template = answer.followups.find((one) => one.id === id);
  if (!template) return failed('Template', 'That template is gone. Pick another one for this step in the sequence editor.');
  const library = on._followupLibraryData;
  const at = library.findIndex((one) => one.id === id);
  library[at < 0 ? library.length : at] = template;
  on.editFollowupTemplate(id);
}
