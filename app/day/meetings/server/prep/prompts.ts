/** The prompts that get the user ready for a meeting, and what comes of them. */
import type { App } from '#core/server/app.ts';
import { askSelf } from '#core/server/own-route.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { tableName } from '#core/shared/records.ts';
import { _aiaResolvePrompt, factsOf } from '#ai/models/shared/analyses.ts';
import { runPrompt } from '#ai/models/shared/run-prompt.ts';
import { instantOf } from '#book/records/shared/calendar-day.ts';
import type { MeetingCandidate, PrepSection, PrepSettings, RecordRef } from '../../shared/prep.ts';
import { partnersFor } from './candidates.ts';
import { meetingBlock } from './matching.ts';

const DEFAULTS: PrepSettings = { auto: true, hours: 30, perSweep: 3, perDay: 12 };
const BUILTIN = {
  name: 'Meeting prep',
  webSearch: false,
  builtin: true,
  prompt: `Prepare me for the meeting below with this customer. Use what is on file and say nothing that it doesn't support.
Write under these headings, in short lines:
Goal: what I should get out of this meeting.
Where we stand: the deal, what was promised and what is open.
People: who is there, and what matters to each.
Value: what of ours fits them, and why.
Questions: five that move the deal.
Objections: what they may say, and my answer after a dash.
Next steps: what to agree on before the meeting ends.`,
};

export interface Prompt {
  name: string;
  prompt: string;
  webSearch: boolean;
  builtin?: boolean;
}

export function prepSettings({ loadConfig }: Pick<App, 'loadConfig'>): PrepSettings {
  const given = loadConfig().meetingPrep ?? {};
  const { hours, perSweep, perDay } = DEFAULTS;
  return { ...DEFAULTS, ...given, hours: given.hours || hours, perSweep: given.perSweep || perSweep, perDay: given.perDay || perDay };
}

export interface Prompts {
  /** Those to run. */
  chosen: Prompt[];
  /** The user's own. */
  library: { name: string; webSearch: boolean }[];
}

/** Chooses the prompts of these names, else of the settings; where none is left, the user's own for meetings or the one that is built in. */
export function promptsFor(app: Pick<App, 'loadConfig'>, names: readonly string[] = prepSettings(app).prompts ?? []): Prompts {
  const library = (app.loadConfig().aiPersona?.promptLibrary ?? [])
    .filter(({ name, prompt }) => name && prompt)
    .map(({ name, prompt, webSearch }): Prompt => ({ name, prompt, webSearch: webSearch === true }));
  const named = (name: string): Prompt | undefined => [...library, BUILTIN].find((one) => one.name.toLowerCase() === name.toLowerCase());
  const chosen = names.flatMap((name) => named(name) ?? []);
  const usual = library.find(({ name }) => /meeting\s*prep/i.test(name)) ?? BUILTIN;
  return { chosen: chosen.length ? chosen : [usual], library: library.map(({ name, webSearch }) => ({ name, webSearch })) };
}

/** "Jul 9"; empty without a start. */
function dayOf(startsAt: string): string {
  const start = new Date(instantOf(startsAt));
  return Number.isNaN(start.getTime()) ? '' : new Intl.DateTimeFormat('en-US', { month: 'short', day: 'numeric' }).format(start);
}

/** Whether a failure is the provider's, so that no other prompt will fare better. */
export const isOfProvider = (reason: string): boolean => /provider|api key|credit|quota|not configured/i.test(reason);

/** Runs the prompts on the record that a meeting is with, one after another; `saveAsNote` keeps each answer there. */
export async function runPrompts(
  app: App,
  meeting: MeetingCandidate,
  rec: RecordRef,
  prompts: readonly Prompt[],
  saveAsNote: boolean,
): Promise<PrepSection[]> {
  const { subject = '', startsAt = '', external } = meeting;
  const account = rec.type === 'company' ? rec.id : rec.companyId;
  const block = meetingBlock({ ...meeting, partners: await partnersFor(app, account) }, app.now());
  const onFile = { ...(account && app.store.get('company', account)), ...app.store.get(tableName(rec.type), rec.id) };
  const facts = factsOf(rec.type, onFile);
  const isPerson = rec.type === 'contact' || rec.type === 'lead';
  const contact = (isPerson && facts.contact) || external[0]?.name || facts.contact;
  const day = dayOf(startsAt);
  const about = `${subject.slice(0, 80)}${day && ` · ${day}`}`;
  const sections: PrepSection[] = [];
  for (const { name, prompt, webSearch } of prompts) {
    try {
      const answer = await askSelf(app, runPrompt, {
        entityType: rec.type,
        entityId: rec.id,
        promptName: name,
        userPrompt: _aiaResolvePrompt(prompt, { ...facts, contact }) + block,
        webSearch,
        saveAsNote,
        noteLabel: `${name} — ${about}`,
      });
      sections.push({ name, text: answer.text, webSearch: answer.webSearchUsed });
    } catch (error) {
      const reason = reasonOf(error);
      sections.push({ name, text: '', error: reason });
      if (isOfProvider(reason)) break;
    }
  }
  return sections;
}
