import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { newId } from '#core/shared/records.ts';
import { companies } from '#book/companies/server/door.ts';
import { anyRecords } from '#book/records/server/door.ts';
import { addressIndex } from '#book/search/server/door.ts';
import { _ingestTokenOk } from '#frame/security/server/door.ts';
import { deleteComponent, importReport, ingestComponent, listComponents, saveComponent, whyUnseen } from '../../shared/component.ts';
import { components } from '../door.ts';
import { briefSource } from './components.ts';

const text = z
  .union([z.string(), z.number(), z.boolean()])
  .nullish()
  .transform((value) => String(value ?? ''));
const given = z.string().optional();
/** Tools write `null` for what they don't have. */
const maybe = z
  .string()
  .nullish()
  .transform((value) => value ?? '');
/** Tools also write `"87"` and `"87%"`. */
const score = z
  .union([z.number(), z.string().transform((written) => (/^\s*\d/.test(written) ? Number.parseFloat(written) : null))])
  .nullish();
const metrics = z.array(z.object({ label: text, value: text, score, var: maybe }));
const groups = z.array(z.object({ label: text, metrics }));
const data = {
  groups: groups.optional(),
  text: given,
  columns: z.array(text).optional(),
  rows: z.array(z.array(text)).optional(),
  items: z.array(z.object({ title: text, subtitle: text, image: text, url: text, meta: z.array(text).default([]) })).optional(),
};
const described = { kind: given, title: given, provider: given, scope: given, raw: z.unknown().optional() };
const report = z.object({
  sections: z.array(z.object({ title: maybe, name: maybe, groups: groups.nullish(), metrics: metrics.nullish() })),
});
const gone = 'That record is not on file.';

/** Whatever is no person is held as an account: a deal, a lead or a project may have data too. */
const ownerType = (entityType: string | undefined): 'company' | 'contact' => (entityType === 'contact' ? entityType : 'company');

function isOnFile(app: App, entityType: string | undefined, id: string): boolean {
  return app.store.get(ownerType(entityType), id) !== null || (entityType !== 'contact' && app.use(anyRecords).find([id]).has(id));
}

async function recordNamed(app: App, ref: string): Promise<{ entityType: string; entityId: string } | undefined> {
  const byId = (['company', 'contact'] as const).find((type) => app.store.get(type, ref));
  if (byId) return { entityType: byId, entityId: ref };
  if (ref.includes('@')) {
    const person = (await app.use(addressIndex)()).withAddress(ref).find(({ type }) => type === 'contact');
    return person && { entityType: 'contact', entityId: person.id };
  }
  const index = await app.use(companies).index();
  const entityId = index.at(ref) ?? index.onlyNamed(ref);
  return entityId ? { entityType: 'company', entityId } : undefined;
}

/** A rich-text file writes the JSON's own braces and backslashes with a backslash before them. */
function plainText(file: string): string {
  if (!file.trimStart().startsWith('{\\rtf')) return file;
  return file
    .slice(Math.max(0, file.indexOf('\\{')))
    .replace(
      /\\([\\{}])|\\'([0-9a-f]{2})|\\u(-?\d+) ?\??|\\[a-z]+-?\d* ?|\\?\r?\n|[{}]/gi,
      (_, mark?: string, byte?: string, code?: string) =>
        byte ? new TextDecoder('windows-1252').decode(Buffer.from(byte, 'hex')) : code ? String.fromCharCode(Number(code)) : (mark ?? ''),
    );
}

function reportIn(file: string): z.infer<typeof report> | undefined {
  const plain = plainText(file);
  try {
    return report.parse(JSON.parse(plain.slice(plain.indexOf('{'), plain.lastIndexOf('}') + 1)));
  } catch {
    return undefined;
  }
}

export const answerComponents: Answered[] = [
  answer(saveComponent, { id: given, entityType: given, entityId: z.string(), ...described, ...data }, async (sent, app) => {
    const { groups: scores, text: words, columns, rows, items, ...component } = sent;
    if (!isOnFile(app, sent.entityType, sent.entityId)) return refuse(404, gone);
    const shapes = { scorecard: { groups: scores }, summary: { text: words }, table: { columns, rows }, listing: { items } };
    const content = Object.entries(shapes).find(([kind]) => kind === sent.kind?.toLowerCase())?.[1];
    const fault = content && whyUnseen(content);
    if (fault) return refuse(400, fault);
    const stored = app.store.get('component', sent.id ?? '');
    // The brief is mirrored at every look at the record; one that was edited is the user's own from then on.
    const sourceKey = stored && stored.sourceKey !== briefSource ? stored.sourceKey : newId('manual');
    const summary = component.kind === 'summary' ? '' : stored?.summary;
    const owner = { entityType: ownerType(sent.entityType), provider: sent.provider || 'Manual' };
    const { id } = await app.use(components).upsertComponent({ ...component, ...owner, summary, sourceKey, data: content });
    return { ok: true, id };
  }),
  answer(listComponents, { entityType: given, entityId: z.string() }, async ({ entityType, entityId }, { store }) => {
    const found = await store.find('component', { entityId, entityType: ownerType(entityType) });
    return { ok: true, components: found.toSorted((a, b) => b.generatedAt.localeCompare(a.generatedAt)) };
  }),
  answer(deleteComponent, { id: z.string() }, async ({ id }, app) =>
    (await app.use(components).deleteComponent(id)) ? { ok: true } : refuse(409, 'It could not be deleted.'),
  ),
  answer(
    ingestComponent,
    {
      entityRef: z.string().trim(),
      ...described,
      display: given,
      sourceKey: given,
      summary: given,
      mode: given,
      generatedAt: given,
      ttl: z.number().optional(),
      refresh: z.looseObject({}).nullish(),
      data: z.object(data).optional(),
    },
    async ({ entityRef, ...component }, app) => {
      const record = await recordNamed(app, entityRef);
      if (!record) return refuse(404, `No company or contact on file goes by “${entityRef}”.`);
      return { ok: true, id: (await app.use(components).upsertComponent({ ...component, ...record })).id };
    },
    { admits: ({ req }, app) => app.use(_ingestTokenOk)(req) },
  ),
  answer(
    importReport,
    { entityType: given, entityId: z.string(), text: z.string() },
    async ({ entityType: type, entityId, text: file }, app) => {
      if (!isOnFile(app, type, entityId)) return refuse(404, gone);
      const found = reportIn(file);
      if (!found) return refuse(400, 'This file holds no report: it needs “sections”, each with “metrics” or “groups”.');
      const entityType = ownerType(type);
      const sections = found.sections.flatMap((section, place) => {
        const title = section.title || section.name || `Section ${place + 1}`;
        const scores = section.groups ?? (section.metrics && [{ label: title, metrics: section.metrics }]);
        return scores?.length ? { title, sourceKey: title, raw: section, data: { groups: scores } } : [];
      });
      const kept = app.use(components);
      for (const section of sections)
        await kept.upsertComponent({ ...section, entityType, entityId, provider: 'Imported report', kind: 'scorecard' });
      return { ok: true, components: await kept._roomEntityComponents(entityType, entityId), created: sections.map(({ title }) => title) };
    },
  ),
];
