import type { App } from '#core/server/app.ts';
import type { LayoutScope } from '../shared/layout.ts';
import { _layoutResolveOverlaps } from '../shared/placing.ts';
import { shippedPages } from '../shared/shipped-layouts.ts';
import { laneLayout, roomLaneLayout } from './lane-layout.ts';
import { keepCopy, readRow, writeRow } from './layout-rows.ts';
import { dealTweak, notesTweak, pagesTweak, type Tweak } from './layout-tweaks.ts';

declare module '#core/shared/config.ts' {
  interface ConfigKeys {
    /** Set once the pages of accounts, people and deals were rearranged; later types are counted one by one. */
    layoutRedesign: string;
    layoutRedesignTypes: string[];
    layoutRedesignRoomTypes: string[];
    layoutTweaks: string[];
  }
}

const mark = '1026';
const firstTypes = ['company', 'contact', 'opportunity'];

export interface Outcome {
  ok: boolean;
  skipped?: boolean;
  applied?: string[];
}
interface TweakStep {
  marker: string;
  types: readonly string[];
  /** Where the arrangement is put aside. */
  copyId(type: string): string;
  tweakOf(type: string): Tweak;
  /** What the log calls a failure. */
  failed(type: string): string;
}
export interface LayoutRedesign {
  applyTypes(): Promise<Outcome>;
  applyRooms(): Promise<Outcome>;
  applyTweaks(): Promise<Outcome>;
  applyPagesTweak(): Promise<Outcome>;
  applyMailBelowNotes(): Promise<Outcome>;
  /** Brings the saved pages of this install to the arrangement that the product ships, each once in its life. */
  applyOnce(): Promise<Outcome>;
}

