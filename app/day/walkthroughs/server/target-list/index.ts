import { z } from 'zod';
import { answer, type Answered } from '#core/server/feature.ts';
import { ai } from '#ai/models/server/door.ts';
import { enrichment } from '#book/companies/server/door.ts';
import {
  askForTargets,
  saveTargetList,
  searchPeople,
  searchTargets,
  type TargetRun,
  targetSetup,
  type TargetSetup,
} from '../../shared/target-list.ts';
import { offeredSequences } from '../offered-sequences.ts';
import { save } from './save.ts';
import { aiCompanies, findCompanies, findPeople, limitsOf, personaOf } from './search.ts';

const text = z.string().optional();
const list = z.union([z.string(), z.array(z.string())]).optional();
const number = z.number().nonnegative().optional();
const company = z.looseObject({ name: z.string(), domain: z.string().default(''), existingId: z.string().default('') });
const person = z.looseObject({ domain: z.string().default(''), company: z.string().default(''), apolloId: z.string().default('') });
const run = z.object({
  listName: text,
  description: text,
  companies: z.array(company).max(100_000).optional(),
  people: z.array(person).optional(),
  reveal: z.boolean().optional(),
  sequenceId: text,
  remember: z
    .object({
      keywords: z.string(),
      locations: z.string(),
      sizes: z.array(z.string()),
      revMin: z.string(),
      revMax: z.string(),
      titles: z.string(),
      perCompany: z.number(),
      want: z.number(),
    })
    .nullish(),
}) as unknown as z.ZodType<TargetRun>;

export const targetListRoutes: Answered[] = [
  answer(targetSetup, {}, (_, app) => {
    const provider = app.use(enrichment).enrichProvider();
    return {
      ok: true,
      provider: { ok: Boolean(provider), label: provider ? provider.label || provider.key || 'provider' : '' },
      ai: app.use(ai)._aiReady(),
      icp: personaOf(app) as TargetSetup['icp'],
      last: app.loadConfig().targetListIcp ?? null,
      sequences: offeredSequences(app),
      limits: limitsOf(app),
    };
  }),
  answer(
    searchTargets,
    {
      keywords: list,
      locations: list,
      want: number,
      name: text,
      minEmployees: number,
      maxEmployees: number,
      minRevenue: number,
      maxRevenue: number,
    },
    (asked, app) => findCompanies(app, asked),
  ),
  answer(askForTargets, { keywords: list, locations: list, want: number, size: text, revenue: text }, (asked, app) =>
    aiCompanies(app, asked),
  ),
  answer(searchPeople, { companies: z.array(company), titles: list, perCompany: number }, (asked, app) => findPeople(app, asked)),
  answer(saveTargetList, run, (asked, app) => save(app, asked)),
];
