import { createHash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { Refusal } from '#core/server/reply.ts';
import { briefIdOf, factText, untagged, type AccountBrief, type Fact } from '#day/briefs/shared/account-brief.ts';
import type { AccountValues } from '#mail/templates/server/door.ts';
import { componentKinds, shownBrief, type Component, type ComponentData, type ComponentInput } from '../../shared/component.ts';
import { cut, firstOf } from '../../shared/cut.ts';
import type { Components } from '../door.ts';
import { buildPsiContext, scoreGroups, scoreSets } from './site-scores.ts';

type Repull = (
  component: Component,
  app: App,
) => Promise<{ data: ComponentData; summary?: string; generatedAt?: string | undefined } | undefined>;

const scopes = ['all', 'aud', 'internal'] as const;
const auditProvider = 'Google Lighthouse';
const briefProvider = 'zovira AI';
export const briefSource = 'account_brief';

export function componentId(provider: string, sourceKey: string, entityType: string, entityId: string): string {
  return `cmp_${createHash('sha1').update([provider, sourceKey, entityType, entityId].join('|')).digest('hex').slice(0, 20)}`;
}

const briefComponentId = (companyId: string): string => componentId(briefProvider, briefSource, 'company', companyId);

/** What zones call an account's mirrored brief. A merge looks for the name in all records, so one that nobody can hold is left out. */
export function briefNames(type: string, id: string, { store }: App): string[] {
  const name = briefComponentId(id);
  return type === 'company' ? [store.get('component', name) ? name : ''] : [];
}

export function briefOf({ store }: App, companyId: string): AccountBrief | null {
  return store.get('account_brief', briefIdOf(companyId));
}

function companyOf({ store }: App, entityType: string, entityId: string): string | undefined {
  return entityType === 'contact' ? store.get('contact', entityId)?.companyId : entityId;
}

/** How a live component is read again, by its provider in lower case or its source key. */
const _LIVE_REFRESH = new Map<string, Repull>([
  [
    auditProvider.toLowerCase(),
    async ({ entityType, entityId }, app) => {
      const companyId = companyOf(app, entityType, entityId);
      const { vars } = companyId ? await buildPsiContext(app, companyId) : { vars: undefined };
      const metric = (label: string, score: unknown) =>
        typeof score === 'number' ? { label, value: String(score), score } : { label, value: '—', score: null };
      const metrics = [metric('Mobile', vars?.['psi_mobile_performance']), metric('Desktop', vars?.['psi_desktop_performance'])];
      if (metrics.every(({ score }) => score === null)) return undefined;
      return { data: { groups: [{ label: 'Performance', metrics }] }, generatedAt: String(vars?.['psi_ran_at'] ?? '') };
    },
  ],
  [
    briefSource,
    async ({ entityType, entityId }, app) => {
      const brief = entityType === 'company' ? briefOf(app, entityId) : null;
      const text = brief?.summary?.trim();
      return text ? { data: { text }, summary: text.slice(0, 240), generatedAt: brief?.updatedAt } : undefined;
    },
  ],
]);

function mirrorOf(brief: AccountBrief, summary: string): ComponentData {
  const cleaned = (facts?: Fact[]): string[] =>
    firstOf(facts, Infinity)
      .map((fact) =>
        factText(fact)
          .trim()
          .replace(/\s\[[^\]]*\]$/, '')
          .trim(),
      )
      .filter(Boolean);
  const line = (label: string, items: string[]): string[] => (items.length ? [`${label}: ${items.join('; ')}`] : []);
  const [priorities, signals] = [cleaned(brief.priorities), cleaned(brief.signals)];
  const lines = [...line('Priorities', priorities.slice(0, 5)), ...line('Signals', signals.slice(0, 4))];
  const timeline = firstOf(brief.timeline, Infinity)
    .map(({ date = '', what = '' }) => ({ date, what: untagged(what) }))
    .sort((a, b) => b.date.localeCompare(a.date));
  const lists = { whatTheyDo: cleaned(brief.whatTheyDo), priorities, tech: cleaned(brief.tech), signals, risks: cleaned(brief.risks) };
  return {
    text: [summary, lines.join('\n')].join('\n\n').trim(),
    brief: shownBrief({ summary, ...lists, people: brief.people, timeline }),
  };
}

