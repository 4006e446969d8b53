import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { documentFiling, textExtraction } from '#book/documents/server/door.ts';
import { fileInspection, inspectionsFor, type InspectedHome, type InspectionUpload } from '../../shared/inspection.ts';
import { _bzInspectionsRefresh, _inspFile, _inspFor, _inspHomeFor } from './filing.ts';
import { _inspAiSummary, _inspSummary, dayOfReport, homeInReport, readReport } from './report.ts';

/** Of several homes, the one whose address stands in the report: what was found in one home is never shown as another's. */
async function homeNamed(app: App, homes: readonly InspectedHome[], report: Buffer): Promise<string> {
  if (homes.length < 2) return homes[0]?.id ?? '';
  const folder = await mkdtemp(join(tmpdir(), 'zovira-inspection-'));
  try {
    const path = join(folder, 'report.pdf');
    await writeFile(path, report);
    const { text } = await app.use(textExtraction)._extractAny(path, 'application/pdf', 'report.pdf');
    return homeInReport(text, homes)?.id ?? '';
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** Keeps the report on the home as a document, reads it, and files what it found. */
async function take(app: App, { type, id, home: chosen = '', name, dataB64, pages = [] }: InspectionUpload) {
  const bytes = Buffer.from(dataB64, 'base64');
  if (bytes.subarray(0, 5).toString('latin1') !== '%PDF-') return refuse(400, 'This file is no PDF.');
  const home = chosen || (await homeNamed(app, (await _inspFor(app, type, id))?.homes ?? [], bytes));
  const { listing, property } = await _inspHomeFor(app, home);
  const owner = listing ? { entityType: listing._type, entityId: listing.id } : { entityType: 'property', entityId: property?.id ?? '' };
  if (!owner.entityId) return refuse(404, 'Choose the home that this report is about.');
  const document = await app
    .use(documentFiling)
    .file({ ...owner, filename: name || 'Inspection report.pdf', mimeType: 'application/pdf' }, bytes);
  await app.use(textExtraction)._extractApply(document.id);
  const facts = readReport(app.store.get('document', document.id)?.extractedText ?? '');
  const { items } = facts;
  const counts = {
    major: items.filter(({ severity }) => severity === 'major').length,
    review: items.filter(({ severity }) => severity === 'review').length,
  };
  if (!facts.sections) return { ok: true as const, empty: true, items: 0, counts, ai: false, zones: { refreshed: 0 } };
  const written = await _inspAiSummary(app, facts);
  const row = {
    kind: 'Home inspection',
    when: dayOfReport(facts.date),
    who: [facts.inspector, facts.company].filter(Boolean).join(', '),
    result: counts.major ? ('major' as const) : counts.review ? ('items' as const) : ('clear' as const),
    note: written || _inspSummary(facts),
    items,
  };
  await _inspFile(app, { home, row, pages, docId: document.id, ...(type === 'contact' && { contactId: id }) });
  const { refreshed } = await _bzInspectionsRefresh(app, listing?.id ?? '', 'an inspection report');
  return { ok: true as const, empty: false, items: items.length, counts, ai: written !== '', zones: { refreshed } };
}

const picture = z.string().regex(/^data:image\/(?:png|jpe?g|webp);base64,/i, 'A page of the report is no picture.');

export const answerInspections: Answered[] = [
  answer(inspectionsFor, { type: z.string(), id: z.string() }, async ({ type, id }, app) => {
    const found = await _inspFor(app, type, id);
    return found ? { ok: true, ...found } : refuse(404, 'There is no home on this record.');
  }),
  answer(
    fileInspection,
    {
      type: z.string(),
      id: z.string(),
      home: z.string().optional(),
      name: z.string(),
      dataB64: z.string(),
      pages: z.array(picture).max(60).optional(),
    },
    (sent, app) => take(app, sent),
    { maxBytes: 80 * 1024 ** 2 },
  ),
];
