/** The library of templates, the saved one-off mails, and the preview of either. */
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { newId } from '#core/shared/records.ts';
import { onlyGiven } from '#core/shared/only-filled.ts';
import type { Block } from '../shared/blocks.ts';
import { _sub } from '../shared/merge-variables.ts';
import {
  deleteFollowup,
  deleteOneoff,
  followupTemplates,
  oneoffTemplates,
  renderPreview,
  saveFollowup,
  saveOneoff,
} from '../shared/template.ts';
import { personAt, valuesFor } from './merge.ts';

const text = z.string().optional();
const byName = (a: { name?: string | undefined }, b: { name?: string | undefined }): number =>
  (a.name ?? '').localeCompare(b.name ?? '', undefined, { numeric: true });

/** The stored template with the fields that were sent, or the sentence that refuses them. */
function merged<Stored extends { id: string; name?: string | undefined }>(stored: Stored | null, sent: object): Stored | string {
  if (!stored) return 'That template was deleted meanwhile.';
  const template: Stored = { ...stored, ...onlyGiven(sent) };
  const name = template.name?.trim();
  return name ? { ...template, name } : 'Name required';
}

async function releaseSteps({ store }: App, id: string): Promise<void> {
  const names = (step: object): boolean => 'followupId' in step && step.followupId === id;
  const using = store.getAll('sequence').filter(({ steps }) => steps?.some(names));
  await Promise.all(
    using.map((sequence) =>
      store.patch('sequence', sequence.id, {
        steps: sequence.steps?.map((step) => (names(step) ? { ...step, followupId: '' } : step)) ?? [],
      }),
    ),
  );
}

const followupFields = {
  id: text,
  name: text,
  description: text,
  subject: text,
  body: text,
  mode: z.enum(['template', 'ai']).optional(),
  shared: z.boolean().optional(),
  blocks: z
    .array(z.looseObject({ id: z.string(), t: z.string() }).transform((block) => block as Block))
    .nullable()
    .optional(),
  eventId: text,
  eventName: text,
};

export const libraryRoutes: Answered[] = [
  answer(followupTemplates, { includeArchived: text }, async ({ includeArchived }, { store }) => ({
    ok: true,
    followups: (await store.find('followup')).filter(({ archived }) => includeArchived === '1' || !archived).toSorted(byName),
  })),
  answer(saveFollowup, followupFields, async ({ id, ...sent }, { store }) => {
    const stored = id ? store.get('followup', id) : { id: newId('Fu-'), mode: 'template' as const };
    const template = merged(stored, { ...sent, ...(sent.eventId === '' && { eventName: '' }) });
    if (typeof template === 'string') return refuse(stored ? 400 : 404, template);
    // A second copy of the body must not outlive the edit.
    const copy = 'htmlBody' in template && sent.body !== undefined && { htmlBody: sent.body };
    return { ok: true, followup: await store.put('followup', { ...template, ...copy }) };
  }),
  answer(deleteFollowup, { id: z.string() }, async ({ id }, app) => {
    await Promise.all([app.store.remove('followup', id), releaseSteps(app, id)]);
    return { ok: true };
  }),

  answer(oneoffTemplates, {}, async (_, { store }) => ({ ok: true, templates: (await store.find('oneoff_template')).toSorted(byName) })),
  answer(
    saveOneoff,
    { id: text, name: text, description: text, subject: text, htmlBody: text, plainBody: text },
    async ({ id, ...sent }, { store }) => {
      const stored = id ? store.get('oneoff_template', id) : { id: newId('Tpl-') };
      const template = merged(stored, sent);
      return typeof template === 'string'
        ? refuse(stored ? 400 : 404, template)
        : { ok: true, template: await store.put('oneoff_template', template) };
    },
  ),
  answer(deleteOneoff, { id: z.string() }, async ({ id }, { store }) => {
    await store.remove('oneoff_template', id);
    return { ok: true };
  }),

  answer(
    renderPreview,
    {
      body: z.string(),
      subject: text,
      contactId: text,
      contactEmail: text,
      companyId: text,
      fallbackVars: z.record(z.string(), z.string()).optional(),
      lighthouseType: text,
      lighthouseId: text,
    },
    async ({ body, subject = '', fallbackVars = {}, lighthouseType: type, lighthouseId: id, ...who }, app) => {
      const contact = await personAt(app, who.contactId, who.contactEmail);
      const companyId = who.companyId || contact?.companyId || '';
      const { vars, table, markup } = await valuesFor(app, {
        contact,
        companyId,
        audited: type && id ? { type, id } : undefined,
        text: subject + body,
      });
      const all = { ...fallbackVars, ...Object.fromEntries(Object.entries(vars).filter(([, value]) => value !== '')) };
      // Without a signature the send leaves nothing in its place.
      const shown = vars['signature'] ? body : body.replace(/\{\{\s*signature\s*\}\}/gi, '');
      return {
        ok: true,
        rendered: _sub(shown, all, table, { into: 'html', markup }),
        subject: _sub(subject, all, '', { into: 'subject', markup }),
      };
    },
  ),
];