export function makeComponents(app: App): Components {
  const { store } = app;

  async function fromSource(entityType: string, entityId: string, provider: string, sourceKey: string): Promise<Component[]> {
    const found = await store.find('component', { entityId, entityType });
    return found.filter((one) => one.provider === provider && one.sourceKey === sourceKey);
  }

  async function upsertComponent(input: ComponentInput): Promise<Component> {
    const { entityId } = input;
    const entityType = input.entityType || 'company';
    const kind = componentKinds.find((one) => one === (input.kind || input.display)?.toLowerCase());
    if (!entityId) throw new Refusal('upsertComponent: entityId required');
    if (!kind) throw new Refusal('upsertComponent: kind must be scorecard|summary|table|listing');
    const provider = cut(input.provider, 80);
    const sourceKey = cut(input.sourceKey || provider || kind, 120);
    const usualId = input.id || componentId(provider, sourceKey, entityType, entityId);
    // One that came with a merged record bears the id that it had there.
    const [merged] = input.id || store.get('component', usualId) ? [] : await fromSource(entityType, entityId, provider, sourceKey);
    const id = merged?.id ?? usualId;
    const stored = store.get('component', id);
    const component = {
      id,
      entityType,
      entityId,
      provider,
      sourceKey,
      kind,
      title: cut(input.title || stored?.title, 120),
      summary: cut(input.summary, 4000),
      data: input.data ?? stored?.data ?? {},
      raw: input.raw === undefined ? (stored?.raw ?? null) : input.raw,
      mode: input.mode === 'live' ? ('live' as const) : ('snapshot' as const),
      refresh: input.refresh ?? stored?.refresh ?? null,
      scope: scopes.find((one) => one === input.scope) ?? stored?.scope ?? 'all',
      ttl: input.ttl || stored?.ttl || 0,
      generatedAt: input.generatedAt || new Date(app.now()).toISOString(),
    };
    return store.put('component', { ...stored, ...component }, { onlyChanges: true });
  }

  async function refreshComponent(component: Component): Promise<Component> {
    const repull = _LIVE_REFRESH.get(component.provider.toLowerCase()) ?? _LIVE_REFRESH.get(component.sourceKey);
    try {
      const fresh = component.mode === 'live' ? await repull?.(component, app) : undefined;
      const stored = fresh && store.get('component', component.id);
      return stored ? await upsertComponent({ ...stored, generatedAt: '', ...fresh }) : component;
    } catch {
      return component;
    }
  }

  async function _componentFromBrief(brief: AccountBrief): Promise<Component | null> {
    const [entityId, summary] = [brief.companyId || brief.id?.replace(/^brief_/, ''), brief.summary?.trim()];
    if (!entityId || !summary) return null;
    const id = briefComponentId(entityId);
    const stored = store.get('component', id);
    // The user wrote their own words over it.
    if (stored && stored.sourceKey !== briefSource) return stored;
    const source = { provider: briefProvider, sourceKey: briefSource, kind: 'summary', title: 'Account brief', raw: null };
    try {
      // Zones that showed the brief of an account that was merged show this one.
      for (const one of stored ? await fromSource('company', entityId, briefProvider, briefSource) : [])
        if (one.id !== id) await store.remove('component', one.id);
      return await upsertComponent({
        ...source,
        entityId,
        summary: summary.slice(0, 240),
        data: mirrorOf(brief, summary),
        generatedAt: brief.updatedAt,
      });
    } catch {
      return null;
    }
  }

  return {
    upsertComponent,
    refreshComponent,
    _componentFromBrief,
    deleteComponent: (id) =>
      store.remove('component', id).then(
        () => true,
        () => false,
      ),
    buildPsiContext: (companyId) => buildPsiContext(app, companyId),
    async _roomEntityComponents(type, entityId, { refresh = false } = {}) {
      const entityType = type === 'contact' ? type : 'company';
      const brief = entityType === 'company' && briefOf(app, entityId);
      if (brief) await _componentFromBrief(brief);
      const found = await store.find('component', { entityId, entityType });
      const stored = refresh ? await Promise.all(found.map(refreshComponent)) : found;
      const audits = (await scoreSets(app, 'company', companyOf(app, entityType, entityId) ?? '')).map((set) => ({
        id: componentId(auditProvider, `audit:${set.key}`, entityType, entityId),
        kind: 'scorecard' as const,
        title: `Website audit: ${set.key}`,
        provider: auditProvider,
        generatedAt: set.ranAt,
        summary: '',
        data: { groups: scoreGroups(set) },
      }));
      return [...stored, ...audits.filter(({ data }) => data.groups.length)];
    },
  };
}

/** A metric that names a variable fills it in mails; a person's wins over their account's. */
export function makeAccountValues(app: App): AccountValues {
  return async ({ type, id }, contactId) => {
    const { vars, table } = await buildPsiContext(app, id, type);
    const cards = [
      ...(await app.store.find('component', { entityId: id })),
      ...(await app.store.find('component', { entityId: contactId })),
    ];
    const metrics = cards.flatMap(({ data }) => firstOf(data.groups, Infinity)).flatMap((group) => firstOf(group.metrics, Infinity));
    return {
      psiVars: vars,
      psiTable: table,
      componentVars: Object.fromEntries(metrics.flatMap((one) => (one.var ? [[one.var, one.value]] : []))),
    };
  };
}
