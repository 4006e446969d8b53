/** The five-year estimates of the American Community Survey, for one ZIP code at a time. */
import { z } from 'zod';
import { managedAi } from '#ai/models/server/door.ts';
import { isManaged } from '#ai/models/shared/vendors.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { address } from '#core/shared/addresses.ts';
import { credentialMask } from '#core/shared/config.ts';
import { testCensusKey } from '../shared/census.ts';

/** The newest release that may be out comes first. */
const releases = [2024, 2023, 2022, 2021, 2020];
const patienceMs = 20_000;

/** What was asked for, by its variable; the Census writes figures as texts. */
export type Figures = { readonly [variable: string]: string | null };
export type CensusRead =
  | { ok: true; year: number; figures: Figures }
  /** `none` tells a caller apart what `error` tells the user. */
  | { ok: false; none: 'nozip' | 'nokey' | 'error' | 'nozcta' | 'noyear'; year?: number; error: string };

interface Got {
  status: number;
  /** Absent where no table came. */
  rows?: (string | null)[][] | undefined;
  keyProblem?: boolean;
}

const noKey = { ok: false, none: 'nokey', error: 'No Census key is set yet. Add yours in Settings.' } as const;
const refusedKey = { ok: false, none: 'error', error: 'The Census Bureau does not accept this key.' } as const;

async function ask(app: App, key: string, year: number, zip: string, get: string): Promise<Got> {
  if (!key) {
    const { ok, status, keyProblem, ...rest } = await app.use(managedAi).ask<(string | null)[][]>('census', { year, zip, get });
    if (!ok && !status && 'error' in rest) throw new Error(rest.error);
    return { status, rows: 'data' in rest && Array.isArray(rest.data) ? rest.data : undefined, ...(keyProblem && { keyProblem }) };
  }
  const query = new URLSearchParams({ get, for: `zip code tabulation area:${zip}`, key });
  const reply = await app.fetch(
    'Reading public figures of an area',
    `${address(app.loadConfig(), 'censusUrl')}/${year}/acs/acs5?${query}`,
    {
      signal: AbortSignal.timeout(patienceMs),
    },
  );
  const text = await reply.text();
  // A wrong key is answered with a page for people.
  if (/^\s*</.test(text) && reply.status < 400) return { status: reply.status, keyProblem: true };
  return { status: reply.status, rows: reply.ok && text.trim() ? (JSON.parse(text) as Got['rows']) : undefined };
}

/** Asks the release that answered last, then the others, and remembers which one did. */
export async function readCensus(app: App, zip: string, variables: readonly string[], typedKey?: string): Promise<CensusRead> {
  const config = app.loadConfig();
  const key = typedKey || config.censusApiKey || '';
  if (!/^\d{5}$/.test(zip)) return { ok: false, none: 'nozip', error: 'The Census needs a ZIP code of five digits.' };
  if (!key && !isManaged(config)) return noKey;
  const years = [...new Set([config.censusVintage ?? releases[0]!, ...releases])];
  try {
    for (const year of years) {
      const { status, rows, keyProblem } = await ask(app, key, year, zip, variables.join(','));
      if (keyProblem || status === 401 || status === 403) return refusedKey;
      if (status === 404) continue;
      if (status === 204 || (status === 200 && !rows?.[1]))
        return { ok: false, none: 'nozcta', year, error: `The Census has no figures for ${zip}.` };
      if (!rows?.[1]) return { ok: false, none: 'error', error: `The Census Bureau answered ${status}.` };
      if (config.censusVintage !== year) await app.saveConfig({ censusVintage: year });
      return { ok: true, year, figures: Object.fromEntries(rows[0]!.map((name, at) => [String(name), rows[1]![at] ?? null])) };
    }
  } catch (error) {
    return { ok: false, none: 'error', error: `The Census Bureau could not be reached: ${reasonOf(error)}` };
  }
  return { ok: false, none: 'noyear', error: 'The Census Bureau has none of the releases that zovira knows.' };
}

/** In Manhattan, and there in every release. */
const certainZip = '10001';

export const answerCensusTest: Answered = answer(testCensusKey, { key: z.string() }, async ({ key }, app) => {
  const typed = key.trim() === credentialMask ? '' : key.trim();
  const read = await readCensus(app, certainZip, ['B01003_001E'], typed);
  return read.ok ? { ok: true, year: read.year } : { ok: false, error: read.error };
});
