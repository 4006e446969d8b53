import { z } from 'zod';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { deals } from '#book/deals/server/door.ts';
import type { QuotaPeriod } from '#book/deals/shared/quota.ts';
import { percentOf, periods, readTargets, saveTargets, sumOf, type Targets } from '../shared/targets.ts';

const periodOf = (given: unknown): QuotaPeriod => periods.find((period) => period === given) ?? 'quarter';
const stored = (value: unknown): number => Number(value) || 0;

async function targetsOf(app: App): Promise<{ ok: true } & Targets> {
  const config = app.loadConfig();
  const quotaAmount = stored(config.quotaAmount);
  const progress = async (): Promise<Targets['progress']> => {
    try {
      return await app.use(deals).quotaProgress();
    } catch (error) {
      app.log(`[targets] the progress could not be read: ${error}`);
      return undefined;
    }
  };
  return {
    ok: true,
    quotaPeriod: periodOf(config.quotaPeriod),
    quotaAmount,
    commissionRate: stored(config.commissionRate),
    commissionAccel: stored(config.commissionAccel),
    compSalary: stored(config.compSalary),
    compOTC: stored(config.compOTC),
    set: quotaAmount > 0,
    progress: quotaAmount > 0 ? await progress() : undefined,
  };
}

const typed = z.union([z.string(), z.number()]);
const readers = { commissionRate: percentOf, commissionAccel: percentOf, compSalary: sumOf, compOTC: sumOf } as const;

export const targetRoutes: Answered[] = [
  answer(readTargets, {}, (_, app) => targetsOf(app)),
  answer(
    saveTargets,
    z.object({
      quotaAmount: typed.catch(0),
      quotaPeriod: z.string().optional().catch(undefined),
      commissionRate: typed.optional(),
      commissionAccel: typed.optional(),
      compSalary: typed.optional(),
      compOTC: typed.optional(),
    }) as z.ZodType<(typeof saveTargets)['sent'] & object>,
    async (sent, app) => {
      const quotaAmount = sumOf(sent.quotaAmount);
      if (!quotaAmount) return refuse(400, 'A target needs a number above zero.');
      const pay = Object.entries(readers)
        .filter(([key]) => sent[key as keyof typeof readers] !== undefined)
        .map(([key, read]) => [key, read(sent[key as keyof typeof readers])]);
      const targetsSetAt = new Date(app.now()).toISOString();
      await app.saveConfig({ quotaAmount, quotaPeriod: periodOf(sent.quotaPeriod), ...Object.fromEntries(pay), targetsSetAt });
      return targetsOf(app);
    },
  ),
];
