import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { customTypes } from '#book/records/server/door.ts';
import { _ceSlug } from '#book/records/shared/slug.ts';
import { capabilities, fields } from '#book/records/shared/type-definition.ts';
import { answerObject } from '../shared/answer-object.ts';
import { draftType, type TypeDraft } from '../shared/draft-type.ts';
import { assistant } from './door.ts';

const task = `A person who sells for a living wants to keep a new kind of record in their CRM. Propose its definition from their sentence.
Answer with one JSON object and nothing else:
{"type": "key in small letters and underscores", "label": "plural name", "labelSingular": "singular name",
 "icon": "one plain English word for a line icon, such as truck, home, wrench or calendar", "description": "one short sentence",
 "fields": ["camelCase keys in the order a person fills them in, name first, at most 14"],
 "capabilities": ["those of ${capabilities.join(', ')} that its records need"],
 "relatedCards": [{"label": "title of a card that lists linked records", "targetType": "contact, company, opportunity or a type below"}]}`;

const words = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');
const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

function draftIn(text: string, targets: ReadonlySet<string>): TypeDraft | null {
  const found = answerObject(text);
  const label = words(found?.['label']) || words(found?.['type']);
  if (!found || !label) return null;
  const cards = list(found['relatedCards']).map((card) => card as { label?: unknown; targetType?: unknown } | null);
  return {
    type: _ceSlug(words(found['type']) || label),
    label,
    labelSingular: words(found['labelSingular']) || label,
    icon: words(found['icon']),
    description: words(found['description']),
    fields: fields(found['fields']),
    capabilities: capabilities.filter((word) => list(found['capabilities']).includes(word)),
    relatedCards: cards
      .map((card) => ({ label: words(card?.label), targetType: words(card?.targetType) }))
      .filter(({ targetType }) => targets.has(targetType)),
  };
}

export const answerDraftType: Answered = answer(
  draftType,
  { description: z.string().trim().min(1).max(4000) },
  async ({ description }, app) => {
    const own = [...app.use(customTypes).all().keys()];
    const text = `${task}\nTheir own types: ${own.join(', ') || 'none'}\n\nTheir sentence: ${description}`;
    const said = await app.use(assistant).answer({ task: 'draft', kind: 'json', text, history: [], context: '' });
    if (!said.ok) return { ok: false, error: said.error };
    const def = draftIn(said.text, new Set(['contact', 'company', 'opportunity', ...own]));
    return def ? { ok: true, def } : { ok: false, error: 'The AI’s answer could not be read. Try again.' };
  },
);
