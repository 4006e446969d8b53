import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, iconButton } from '#core/page/kit/button.ts';
import { openMenu } from '#core/page/kit/menu.ts';
import { empty } from '#core/page/kit/waiting.ts';
import { hasSettings } from '#core/page/settings-cards.ts';
import { type CardContext, registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { _isAiNote } from '#book/notes/shared/ai-note.ts';
import type { Note } from '#book/notes/shared/note.ts';
import { noteList } from '#book/records/shared/record-routes.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import { trackingSummary, type TrackedType, type TrackingSummary } from '#outreach/tracking/shared/tracking.ts';
import type { SavedPrompt } from '../../shared/prompt-library.ts';
import { aiReady } from '../../shared/ready.ts';
import { entriesFor, factsOf, groupRuns, type PromptFacts } from '../../shared/analyses.ts';
import { _aiaFacts } from './facts.ts';
import { _aiaPaneHtml, listItem, timeOf } from './pane.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    airuns?: Note[];
    aiLibrary?: SavedPrompt[];
    aiFacts?: Required<PromptFacts>;
    aiTrk?: TrackingSummary | null;
    /** An AI is set up that can be asked. */
    aiIsReady?: boolean;
  }
}

const tracked: ReadonlySet<string> = new Set(['company', 'contact'] satisfies TrackedType[]);

async function runsOf(type: string, id: string): Promise<Note[] | undefined> {
  const answer = await ask(noteList, { about: id });
  if (!('records' in answer)) return undefined;
  return (answer.records as Note[])
    .filter((note) => note.entityType === type && note.entityId === id && _isAiNote(note))
    .toSorted((a, b) => timeOf(b).localeCompare(timeOf(a)));
}

async function load({ mode, type, id, record }: CardContext): Promise<Partial<CardContext>> {
  if (mode === 'room' || !type || !id) return { airuns: [], aiLibrary: [] };
  const [airuns, config, summary, aiFacts] = await Promise.all([
    runsOf(type, id),
    ask(readConfig, {}),
    tracked.has(type) ? ask(trackingSummary, { entityType: type as TrackedType, entityId: id }) : undefined,
    _aiaFacts(type, record ?? {}),
  ]);
  if (!airuns || 'error' in config) return {};
  const library = config.aiPersona?.promptLibrary;
  return {
    airuns,
    aiLibrary: Array.isArray(library) ? library : [],
    aiTrk: summary?.ok ? summary : null,
    aiFacts,
    aiIsReady: aiReady(config),
  };
}

function remember(context: CardContext): void {
  const { type, id, record, airuns = [], aiLibrary = [], aiFacts = factsOf(type, record) } = context;
  const runsByKey = groupRuns(airuns, aiLibrary);
  const prompts = entriesFor(type, aiLibrary, runsByKey);
  const chosen = on._aiaSelEnt === id ? prompts.findIndex(({ key }) => key === on._aiaSelKey) : -1;
  on._aiaData = { entityType: type, entityId: id, ...aiFacts, prompts, runsByKey, sel: Math.max(0, chosen) };
}

/** What the mails to this record came to, which says how warm it is. */
function trackingLine({ sends, opens, clicks }: TrackingSummary): Html | '' {
  return sends ? html`<p class="muted sm none">Of ${sends} tracked emails ${opens} opened, ${clicks} clicked</p>` : '';
}

/** Stands over everything else while there is nobody to ask. */
function notReady(): Html {
  const settings = hasSettings('ai') && button({ label: 'Open Settings', small: true, press: call('_zvChatSetUp') });
  return empty({ text: 'No AI is set up yet.', ...(settings && { action: settings }) });
}

export function _aiaMenu(button: Element): void {
  openMenu(button, [{ label: 'Analyze the competitors', icon: 'target', run: () => on._aiaRunCompetitor() }], 'More analyses');
}

registerSection({
  type: 'ai_analysis',
  label: 'AI Analysis',
  desc: 'What the AI found out about the record, one analysis at a time',
  category: 'ai',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 12, h: 3 },
  tables: ['note'],
  loadEntity: load,
  headerActions: ({ mode }) =>
    mode === 'room'
      ? ''
      : html`${button({ label: 'Run all', icon: 'sparkle', small: true, press: call('_aiaRunAll', element) })}
          ${iconButton({ label: 'More analyses', icon: 'more', small: true, press: call('_aiaMenu', element) })}`,
  renderEntity(context) {
    if (!context.airuns) return unread('The analyses', 'ai_analysis');
    remember(context);
    const { prompts = [], sel = 0 } = on._aiaData ?? {};
    return html`${!context.aiIsReady && notReady()}<div class="aia">
      <div><nav id="aiaList" aria-label="Analyses">${prompts.map(listItem)}</nav>${context.aiTrk && trackingLine(context.aiTrk)}</div>
      <div id="aiaPane">${_aiaPaneHtml(sel)}</div>
    </div>`;
  },
});