export function makeLayoutRedesign(app: App): LayoutRedesign {
  const { store, loadConfig, saveConfig } = app;
  const log = (line: string): void => app.log(`[layout-redesign] ${line}`);
  const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

  /** Rearranges each type that was not yet; one that fails is tried again at the next start. */
  async function eachNew(
    done: readonly string[],
    named: (type: string) => string,
    rearrange: (type: string) => Promise<string | undefined>,
  ): Promise<{ now: string[]; applied: string[] }> {
    const now: string[] = [];
    const applied: string[] = [];
    for (const type of Object.keys(shippedPages).filter((one) => !done.includes(one))) {
      try {
        applied.push(...[(await rearrange(type)) ?? []].flat());
        now.push(type);
      } catch (error) {
        log(`${named(type)}: ${messageOf(error)}`);
      }
    }
    return { now, applied };
  }

  async function toLanes(type: string, scope: LayoutScope): Promise<void> {
    const row = readRow(store, type, scope);
    const isThere = Array.isArray(row?.layout);
    // A start that was cut short may have been here before: what it put aside is the user's own arrangement.
    if (row?.['redesign'] === mark) return;
    if (isThere) await keepCopy(app, `layout-${type}${scope && `-${scope}`}-pre-redesign-${mark}`, row!.layout);
    const layout = (scope ? roomLaneLayout : laneLayout)(type, isThere ? row!.layout! : []);
    await writeRow(app, type, scope, { layout, redesign: mark });
  }

  async function applyTypes(): Promise<Outcome> {
    const { layoutRedesign, layoutRedesignTypes } = loadConfig();
    const done = Array.isArray(layoutRedesignTypes) ? layoutRedesignTypes.map(String) : layoutRedesign === mark ? firstTypes : [];
    if (Object.keys(shippedPages).every((type) => done.includes(type))) return { ok: true, skipped: true };
    const { now, applied } = await eachNew(
      done,
      (type) => type,
      async (type) => {
        const wasThere = Array.isArray(readRow(store, type)?.layout);
        await toLanes(type, '');
        return `${type} (${wasThere ? 'kept the old one' : 'new'})`;
      },
    );
    await saveConfig({ layoutRedesign: mark, layoutRedesignTypes: [...done, ...now] });
    log(applied.join(', '));
    return { ok: true, applied };
  }

  async function applyRooms(): Promise<Outcome> {
    const done = loadConfig().layoutRedesignRoomTypes ?? [];
    if (Object.keys(shippedPages).every((type) => done.includes(type))) return { ok: true, skipped: true };
    const { now, applied } = await eachNew(
      done,
      (type) => `${type} shared view`,
      async (type) => {
        if (!readRow(store, type, 'room')?.layout?.length) return undefined;
        await toLanes(type, 'room');
        return `${type} shared view`;
      },
    );
    await saveConfig({ layoutRedesignRoomTypes: [...done, ...now] });
    if (applied.length) log(applied.join(', '));
    return { ok: true, applied };
  }

  /** A change for the pages that still stand as an earlier release left them; looked at once in an install's life. */
  async function tweak({ marker, types, copyId, tweakOf, failed }: TweakStep): Promise<Outcome> {
    if (loadConfig().layoutTweaks?.includes(marker)) return { ok: true, skipped: true };
    const applied: string[] = [];
    for (const type of types) {
      try {
        const row = readRow(store, type);
        // What is put aside stays as it was: cards are moved apart in the changed copy alone.
        const changed = Array.isArray(row?.layout) ? structuredClone(tweakOf(type)(row.layout)) : undefined;
        if (!row || !changed) continue;
        _layoutResolveOverlaps(changed);
        await keepCopy(app, copyId(type), row.layout);
        await store.put('entity_def', { ...row, layout: changed }, { actor: 'system' });
        applied.push(type);
      } catch (error) {
        log(`${failed(type)}: ${messageOf(error)}`);
        return { ok: false };
      }
    }
    await saveConfig(({ layoutTweaks = [] }) => ({ layoutTweaks: [...layoutTweaks, marker] }));
    return { ok: true, applied };
  }

  const steps = {
    async applyTweaks(): Promise<Outcome> {
      const outcome = await tweak({
        marker: 'opportunity-1130',
        types: ['opportunity'],
        copyId: () => 'layout-opportunity-pre-tweak-1130',
        tweakOf: () => dealTweak,
        failed: () => 'deal page tweak',
      });
      if (outcome.applied?.length) log('deal page: Pricing Metrics on, Email History off');
      return outcome;
    },
    async applyPagesTweak(): Promise<Outcome> {
      const outcome = await tweak({
        marker: 'pages-1201',
        types: Object.keys(shippedPages),
        copyId: (type) => `layout-${type}-pre-tweak-1201`,
        tweakOf: pagesTweak,
        failed: (type) => `tabs tweak, ${type}`,
      });
      if (outcome.applied?.length) log(`Analysis and Org Map tabs at full size: ${outcome.applied.join(', ')}`);
      return outcome;
    },
    async applyMailBelowNotes(): Promise<Outcome> {
      const outcome = await tweak({
        marker: 'company-mail-below-notes-1201',
        types: ['company'],
        copyId: () => 'layout-company-pre-tweak-1201b',
        tweakOf: () => notesTweak,
        failed: () => 'notes above mail',
      });
      if (outcome.applied?.length) log('account page: Notes above Email History');
      return outcome;
    },
  };

  return {
    applyTypes,
    applyRooms,
    ...steps,
    async applyOnce() {
      const types = await applyTypes();
      const orLog =
        (name: string) =>
        (error: unknown): Outcome => {
          log(`${name}: ${messageOf(error)}`);
          return { ok: false };
        };
      await steps.applyTweaks().catch(orLog('tweaks'));
      await steps.applyPagesTweak().catch(orLog('tabs tweak'));
      await steps.applyMailBelowNotes().catch(orLog('notes above mail'));
      const rooms = await applyRooms().catch(orLog('shared views'));
      return { ok: true, applied: [...(types.applied ?? []), ...(rooms.applied ?? [])], skipped: Boolean(types.skipped && rooms.skipped) };
    },
  };
}
