import { z } from 'zod';
import { assistant, providers } from '#ai/models/server/door.ts';
import { answerObject } from '#ai/models/shared/answer-object.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import type { Refused } from '#core/shared/route.ts';
import { _transcriptForModel } from '#day/meetings/shared/transcript-readers.ts';
import { _flatItem, itemTexts, leavesPriceOut } from '../shared/evaluation.ts';
import { textOf, type Note } from '../shared/note.ts';
import { evaluateMeeting } from '../shared/note-routes.ts';
import { gone } from './edit-note.ts';

const task = `Below is a seller's note or transcript of a meeting with a customer. Say what came out of it, for the seller alone.
Answer with one JSON object and nothing else:
{"evaluation": "two to four plain sentences, the most important first",
 "highlights": ["what was said that matters for the sale"],
 "objections": ["what they doubt or object to"],
 "nextSteps": ["what we owe them"],
 "customerActions": ["what they said they would do"],
 "openPricing": "what is open on pricing, quoting or the numbers needed to quote; empty when nothing was said"}
Use only what the text says. Each item is one short sentence.`;

interface Reading {
  evaluation: string;
  lists: [highlights: string[], nextSteps: string[], customerActions: string[], objections: string[]];
  openPricing: string;
}

async function read(app: App, part: string): Promise<Reading | Refused> {
  const said = await app.use(assistant).answer({ task: 'analyze', kind: 'json', text: `${task}\n\n${part}`, history: [], context: '' });
  if (!said.ok) return said;
  const found = answerObject(said.text);
  const evaluation = _flatItem(found?.['evaluation']);
  if (!found || !evaluation) return { ok: false, error: 'The AI’s answer could not be read. Try again.' };
  const lists = ['highlights', 'nextSteps', 'customerActions', 'objections'].map((key) => itemTexts(found[key])) as Reading['lists'];
  return { evaluation, lists, openPricing: _flatItem(found['openPricing']) };
}

function merge(readings: Reading[], length: number): Partial<Note> {
  const list = (at: 0 | 1 | 2 | 3): string[] => [...new Set(readings.flatMap(({ lists }) => lists[at]))];
  const prices = [...new Set(readings.map(({ openPricing }) => openPricing))].filter(Boolean);
  // One part of a long call leaves out what another talks about.
  const open = prices.filter((said) => !leavesPriceOut(said));
  const passes = readings.length === 1 ? '' : ` in ${readings.length} passes`;
  return {
    aiEvaluation: readings.map(({ evaluation }) => evaluation).join('\n\n'),
    aiHighlights: [...new Set([...list(0), ...list(3)])],
    aiObjections: list(3),
    aiNextSteps: list(1),
    aiCustomerActions: list(2),
    aiOpenPricing: (open.length ? open : prices).join(' '),
    aiRead: `All ${length.toLocaleString('en')} characters were read${passes}.`,
  };
}

export const answerEvaluate: Answered = answer(evaluateMeeting, { noteId: z.string() }, async ({ noteId }, app) => {
  const note = app.store.get('note', noteId);
  if (!note) return refuse(404, gone);
  const text = textOf(note);
  if (!text.trim()) return refuse(400, 'This note has no text to evaluate.');
  const readings: Reading[] = [];
  const { text: words, speakers } = _transcriptForModel(text);
  for await (const part of app.use(providers).inPasses(words, { task: 'analyze' })) {
    const reading = await read(app, part);
    if ('error' in reading) return reading;
    readings.push(reading);
  }
  const found = { ...merge(readings, text.length), ...(speakers.length && { speakers }) };
  const saved = await app.store.patch('note', noteId, found, { actor: 'system' });
  return saved ? { ok: true } : refuse(404, gone);
});
