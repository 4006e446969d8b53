import type { App } from '#core/server/app.ts';
import type { Config } from '#core/shared/config.ts';
import { reasonOf } from '#core/server/trouble.ts';
import type { County, CountySource } from '../../shared/county.ts';
import type { MarketRow, Scope } from '../../shared/neighbourhood.ts';
import { _ctyZip } from '../rolls/rows.ts';
import { _ctySources, _ctySrcCounty } from '../rolls/sources.ts';
import { hoods, _nbhKey, _nbhLabel, NBH_FRESH_MS } from './hoods.ts';

/** One area that the agent serves. */
export interface PatchArea {
  county: County;
  scope: Scope;
  src: CountySource;
}

/** The zips and towns of all sources; a source that names none serves its whole county. */
export function _mktAreas(config: Partial<Config>): PatchArea[] {
  return _ctySources(config).flatMap((src) => {
    const county = _ctySrcCounty(src);
    if (!county) return [];
    const scopes: Scope[] = [
      ...(src.zips ?? []).map((zip) => ({ kind: 'zip' as const, value: _ctyZip(zip), zip: _ctyZip(zip), city: '' })),
      ...(src.cities ?? []).map((city) => ({ kind: 'town' as const, value: city, zip: '', city })),
    ];
    const whole: Scope = { kind: 'county', value: county.name, zip: '', city: '' };
    return (scopes.length ? scopes : [whole]).map((scope) => ({ county, scope, src }));
  });
}

/** An area with its figures as they were last read; asks nobody. */
export function _mktRow(app: App, { county, scope, src }: PatchArea): MarketRow {
  const hood = app.use(hoods).kept(county, scope);
  return {
    key: _nbhKey(county, scope),
    kind: scope.kind,
    value: scope.value,
    label: _nbhLabel(scope),
    county: county.id,
    countyName: county.name,
    sourceId: src.id,
    at: hood?.at ?? '',
    stale: !hood || app.now() - (Date.parse(hood.at) || 0) >= NBH_FRESH_MS,
    hood: hood ?? null,
  };
}
export const marketRows = (app: App): MarketRow[] => _mktAreas(app.loadConfig()).map((area) => _mktRow(app, area));

/** Reads one area, or all that are due, again; one that fails doesn't keep the others from it. */
export async function refreshAreas(app: App, key: string, all: boolean, force: boolean): Promise<{ label: string; error: string }[]> {
  const failed: { label: string; error: string }[] = [];
  for (const { county, scope } of _mktAreas(app.loadConfig()).filter((area) => all || _nbhKey(area.county, area.scope) === key)) {
    const error = await app
      .use(hoods)
      .read(county, scope, force)
      .then(({ stale }) => stale, reasonOf);
    if (error) failed.push({ label: _nbhLabel(scope), error });
  }
  return failed;
}
