import { ask, noServer } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import { showToast } from '#core/page/toast.ts';
import { _aiaResolvePrompt } from '#ai/models/shared/analyses.ts';
import { withoutMarks } from '#ai/models/shared/own-words.ts';
import type { SavedPrompt } from '#ai/models/shared/prompt-library.ts';
import { runPrompt } from '#ai/models/shared/run-prompt.ts';
import type { LayoutEntry } from '#book/record-page/shared/layout.ts';
import { labelOf } from '#book/records/shared/columns.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import { blocksOf, latestRun, type Block } from '../../shared/custom-card.ts';
import { openRecord } from './registry.ts';
import { storeValue } from './save.ts';
import type { Place } from './structured.ts';

export function _ccFindBlock(layout: readonly LayoutEntry[], cardId: string, blockId: string): Block | null {
  const blocks = layout.filter(({ type }) => type === cardId).flatMap(blocksOf);
  return blocks.find((block) => block?.id === blockId) ?? null;
}

const hasPrompt = ({ promptName, prompt }: Block): boolean => Boolean(promptName || prompt?.trim());
/** The name under which the runs of a field are kept; one with an instruction of its own shares them with nobody, and keeps them under another label. */
export const _ccAiRunKey = ({ promptName, id, key }: Block): string => promptName || `${key ? labelOf(key) : 'AI field'} (${id})`;

export function _ccAiFieldControl(block: Block, raw: unknown, ...rest: [...Place, boolean]): Html {
  const [cardId, blockId, type, id, key] = rest;
  const text = raw === undefined || raw === null ? '' : String(raw as string);
  const shown = text ? html`<p class="cc-text">${text}</p>` : html`<p class="muted"><i>Not generated yet.</i></p>`;
  if (!hasPrompt(block)) return html`${shown}<p class="muted">No prompt set — edit this field to add one.</p>`;
  const verb = block.promptName ? `${text ? 'Re-run' : 'Run'} ${block.promptName}` : text ? 'Regenerate' : 'Generate';
  const run = button({
    label: verb,
    icon: text ? 'refresh' : 'sparkle',
    small: true,
    press: call('_ccAiRunField', element, cardId, blockId, type, id, key),
  });
  const pull = button({
    label: 'Pull latest',
    icon: 'download',
    small: true,
    press: call('_ccAiPullLatestField', element, cardId, blockId, type, id, key),
  });
  return html`${shown}<div class="acts">${run}${pull}</div>`;
}

async function library(): Promise<SavedPrompt[]> {
  const config = await ask(readConfig, {});
  return ('error' in config ? undefined : config.aiPersona?.promptLibrary) ?? [];
}

interface Resolved {
  text: string;
  webSearch: boolean;
  err: string;
}

export async function _ccAiResolvePrompt(block: Block | null): Promise<Resolved> {
  const none: Resolved = { text: '', webSearch: false, err: 'No prompt set on this field' };
  if (!block?.promptName) return block?.prompt?.trim() ? { ...none, text: block.prompt.trim(), err: '' } : none;
  const wanted = block.promptName.toLowerCase();
  const saved = (await library()).find(({ name }) => name?.toLowerCase() === wanted);
  if (!saved) return { ...none, err: `Saved prompt "${block.promptName}" not found` };
  return { text: saved.prompt ?? '', webSearch: saved.webSearch === true, err: '' };
}

/** The answer belongs to the record for which it was asked, whichever is open by now. The field shows it as it stands, as lists and exports do. */
async function take([cardId, , type, id, key]: Place, text: string): Promise<void> {
  const isSaved = await storeValue(type, id, key, withoutMarks(text));
  if (isSaved && openRecord(type, id)) await on._zvCardRefresh([cardId]);
}

const tell = (kind: 'error' | 'warning' | 'info', title: string): void => void showToast({ kind, title });

export async function _ccAiRunField(control: HTMLButtonElement, ...place: Place): Promise<void> {
  const [cardId, blockId, entityType, entityId] = place;
  if (!on._entityDetailState) return;
  // From the first press on, so that a double click pays for one run.
  const done = atWork(control, 'Running...');
  const facts = await on._aiaFacts(entityType, openRecord(entityType, entityId)?.record ?? {});
  const block = _ccFindBlock(await on.loadEntityLayout(entityType), cardId, blockId);
  const { text: prompt, webSearch, err } = await _ccAiResolvePrompt(block);
  if (!block || !prompt) {
    done();
    return tell('warning', err || 'No prompt set');
  }
  const userPrompt = _aiaResolvePrompt(prompt, facts);
  const name = _ccAiRunKey(block);
  const run = { promptName: name, noteLabel: name, saveAsNote: true, latestOnly: !block.promptName };
  const answer = await ask(runPrompt, { entityType, entityId, userPrompt, webSearch, ...run });
  done();
  if (!answer.ok) return tell('error', answer.error === noServer ? 'Run error' : answer.error || 'Run failed');
  await take(place, answer.text ?? '');
}

/** Puts the newest answer that the record keeps for this prompt into the field, without asking an AI. */
export async function _ccAiPullLatestField(control: HTMLButtonElement, ...place: Place): Promise<void> {
  const [cardId, blockId, type, id] = place;
  if (!on._entityDetailState) return;
  const block = _ccFindBlock(await on.loadEntityLayout(type), cardId, blockId);
  if (!block || !hasPrompt(block)) return tell('warning', 'No prompt set on this field');
  const done = atWork(control, 'Pulling...');
  const prompt = _ccAiRunKey(block);
  const answer = await ask(latestRun, { type, id, prompt });
  done();
  if (!answer.ok) return tell('error', answer.error === noServer ? 'Pull error' : 'Lookup failed');
  if (!answer.run) return tell('info', `No runs yet for "${prompt}" - use Run`);
  await take(place, answer.run.text ?? '');
}

const find = <Type extends HTMLElement>(id: string): Type | null => document.getElementById(id) as Type | null;

export function _ccAiSourceChange(): void {
  const isSaved = find<HTMLSelectElement>('ccbAiSource')?.value === 'saved';
  for (const [id, shows] of [
    ['ccbPrompt', !isSaved],
    ['ccbPromptName', isSaved],
  ] as const) {
    const line = find(id)?.closest<HTMLElement>('.field');
    if (line) line.hidden = !shows;
  }
  const hint = find('ccbAiSavedHint');
  if (hint) hint.hidden = !isSaved;
  if (isSaved) void _ccPopulatePromptLib();
}

export async function _ccPopulatePromptLib(selected?: string): Promise<void> {
  const list = find<HTMLSelectElement>('ccbPromptName');
  if (!list) return;
  const chosen = selected ?? (list.dataset['sel'] || list.value);
  const named = (await library()).filter(({ name }) => name);
  const none = named.length ? 'Pick a saved prompt…' : 'No saved prompts — add some in Settings';
  list.replaceChildren(new Option(none, ''), ...named.map(({ name }) => new Option(name, name, false, name === chosen)));
}
