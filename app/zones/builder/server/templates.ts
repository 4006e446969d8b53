import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { newId } from '#core/shared/records.ts';
import { deleteTemplate, listTemplates, saveTemplate, type TemplateContent } from '../shared/templates.ts';

const content: z.ZodType<TemplateContent> = z.looseObject({
  blocks: z.array(z.looseObject({ kind: z.string() })).optional(),
  goalLabel: z.string().optional(),
});

export const answerTemplates: Answered[] = [
  answer(listTemplates, {}, async (_, { store }) => {
    const all = await store.find('zone_template', {});
    const templates = all.map(({ id, name, content: held }) => ({ id, name, content: held }));
    return { ok: true, templates: templates.sort((a, b) => a.name.localeCompare(b.name)) };
  }),
  answer(
    saveTemplate,
    { name: z.string().trim().min(1).max(200, 'The name is too long: 200 characters at most.'), content },
    async ({ name, content: held }, { store }) => {
      const same = (await store.find('zone_template', {})).find((one) => one.name.toLowerCase() === name.toLowerCase());
      const id = same?.id ?? newId('Template');
      await store.put('zone_template', { id, name, content: held });
      return { ok: true, id };
    },
  ),
  answer(deleteTemplate, { id: z.string() }, async ({ id }, { store }) => {
    await store.remove('zone_template', id);
    return { ok: true };
  }),
];
