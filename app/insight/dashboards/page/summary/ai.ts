import { ask, noServer } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, tryAgain } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import type { SavedPrompt } from '#ai/models/shared/prompt-library.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import { summarizeRecords } from '../../shared/query.ts';
import type { CardInstruction, SummaryCard } from '../../shared/summary-page.ts';
import { _spAgo } from './numbers.ts';
import { _spActivePage, _spSavePage, _spState } from './state.ts';

function plan({ source, promptName, prompt }: CardInstruction): string {
  if (source === 'saved') return promptName ? `Saved prompt: ${promptName}` : 'No saved prompt selected — edit the card.';
  return prompt || 'No instruction set — edit the card to add one.';
}

/** Shows the summary that the card keeps, else what it will do. */
export function _spRenderAi({ id, ai = {} }: SummaryCard, body: HTMLElement): void {
  const { lastResult, lastAt, lastCount } = ai;
  const again = (label: string): Html => button({ label, icon: 'sparkle', small: true, press: call('_spAiGenerate', id) });
  const age = [lastAt && `Generated ${_spAgo(lastAt)}`, lastCount !== undefined && counted(lastCount, 'record')]
    .filter(Boolean)
    .join(' · ');
  body.innerHTML = lastResult
    ? html`<p class="sp-summary">${lastResult}</p><div class="sp-foot"><span class="muted">${age}</span>${again('Regenerate')}</div>`.text
    : html`<p class="sp-summary muted">${plan(ai)}</p><div class="sp-foot">${again('Generate summary')}</div>`.text;
}

async function library(): Promise<SavedPrompt[]> {
  const config = await ask(readConfig, {});
  return ('error' in config ? undefined : config.aiPersona?.promptLibrary) ?? [];
}

async function instructionOf({ source, prompt, promptName }: CardInstruction): Promise<{ prompt: string } | { problem: string }> {
  if (source !== 'saved') return prompt ? { prompt } : { problem: 'Edit the card to add an instruction.' };
  if (!promptName) return { problem: 'Edit the card to pick a saved prompt.' };
  const wanted = promptName.toLowerCase();
  const saved = (await library()).find(({ name }) => name?.toLowerCase() === wanted)?.prompt;
  return saved ? { prompt: saved } : { problem: `Saved prompt "${promptName}" not found.` };
}

/** Has an AI write a card's summary anew. One that fails leaves the summary that the card keeps. */
export async function _spAiGenerate(cardId: string): Promise<void> {
  const page = _spActivePage();
  const card = page?.cards.find(({ id }) => id === cardId);
  if (!card) return;
  const bodyNow = (): HTMLElement | null => document.querySelector(`#spcard_${CSS.escape(cardId)} .sp-card-body`);
  const say = (text: string, alert = true): void => {
    const body = bodyNow();
    if (body) body.innerHTML = html`<p class="sp-summary" role="${alert ? 'alert' : 'status'}">${text}</p>`.text;
  };
  const { type = '', filters = [], match = 'all', sort = null, limit = 50 } = card.query ?? {};
  if (!type) return say('Edit the card to set a record type first.');
  const instruction = await instructionOf(card.ai ?? {});
  if ('problem' in instruction) return say(instruction.problem);
  say('Generating summary…', false);
  const answer = await ask(summarizeRecords, { type, filters, match, sort, limit, ...instruction });
  if (!answer.ok) {
    const why = [answer.error || 'AI error', (answer as { hint?: string }).hint].filter(Boolean).join(' ');
    say(answer.error === noServer ? 'Generation failed.' : why);
    const again = html`<div class="sp-foot">${tryAgain(call('_spAiGenerate', cardId))}</div>`;
    return bodyNow()?.insertAdjacentHTML('beforeend', again.text);
  }
  // The page may have been read anew, and the card edited, while the AI wrote.
  const pageNow = _spState.pages.find(({ id }) => id === page?.id);
  const cardNow = pageNow?.cards.find(({ id }) => id === cardId);
  if (!cardNow) return;
  cardNow.ai = { ...cardNow.ai, lastResult: answer.summary, lastAt: new Date().toISOString(), lastCount: answer.count };
  await _spSavePage(pageNow);
  const body = bodyNow();
  if (body) _spRenderAi(cardNow, body);
}

const find = <Type extends HTMLElement>(id: string): Type | null => document.getElementById(id) as Type | null;

/** Shows the instruction's box or the choice of a saved prompt. */
export function _spAiSourceChange(): void {
  const isSaved = find<HTMLSelectElement>('spcAiSource')?.value === 'saved';
  for (const [id, shows] of [
    ['spcPrompt', !isSaved],
    ['spcPromptName', isSaved],
  ] as const) {
    const line = find(id)?.closest<HTMLElement>('.field');
    if (line) line.hidden = !shows;
  }
  const hint = find('spcAiSavedHint');
  if (hint) hint.hidden = !isSaved;
  if (isSaved) void _spPopulatePromptLib();
}

export async function _spPopulatePromptLib(selected?: string): Promise<void> {
  const list = find<HTMLSelectElement>('spcPromptName');
  if (!list) return;
  const chosen = selected ?? (list.dataset['sel'] || list.value);
  const named = (await library()).filter(({ name }) => name);
  const option = (value: string, label: string): HTMLOptionElement => new Option(label, value, false, value === chosen);
  const none = named.length ? 'Pick a saved prompt…' : 'No saved prompts — add some in Settings';
  list.replaceChildren(option('', none), ...named.map(({ name }) => option(name, name)));
}
